import { type FormEvent, useState } from 'react';
import type { ConnectionSummary } from '../../../shared/types/trackerSync';
import { Button } from '../components/basics/Button';
import { Field } from '../components/basics/Field';
import { reasonOf } from '../data/answers';
import { Dialog } from '../overlays/Dialog';
import { withoutOrigin } from './connect/arriving';
import { nameOf } from './connections';
import { giveKey } from './trackerAsks';

/** For a key that is about to end, before anything has stopped. */
export function NewKeyDialog({
  connection,
  onClose,
}: {
  connection: ConnectionSummary;
  onClose: () => void;
}) {
  const [apiKey, setKey] = useState('');
  const [refusal, setRefusal] = useState<string>();
  const title = `A new key for ${nameOf(connection)}`;
  const save = async (event: FormEvent) => {
    event.preventDefault();
    try {
      await giveKey(connection, apiKey.trim());
      onClose();
    } catch (error) {
      setRefusal(withoutOrigin(reasonOf(error)));
    }
  };
  return (
    <Dialog label={title} className="narrow" isOpen onClose={onClose}>
      <form onSubmit={(event) => void save(event)}>
        <header className="dialog-head">
          <h2 className="title">{title}</h2>
        </header>
        <div className="dialog-body">
          <Field
            autoFocus
            label="Key"
            type="password"
            autoComplete="off"
            value={apiKey}
            error={refusal}
            onChange={({ currentTarget }) => setKey(currentTarget.value)}
          />
        </div>
        <div className="dialog-foot">
          <span className="grow" />
          <Button onClick={onClose}>Cancel</Button>
          <Button
            type="submit"
            look="main"
            keys="enter"
            disabledBecause={apiKey.trim() ? undefined : 'Enter a key first.'}
          >
            Save
          </Button>
        </div>
      </form>
    </Dialog>
  );
}
