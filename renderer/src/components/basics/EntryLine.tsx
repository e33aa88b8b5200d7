import { type FormEvent, type KeyboardEvent, useState } from 'react';
import { reasonOf } from '../../data/answers';
import { draftOf, useDraft } from '../../data/useDraft';
import { Button } from './Button';
import { Field } from './Field';

interface EntryLineProps {
  /** What is entered: "An idea". */
  label: string;
  /** Under which an unfinished line is kept. */
  draftKey: string;
  /** Rejects when the entry is refused; it then stays, with the reason. */
  onAdd: (text: string) => Promise<unknown>;
  hasFocus?: boolean;
  onClose?: () => void;
}

/** One line is enough to begin something. It stays open for the next one. */
export function EntryLine({ label, draftKey, onAdd, hasFocus, onClose }: EntryLineProps) {
  const [text, setText] = useDraft(draftKey);
  const [refusal, setRefusal] = useState<string>();

  const add = async (event: FormEvent) => {
    event.preventDefault();
    const entry = text.trim();
    if (!entry) return;
    setText(''); // at once, for the next one, and so that a second Enter adds nothing twice
    setRefusal(undefined);
    try {
      await onAdd(entry);
    } catch (error) {
      setRefusal(reasonOf(error));
      draftOf(draftKey).update((begun) => `${entry} ${begun}`.trim());
    }
  };
  const closeOnEscape = ({ key }: KeyboardEvent) => {
    if (key === 'Escape') onClose?.();
  };
  return (
    <form
      className="entry-line"
      data-keeps-escape
      onSubmit={(event) => void add(event)}
      onKeyDown={closeOnEscape}
    >
      <Field
        autoFocus={hasFocus}
        label={label}
        placeholder={label}
        className="grow"
        autoComplete="off"
        value={text}
        error={refusal}
        onChange={({ currentTarget }) => setText(currentTarget.value)}
      />
      <Button type="submit" keys="enter">
        Add
      </Button>
    </form>
  );
}
