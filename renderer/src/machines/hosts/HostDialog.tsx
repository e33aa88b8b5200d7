/*
 * A dialog that adds a machine, or changes the one passed as `host`. Saving checks the address,
 * fills in a missing name and sends both to the main process; whatever is wrong is thrown, out of
 * the handler given to `EntryDialog`. Closing clears `writtenHost`, the shared value that opens
 * the dialog.
 */
import { useState } from 'react';
import {
  HOST_LABEL_MAX_LENGTH,
  type HostView,
  SSH_TARGET_RE,
  SSH_TARGET_REFUSAL,
} from '../../../../shared/types/hosts';
import { Field } from '../../components/basics/Field';
import { mainProcess } from '../../data/mainProcess';
import { EntryDialog } from '../../overlays/EntryDialog';
import { writtenHost } from './opened';

/** Name and address of a machine. It is checked as soon as it is there. */
export function HostDialog({ host }: { host?: HostView }) {
  // The host is read on mount only, so a later update of the list does not overwrite what is being
  // typed.
  const [label, setLabel] = useState(host?.label ?? '');
  const [sshTarget, setTarget] = useState(host?.sshTarget ?? '');
  const save = async () => {
    // The trimmed text is both tested and stored, so spaces around a pasted address do not count.
    const target = sshTarget.trim();
    if (!target) throw new Error('Say where ssh finds it.');
    if (!SSH_TARGET_RE.test(target)) throw new Error(SSH_TARGET_REFUSAL);
    const name = label.trim() || target.slice(0, HOST_LABEL_MAX_LENGTH);
    const entry = { label: name, sshTarget: target };
    if (host) await mainProcess.hosts.update.mutate({ id: host.id, ...entry });
    else await mainProcess.hosts.add.mutate(entry);
  };
  return (
    <EntryDialog
      title={host ? `Change ${host.label}` : 'Add a machine'}
      verb={host ? 'Save' : 'Add'}
      onSend={save}
      onClose={() => writtenHost.set(undefined)}
    >
      <b>Where ssh finds it</b>
      <Field
        autoFocus
        label="Where ssh finds it"
        placeholder="studio, or ada@studio.local"
        autoComplete="off"
        spellCheck={false}
        value={sshTarget}
        onChange={({ currentTarget }) => setTarget(currentTarget.value)}
      />
      <b>Name</b>
      <Field
        label="Name"
        placeholder={sshTarget || 'As you call it'}
        autoComplete="off"
        maxLength={HOST_LABEL_MAX_LENGTH}
        value={label}
        onChange={({ currentTarget }) => setLabel(currentTarget.value)}
      />
    </EntryDialog>
  );
}
