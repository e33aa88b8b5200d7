import { DocumentNote } from '../../components/documents/DocumentNote';
import { NoteEntry } from '../../components/documents/NoteEntry';
import { type UnfinishedNote, useNoteWords } from './useUnfinishedNote';

interface NoteFieldProps {
  /** The words it is about. */
  about: string;
  note: Pick<UnfinishedNote<unknown>, 'key' | 'finish'>;
}

export function NoteField({ about, note }: NoteFieldProps) {
  const [words, write] = useNoteWords(note.key);
  return (
    <NoteEntry
      className="mnote-field"
      about={`“${about}”`}
      rows={3}
      words={words}
      onWrite={write}
      onFinish={note.finish}
    />
  );
}

/** The run was over before the note was: nobody would read it any more, but its words are still there. */
export function LeftNote({ noteKey, number }: { noteKey: string; number: number }) {
  const [words] = useNoteWords(noteKey);
  return words && <DocumentNote number={number} text={words} state={{ kind: 'draft' }} />;
}
