import type { KeyboardEvent } from 'react';
import { Button } from '../../components/basics/Button';
import { TextArea } from '../../components/basics/Field';
import { DiffNote } from '../../components/diff/DiffNote';
import { continueText, useFocusBack } from '../../components/focus';
import { editNote, finishNote, writeNote } from './notes';
import type { Note } from './reviews';

interface NoteBelowProps {
  sessionId: string;
  note: Note;
  /** Its line is gone, so the note names it. */
  isLost?: boolean;
}

export function NoteBelow({ sessionId, note, isLost }: NoteBelowProps) {
  if (note.state === 'writing') return <NoteField sessionId={sessionId} note={note} />;
  return (
    <DiffNote
      text={note.text}
      line={isLost ? note.line.trim() : undefined}
      isSent={note.state === 'sent'}
      onEdit={() => editNote(sessionId, note.id)}
    />
  );
}

function NoteField({ sessionId, note }: NoteBelowProps) {
  useFocusBack();
  const finishWithKeys = (event: KeyboardEvent) => {
    const isEnter = event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing;
    if (!isEnter && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    finishNote(sessionId);
  };
  return (
    <div className="note writing">
      <TextArea
        autoFocus
        label={`Note on ${note.line.trim() || 'an empty line'}`}
        placeholder="What should change here?"
        className="grow"
        rows={2}
        value={note.text}
        onFocus={continueText}
        onChange={({ currentTarget }) => writeNote(sessionId, note.id, currentTarget.value)}
        onKeyDown={finishWithKeys}
      />
      <Button isSmall keys="enter" onClick={() => finishNote(sessionId)}>
        Keep
      </Button>
    </div>
  );
}
