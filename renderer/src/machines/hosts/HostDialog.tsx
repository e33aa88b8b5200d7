import { type FormEvent, useState } from 'react';
import {
  HOST_LABEL_MAX_LENGTH,
  type HostView,
  SSH_TARGET_RE,
  SSH_TARGET_REFUSAL,
} from '../../../../shared/types/hosts';
import { Button } from '../../components/basics/Button';
import { EntryError } from '../../components/basics/EntryError';
import { Field } from '../../components/basics/Field';
import { reasonOf } from '../../data/answers';
import { mainProcess } from '../../data/mainProcess';
import { Dialog } from '../../overlays/Dialog';
import { writtenHost } from './opened';

/** Name and address of a machine. It is checked as soon as it is there. */
export function HostDialog({ host }: { host?: HostView }) {
  const [label, setLabel] = useState(host?.label ?? '');
  const [sshTarget, setTarget] = useState(host?.sshTarget ?? '');
  const [refusal, setRefusal] = useState<string>();
  const close = () => writtenHost.set(undefined);
  const save = async (event: FormEvent) => {
    event.preventDefault();
    const target = sshTarget.trim();
    if (!target) return setRefusal('Say where ssh finds it.');
    if (!SSH_TARGET_RE.test(target)) return setRefusal(SSH_TARGET_REFUSAL);
    const name = label.trim() || target.slice(0, HOST_LABEL_MAX_LENGTH);
    const entry = { label: name, sshTarget: target };
    try {
      if (host) await mainProcess.hosts.update.mutate({ id: host.id, ...entry });
      else await mainProcess.hosts.add.mutate(entry);
      close();
    } catch (error) {
      setRefusal(reasonOf(error));
    }
  };
  const title = host ? `Change ${host.label}` : 'Add a machine';
  return (
    <Dialog label={title} className="narrow" isOpen onClose={close}>
      <form onSubmit={(event) => void save(event)}>
        <header className="dialog-head">
          <h2 className="title">{title}</h2>
        </header>
        <div className="host-entry">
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
          {refusal && <EntryError>{refusal}</EntryError>}
        </div>
        <div className="dialog-foot">
          <span className="grow" />
          <Button onClick={close}>Cancel</Button>
          <Button type="submit" look="main" keys="enter">
            {host ? 'Save' : 'Add'}
          </Button>
        </div>
      </form>
    </Dialog>
  );
}
