import { type FormEvent, type KeyboardEvent, useState } from 'react';
import { reasonOf } from '../../data/answers';
import { useDraft } from '../../data/useDraft';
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
    if (!text.trim()) return;
    try {
      await onAdd(text.trim());
      setText('');
      setRefusal(undefined);
    } catch (error) {
      setRefusal(reasonOf(error));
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
