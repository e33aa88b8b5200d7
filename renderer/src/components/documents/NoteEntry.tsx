/*
 * A controlled field for one note: each change goes up through onWrite, while Enter, Escape and
 * the button all end in the same onFinish, which carries no text, so the owner must already hold
 * the words.
 */
import type { KeyboardEvent } from 'react';
import { Button } from '../basics/Button';
import { TextArea } from '../basics/Field';
import { continueText, useFocusBack } from '../focus';

interface NoteEntryProps {
  /** What the note is on. */
  about: string;
  rows: number;
  className: string;
  words: string;
  onWrite: (words: string) => void;
  /** Without words, there is no note. */
  onFinish: () => void;
}

/** Where a note is written, in the place in which it will stand. */
export function NoteEntry({ about, rows, className, words, onWrite, onFinish }: NoteEntryProps) {
  // Reads the focused element during the first render, before autoFocus moves the focus into the
  // field.
  useFocusBack();
  const finishWithKeys = (event: KeyboardEvent) => {
    // Shift+Enter still breaks the line, and an Enter that confirms an input method's composition
    // does not end the note.
    const isEnter = event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing;
    if (!isEnter && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    onFinish();
  };
  return (
    <div className={className} data-keeps-escape>
      <TextArea
        autoFocus
        label={`Note on ${about}`}
        placeholder="What should change here?"
        className="grow"
        rows={rows}
        value={words}
        onFocus={continueText}
        onChange={({ currentTarget }) => onWrite(currentTarget.value)}
        onKeyDown={finishWithKeys}
      />
      <Button isSmall keys="enter" onClick={onFinish}>
        Keep
      </Button>
    </div>
  );
}
