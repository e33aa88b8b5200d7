import type { KeyboardEvent } from 'react';
import { Button } from '../../components/basics/Button';
import { TextArea } from '../../components/basics/Field';
import { DocumentNote } from '../../components/documents/DocumentNote';
import { continueText, useFocusBack } from '../../components/focus';
import { type UnfinishedNote, useNoteWords } from './useUnfinishedNote';

interface NoteFieldProps {
  /** The words it is about. */
  about: string;
  note: Pick<UnfinishedNote<unknown>, 'key' | 'finish'>;
}

export function NoteField({ about, note }: NoteFieldProps) {
  const [words, write] = useNoteWords(note.key);
  useFocusBack();
  const finishWithKeys = (event: KeyboardEvent) => {
    const isEnter = event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing;
    if (!isEnter && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    note.finish();
  };
  return (
    <div className="mnote-field" data-keeps-escape>
      <TextArea
        autoFocus
        label={`Note on “${about}”`}
        placeholder="What should change here?"
        rows={3}
        value={words}
        onFocus={continueText}
        onChange={({ currentTarget }) => write(currentTarget.value)}
        onKeyDown={finishWithKeys}
      />
      <Button isSmall keys="enter" onClick={note.finish}>
        Keep
      </Button>
    </div>
  );
}

/** The run was over before the note was: nobody would read it any more, but its words are still there. */
export function LeftNote({ noteKey, number }: { noteKey: string; number: number }) {
  const [words] = useNoteWords(noteKey);
  return words && <DocumentNote number={number} text={words} state={{ kind: 'draft' }} />;
}
