/*
 * Asks for a new key and hands it to `giveKey`, which the dialog calls on sending. The key lives
 * in this component's state until then.
 */
import { useState } from 'react';
import type { ConnectionSummary } from '../../../shared/types/trackerSync';
import { Field } from '../components/basics/Field';
import { EntryDialog } from '../overlays/EntryDialog';
import { nameOf } from './connections';
import { giveKey } from './trackerAsks';

interface NewKeyDialogProps {
  connection: ConnectionSummary;
  onClose: () => void;
}

/** For a key that is about to end, before anything has stopped. */
export function NewKeyDialog({ connection, onClose }: NewKeyDialogProps) {
  // Kept as typed and trimmed on use. The check and the sending trim alike, so a key of mere
  // spaces keeps the button disabled.
  const [apiKey, setKey] = useState('');
  return (
    <EntryDialog
      title={`A new key for ${nameOf(connection)}`}
      verb="Save"
      disabledBecause={apiKey.trim() ? undefined : 'Enter a key first.'}
      onSend={() => giveKey(connection, apiKey.trim())}
      onClose={onClose}
    >
      <Field
        autoFocus
        label="Key"
        type="password"
        autoComplete="off"
        value={apiKey}
        onChange={({ currentTarget }) => setKey(currentTarget.value)}
      />
    </EntryDialog>
  );
}
