import { Button } from '../basics/Button';
import { Mark } from '../basics/Mark';
import { classes } from '../classes';

export type DocumentNoteState =
  | { kind: 'draft' }
  | { kind: 'sent' }
  | { kind: 'working' }
  | { kind: 'changed'; round?: number }
  | { kind: 'failed'; because: string };

interface DocumentNoteProps {
  /** The number at its place in the document. */
  number: number;
  text: string;
  state: DocumentNoteState;
  /** Its place, where that does not stand beside it. */
  about?: string;
  onEdit?: () => void;
}

/** A remark in the margin, from its draft to what became of it. */
export function DocumentNote({ number, text, state, about, onEdit }: DocumentNoteProps) {
  const isOver = state.kind === 'changed' || state.kind === 'failed';
  return (
    <div className={classes('mnote', isOver && 'old')}>
      {isOver ? <Mark kind={state.kind === 'changed' ? 'done' : 'block'} /> : <b>{number}</b>}
      <p>{text}</p>
      <span className="dim">{[about, wordsFor(state)].filter(Boolean).join(' · ')}</span>
      {onEdit && (
        <Button look="bare" isSmall onClick={onEdit}>
          Edit
        </Button>
      )}
    </div>
  );
}

function wordsFor(state: DocumentNoteState): string {
  switch (state.kind) {
    case 'draft':
      return 'Not sent yet';
    case 'sent':
      return 'Sent';
    case 'working':
      return 'Being worked on';
    case 'changed':
      return state.round === undefined ? 'Changed' : `Changed in round ${state.round}`;
    case 'failed':
      return state.because;
  }
}
