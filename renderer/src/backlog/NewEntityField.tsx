import { type FormEvent, type KeyboardEvent, useState } from 'react';
import { Button } from '../components/basics/Button';
import { Field } from '../components/basics/Field';
import { reasonOf } from '../data/answers';
import { useDraft } from '../data/useDraft';
import { add, type NewEntity } from './deeds';

interface NewEntityFieldProps {
  /** "An idea" */
  label: string;
  /** All but its title. */
  entity: Omit<NewEntity, 'title'>;
  hasFocus?: boolean;
  onClose?: () => void;
}

/** One line is enough to begin with. It stays open for the next one. */
export function NewEntityField({ label, entity, hasFocus, onClose }: NewEntityFieldProps) {
  const { entityType, projectId, parentEpicId, originatingIdeaId } = entity;
  const [title, setTitle] = useDraft(`${entityType}:${parentEpicId ?? originatingIdeaId ?? projectId}`);
  const [refusal, setRefusal] = useState<string>();

  const addIt = async (event: FormEvent) => {
    event.preventDefault();
    if (!title.trim()) return;
    try {
      await add({ ...entity, title: title.trim() });
      setTitle('');
      setRefusal(undefined);
    } catch (error) {
      setRefusal(reasonOf(error));
    }
  };
  const closeOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !onClose) return;
    event.stopPropagation();
    onClose();
  };
  return (
    <form
      className="new-entity"
      data-keeps-escape
      onSubmit={(event) => void addIt(event)}
      onKeyDown={closeOnEscape}
    >
      <Field
        autoFocus={hasFocus}
        label={label}
        placeholder={label}
        className="grow"
        autoComplete="off"
        value={title}
        error={refusal}
        onChange={({ currentTarget }) => setTitle(currentTarget.value)}
      />
      <Button type="submit" keys="enter">
        Add
      </Button>
    </form>
  );
}
