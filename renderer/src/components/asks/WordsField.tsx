/*
 * A one-line form that hands its words to onSend on submit and calls onCancel on Escape. The words
 * live either in the kept draft or in local state, and the rest of the form does not need to know
 * which.
 */
import { type FormEvent, type KeyboardEvent, useState } from 'react';
import { useDraft } from '../../data/useDraft';
import { Button } from '../basics/Button';
import { Field } from '../basics/Field';
import { useFocusBack } from '../focus';

interface WordsFieldProps {
  label: string;
  /** Under which the words are kept until they have arrived. */
  draftKey: string;
  isSecret?: boolean;
  onSend: (words: string) => void;
  onCancel: () => void;
}

/** An answer in words. What is secret is hidden while it is typed, and held nowhere else. */
export function WordsField({ label, draftKey, isSecret, onSend, onCancel }: WordsFieldProps) {
  const draft = useDraft(draftKey);
  // Both hooks run on every render, since React needs them in the same order; the next line merely
  // picks one. A secret therefore never gets into the draft.
  const secret = useState('');
  const [words, setWords] = isSecret ? secret : draft;
  useFocusBack();
  const send = (event: FormEvent) => {
    event.preventDefault();
    // Blank input is not sent, but other words go out untrimmed. The field does not empty itself
    // afterwards.
    if (words.trim()) onSend(words);
  };
  const cancelOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    // Keeps handlers further up from acting on the same Escape.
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
