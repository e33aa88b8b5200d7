import { type FormEvent, type KeyboardEvent, useState } from 'react';
import { Button } from '../basics/Button';
import { Field } from '../basics/Field';
import { useFocusBack } from '../focus';

interface WordsFieldProps {
  label: string;
  isSecret?: boolean;
  onSend: (words: string) => void;
  onCancel: () => void;
}

/** An answer in words. What is secret is hidden while it is typed, and held nowhere else. */
export function WordsField({ label, isSecret, onSend, onCancel }: WordsFieldProps) {
  const [words, setWords] = useState('');
  useFocusBack();
  const send = (event: FormEvent) => {
    event.preventDefault();
    if (words.trim()) onSend(words);
  };
  const cancelOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    onCancel();
  };
  return (
    <form className="words" onSubmit={send} onKeyDown={cancelOnEscape} data-keeps-escape>
      <Field
        autoFocus
        label={label}
        placeholder={label}
        className="grow"
        type={isSecret ? 'password' : 'text'}
        autoComplete="off"
        value={words}
        onChange={({ currentTarget }) => setWords(currentTarget.value)}
      />
      <Button
        type="submit"
        keys="enter"
        disabledBecause={words.trim() ? undefined : 'Write something first.'}
      >
        Send
      </Button>
    </form>
  );
}
