/*
 * Asks for a new name for a variant in a dialog and saves it. RenameVariant holds the dialog,
 * while NameField keeps the typed text and the last refusal. Submitting calls changeVariant, and
 * the dialog closes only once that has succeeded.
 */
import { type FormEvent, useState } from 'react';
import type { WorkflowVariantRow } from '../../../../shared/types/workflowRows';
import { Button } from '../../components/basics/Button';
import { Field } from '../../components/basics/Field';
import { reasonOf } from '../../data/answers';
import { Dialog } from '../../overlays/Dialog';
import { changeVariant } from './variantDeeds';

interface RenameVariantProps {
  variant: WorkflowVariantRow;
  isOpen: boolean;
  onClose: () => void;
}

export function RenameVariant({ variant, isOpen, onClose }: RenameVariantProps) {
  return (
    <Dialog label="Rename the variant" className="narrow" isOpen={isOpen} onClose={onClose}>
      <NameField variant={variant} onClose={onClose} />
    </Dialog>
  );
}

function NameField({ variant, onClose }: Omit<RenameVariantProps, 'isOpen'>) {
  // The label is only the starting value; a later change of variant.label does not overwrite what
  // is being typed.
  const [name, setName] = useState(variant.label);
  const [refusal, setRefusal] = useState<string>();
  const rename = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    try {
      // Awaited before onClose, so that a failure skips the closing and the typed name stays for
      // another try.
      await changeVariant(variant, { label: name });
      onClose();
    } catch (error) {
      // Shown at the field until another failure replaces it or the dialog is closed.
      setRefusal(reasonOf(error));
    }
  };
  return (
    <form className="dialog-body row-x" onSubmit={(event) => void rename(event)}>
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
