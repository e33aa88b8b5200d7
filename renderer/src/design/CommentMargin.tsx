/*
 * Lists the comments on a prototype beside it: the unsent ones on top as the coming round, then
 * the rounds already sent. It keeps no state of its own. Comments and rounds come in through told,
 * and the one text being written lives in note, which the sheet shares with the marks on the page.
 * Beginning or moving a note here therefore moves its mark there as well.
 */
import { Maximize2 } from 'lucide-react';
import type { ElementCommentAnchor, FeedbackBatch } from '../../../shared/types/feedback';
import { Button } from '../components/basics/Button';
import { DocumentNote, type DocumentNoteState } from '../components/documents/DocumentNote';
import { NoteField } from '../documents/notes/NoteField';
import type { UnfinishedNote } from '../documents/notes/useUnfinishedNote';
import { attempt } from '../overlays/toastMessages';
import { sendLabel } from './DesignAsks';
import { type DesignComment, type DesignComments, nameOfElement, sendComments, unsentOf } from './designData';

/** What a comment in the making is on. Without an id it is new. */
export interface CommentPlace {
  /**
   * Decides where the field appears: in place of the comment with this id, or below the unsent
   * ones if no comment has it.
   */
  id?: string;
  anchor: ElementCommentAnchor;
}

interface CommentMarginProps {
  told: DesignComments;
  note: UnfinishedNote<CommentPlace>;
  /** Comments whose element is no longer on the page. */
  lostIds: readonly string[];
  /**
   * Changes only the hint that stands here while there are no comments.
   */
  isCommenting: boolean;
  /** The foot of the sheet offers to send them. */
  isAsked: boolean;
  /** Has the agent finish what it was given. Absent while it is at work. */
  onRemind?: () => unknown;
}

/** What the person wants changed on the page, the newest round first. */
export function CommentMargin(props: CommentMarginProps) {
  const { told, note, lostIds, isCommenting, isAsked, onRemind } = props;
  const writing = note.place;
  const unsent = unsentOf(told);
  // Must stay the same filter, in the same order, as the one behind the marks in the sheet,
  // because both number by position.
  const open = told.comments.filter(({ status }) => status !== 'addressed');
  // Rounds are stored oldest first, so the last entry is the newest. Only that one can raise the
  // notice of refusal; an earlier failure is no longer mentioned.
  const last = told.rounds.at(-1);
  const isRefused = last?.status === 'failed' || last?.status === 'blocked';
  // A round was handed over, yet the agent is at rest: onRemind is absent while it works, so its
  // presence tells the two cases apart.
  const isLeft = ({ status }: FeedbackBatch) => onRemind !== undefined && status === 'dispatched';
  const left = told.rounds.filter(isLeft).map(({ round }) => round);
  // The key makes a fresh field for another comment or element. Taking more of the surroundings
  // changes only pickedIndex, which is not part of the key, so the field and its focus survive
  // that.
  const field = writing && (
    <WritingField key={writing.id ?? keyOfPlace(writing.anchor)} note={note} place={writing} />
  );
  // Draws a comment, or the field in its place while it is being edited. Only drafts get onEdit.
  // An addressed comment is not in open, so indexOf gives -1 and its number is 0; with two open
  // ones, the second gets 2.
  const drawn = (comment: DesignComment, state: DocumentNoteState) => {
    const { id, anchor, body } = comment;
    if (writing?.id === id) return <div key={id}>{field}</div>;
    const place = lostIds.includes(id) ? 'no longer on the page' : `on ${nameOfElement(anchor)}`;
    const edit = state.kind === 'draft' ? () => note.begin({ id, anchor }, body) : undefined;
    return (
      <DocumentNote
        key={id}
        number={open.indexOf(comment) + 1}
        text={body}
        about={place}
        state={state}
        onEdit={edit}
      />
    );
  };
  return (
    <aside className="side comments" aria-label="Comments">
      {(unsent.length > 0 || writing) && (
        <section>
          <h2 className="h4">
            <span className="grow">Round {told.rounds.length + 1}</span>
            {!isAsked && unsent.length > 0 && (
              <Button isSmall onClick={() => attempt(() => sendComments(unsent))}>
                {sendLabel(unsent.length)}
              </Button>
            )}
          </h2>
          {unsent.map((comment) => drawn(comment, { kind: 'draft' }))}
          {!told.comments.some(({ id }) => id === writing?.id) && field}
        </section>
      )}
      {isRefused && (
        <p className="mid">
          Round {last.round} did not reach the agent. {last.blockedReason || last.error} Your comments are
          still here.
        </p>
      )}
      {left.length > 0 && (
        <div className="row-x">
          <p className="mid grow">The agent has stopped before it was done with round {left.join(', ')}.</p>
          <Button isSmall onClick={onRemind}>
            Let it go on
          </Button>
        </div>
      )}
      {told.rounds.toReversed().map((round) => {
        // Drafts are skipped even if they carry the id of this round, and a round left with no
        // comments draws no heading.
        const comments = told.comments.filter(
          ({ batchId, status }) => batchId === round.id && status !== 'draft',
        );
        // A round that the agent left unfinished is shown as sent, since stateIn would call it
        // working while nobody works on it.
        return comments.length === 0 ? null : (
          <section key={round.id}>
            <h2 className="h4">Round {round.round}</h2>
            {comments.map((comment) => drawn(comment, isLeft(round) ? { kind: 'sent' } : stateIn(round)))}
          </section>
        );
      })}
      {told.comments.length === 0 && !writing && (
        <p className="dim">
          {isCommenting
            ? 'Click what should change, and say how. Without a mouse, J and K go from element to element.'
            : 'Try the page. To say what should change, switch to “Comment”.'}
        </p>
      )}
    </aside>
  );
}

/** The same for the elements around it. */
export const keyOfPlace = ({ ancestorStack }: ElementCommentAnchor): string => JSON.stringify(ancestorStack);

/**
 * Knows only the status of the round, not whether the agent is busy; the caller handles that case
 * first.
 */
const stateIn = ({ status }: FeedbackBatch): DocumentNoteState =>
  status === 'applied' ? { kind: 'changed' } : status === 'queued' ? { kind: 'sent' } : { kind: 'working' };

interface WritingFieldProps extends Pick<CommentMarginProps, 'note'> {
  place: CommentPlace;
}

function WritingField({ note, place }: WritingFieldProps) {
  const { anchor } = place;
  // One step outwards in the stack. With three entries, a new note starts at 0 and can go to 1 and
  // 2; then there is no entry at 3 and the button disappears.
  const pickedIndex = anchor.pickedIndex + 1;
  const around = anchor.ancestorStack[pickedIndex];
  const about = nameOfElement(anchor);
  return (
    <div className="comment-field">
      <p className="row-x">
        <span className="dim grow cut">on {about}</span>
        {around && (
          <Button
            look="bare"
            isSmall
            icon={Maximize2}
            onMouseDown={(event) => event.preventDefault()} // the words keep the focus
            onClick={() => note.move({ ...place, anchor: { ...anchor, pickedIndex } })}
          >
            Take more
          </Button>
        )}
      </p>
      <NoteField about={about} note={note} />
    </div>
  );
}
