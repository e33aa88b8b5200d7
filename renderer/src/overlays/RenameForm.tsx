/*
 * A form for a single name: it starts with the present one, selected on focus, and passes on what
 * was typed without the spaces around it. The sending hook is given the rename and onClose, and
 * its refusal is shown at the field.
 */
import { useState } from 'react';
import { Button } from '../components/basics/Button';
import { Field } from '../components/basics/Field';
import { useSending } from './useSending';

interface RenameFormProps {
  name: string;
  /** Rejects when the name is refused; it then stays, with the reason. */
  onRename: (name: string) => Promise<unknown>;
  onClose: () => void;
}

/** Fills a narrow dialog. */
export function RenameForm({ name: before, onRename, onClose }: RenameFormProps) {
  // The prop only sets the start; a name that changes elsewhere meanwhile does not overwrite the
  // typing.
  const [name, setName] = useState(before);
  const { refusal, submit } = useSending(() => onRename(name.trim()), onClose);
  return (
    <form className="dialog-body row-x" onSubmit={submit}>
      <Field
        label="Name"
        className="grow"
        value={name}
        error={refusal}
        onFocus={({ currentTarget }) => currentTarget.select()}
        onChange={({ currentTarget }) => setName(currentTarget.value)}
      />
      <Button
        type="submit"
        look="main"
        keys="enter"
        disabledBecause={name.trim() ? undefined : 'Give it a name.'}
      >
        Rename
      </Button>
    </form>
  );
}
