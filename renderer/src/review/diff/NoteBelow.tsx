/*
 * Shows one note as an entry field or as finished text, depending on its state. Each keystroke
 * goes through writeNote into the session's review, so the text lives there and not in this
 * component.
 */
import { DiffNote } from '../../components/diff/DiffNote';
import { NoteEntry } from '../../components/documents/NoteEntry';
import { editNote, finishNote, writeNote } from './notes';
import type { Note } from './reviews';

interface NoteBelowProps {
  sessionId: string;
  note: Note;
  /** Its line is gone, so the note names it. */
  isLost?: boolean;
}

export function NoteBelow({ sessionId, note, isLost }: NoteBelowProps) {
  if (note.state === 'writing') {
    return (
      <NoteEntry
        className="note writing"
        about={note.line.trim() || 'an empty line'}
        rows={2}
        words={note.text}
        onWrite={(words) => writeNote(sessionId, note.id, words)}
        onFinish={() => finishNote(sessionId)}
      />
    );
  }
  // Drafts and sent notes share this look, and editing either one puts it back to 'writing'.
  return (
    <DiffNote
      text={note.text}
      line={isLost ? note.line.trim() : undefined}
      isSent={note.state === 'sent'}
      onEdit={() => editNote(sessionId, note.id)}
    />
  );
}
