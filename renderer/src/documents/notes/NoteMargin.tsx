/*
 * Draws the column of notes beside a text. Notes not yet addressed come first, sorted by where
 * their marks stand in the text, with the one being written shown as a field in its own place.
 * After drawing, `alignNotes` pushes them down to the height of their marks, which it finds
 * through `data-about`. Addressed notes follow below, with the round that dealt with them.
 */
import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { type FeedbackBatch, type FeedbackComment, isElementAnchor } from '../../../../shared/types/feedback';
import { DocumentNote } from '../../components/documents/DocumentNote';
import { alignNotes } from './alignNotes';
import { LeftNote, NoteField } from './NoteField';
import type { MarkedPassage } from './passages';
import type { UnfinishedNote } from './useUnfinishedNote';

/**
 * Narrow enough that loose notes, which belong to no batch, can be shown here as well.
 */
export type MarginNote = Pick<FeedbackComment, 'id' | 'status' | 'anchor' | 'body' | 'batchId'>;

interface NoteMarginProps {
  /** Beside which they stand. */
  text: RefObject<HTMLElement | null>;
  comments: readonly MarginNote[];
  batches: readonly FeedbackBatch[];
  /** Those whose place is known, from top to bottom. */
  order: readonly string[];
  note: UnfinishedNote<MarkedPassage>;
  isSettled: boolean;
}

/** What the person wants changed, each beside its place, and below it what has become of earlier notes. */
export function NoteMargin({ text, comments, batches, order, note, isSettled }: NoteMarginProps) {
  const margin = useRef<HTMLDivElement>(null);
  // Without a dependency list this runs after each drawing, as any change may alter heights or
  // order. A layout effect does it before the browser paints, so no note is seen jumping.
  useLayoutEffect(() => alignNotes(text.current, margin.current));
  useEffect(() => {
    // The text can also change its size without this component being drawn again, for instance
    // when the window gets narrower.
    const observer = new ResizeObserver(() => alignNotes(text.current, margin.current));
    if (text.current) observer.observe(text.current);
    return () => observer.disconnect();
  }, [text]);

  const open = comments.filter(({ status }) => status !== 'addressed').map(({ id }) => id);
  const { place } = note;
  // True as well for a note that was addressed or removed while it was being edited, so its field
  // stays.
  const isNew = place && !open.includes(place.noteId);
  // With an order of b, a, the places are 0 for b, 1 for a and 2 for a note whose words are not
  // found, which puts it last.
  const placeOf = (id: string) => (order.includes(id) ? order.indexOf(id) : order.length);
  const ids = [...open, ...(isNew ? [place.noteId] : [])].sort(
    (first, second) => placeOf(first) - placeOf(second),
  );
  const last = batches.at(-1);
  return (
    <div ref={margin} className="mnotes">
      {ids.map((id) => {
        const comment = comments.find((other) => other.id === id);
        return (
          <div key={id} data-about={id}>
            {place?.noteId === id ? (
              isSettled ? (
                <LeftNote noteKey={note.key} number={placeOf(id) + 1} />
              ) : (
                <NoteField key={`${place.occurrence}:${place.quote}`} about={place.quote} note={note} />
              )
            ) : (
              comment && (
                <OpenNote
                  comment={comment}
                  number={placeOf(id) + 1}
                  onEdit={isSettled ? undefined : note.begin}
                />
              )
            )}
          </div>
        );
      })}
      {last?.status === 'failed' && (
        <p className="mid">
          Round {last.round} changed nothing: {last.error?.replace(/\.$/, '')}. Your notes are still here.
        </p>
      )}
      {comments
        .filter(({ status }) => status === 'addressed')
        .map(({ id, body, batchId }) => {
          // Falls back to 1 where no batch has that id.
          const round = batches.find((batch) => batch.id === batchId)?.round ?? 1;
          return <DocumentNote key={id} number={0} text={body} state={{ kind: 'changed', round }} />;
        })}
      {comments.length === 0 && !place && !isSettled && (
        <p className="dim hint">Mark what should change, and write a note on it.</p>
      )}
    </div>
  );
}

interface OpenNoteProps {
  comment: MarginNote;
  number: number;
  onEdit?: (passage: MarkedPassage, words: string) => void;
}

function OpenNote({ comment: { id, anchor, body, status }, number, onEdit }: OpenNoteProps) {
  // A note that was sent can no longer change, and one on an element has no quote to mark in the
  // text.
  if (status !== 'draft' || isElementAnchor(anchor)) {
    return <DocumentNote number={number} text={body} state={{ kind: 'working' }} />;
  }
  const edit = onEdit && (() => onEdit({ ...anchor, noteId: id }, body));
  return <DocumentNote number={number} text={body} state={{ kind: 'draft' }} onEdit={edit} />;
}
