import { useState } from 'react';
import type { ConnectionSummary } from '../../../shared/types/trackerSync';
import { Field } from '../components/basics/Field';
import { reasonOf } from '../data/answers';
import { EntryDialog } from '../overlays/EntryDialog';
import { withoutOrigin } from './connect/arriving';
import { nameOf } from './connections';
import { giveKey } from './trackerAsks';

interface NewKeyDialogProps {
  connection: ConnectionSummary;
  onClose: () => void;
}

/** For a key that is about to end, before anything has stopped. */
export function NewKeyDialog({ connection, onClose }: NewKeyDialogProps) {
  const [apiKey, setKey] = useState('');
  const save = () =>
    giveKey(connection, apiKey.trim()).catch((error) => {
      throw new Error(withoutOrigin(reasonOf(error)), { cause: error });
    });
  return (
    <EntryDialog
      title={`A new key for ${nameOf(connection)}`}
      verb="Save"
      disabledBecause={apiKey.trim() ? undefined : 'Enter a key first.'}
      onSend={save}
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
