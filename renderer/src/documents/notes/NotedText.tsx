import { MessageSquarePlus } from 'lucide-react';
import { type KeyboardEvent, memo, useLayoutEffect, useRef, useState } from 'react';
import { z } from 'zod';
import { type FeedbackBatch, isElementAnchor } from '../../../../shared/types/feedback';
import { Button } from '../../components/basics/Button';
import { Markdown } from '../../components/documents/Markdown';
import { mainProcess } from '../../data/mainProcess';
import { hash } from '../../review/text/fingerprint';
import { addLooseNote, changeLooseNote, useLooseNotes } from './looseNotes';
import { type MarginNote, NoteMargin } from './NoteMargin';
import { isOfDocument, type NotedDocument, useNotes } from './notesData';
import type { MarkedPassage, Passage } from './passages';
import { type Selected, selectBlock, selectedIn } from './selection';
import { useUnfinishedNote } from './useUnfinishedNote';

const { feedback } = mainProcess;

interface NotedTextProps {
  document: NotedDocument;
  projectId: number;
  title: string;
  text: string;
  /** The run is over, so nobody would read a note any more. */
  isSettled: boolean;
}

/** Stands for a note that is not kept yet. */
const NEW = 'new';

/** A text that an agent revises by the notes in its margin. They wait there until they are sent from the foot. */
export function NotedText({ document, projectId, title, text, isSettled }: NotedTextProps) {
  const { runId } = document;
  const { data } = useNotes(runId, projectId);
  const keep = ({ noteId, quote, occurrence }: MarkedPassage, body: string) => {
    const anchor = { quote, occurrence, bodyHash: hash(text) };
    if (noteId === NEW) return feedback.createComment.mutate({ ...document, anchor, body });
    return body
      ? feedback.updateComment.mutate({ runId, commentId: noteId, body })
      : feedback.deleteComment.mutate({ runId, commentId: noteId });
  };
  return (
    <TextWithMargin
      noteKey={`${runId}:${document.atype}:${document.sourceRef}`}
      title={title}
      text={text}
      isSettled={isSettled}
      comments={(data?.comments ?? []).filter(isOfDocument(document))}
      batches={(data?.batches ?? []).filter(isOfDocument(document))}
      onKeep={keep}
    />
  );
}

interface LooselyNotedTextProps {
  runId: string;
  title: string;
  text: string;
  isSettled: boolean;
}

/** Any other text of a run. What is noted there goes along with the wish for changes. */
export function LooselyNotedText({ runId, title, text, isSettled }: LooselyNotedTextProps) {
  const notes = useLooseNotes(runId, title);
  const keep = ({ noteId, quote, occurrence }: MarkedPassage, body: string) =>
    noteId === NEW
      ? addLooseNote({ runId, about: title, quote, occurrence, body })
      : changeLooseNote(noteId, body);
  const comments = notes.map(({ id, body, quote, occurrence }) => ({
    ...{ id, body, status: 'draft' as const, batchId: null },
    anchor: { quote, occurrence, bodyHash: '' },
  }));
  return (
    <TextWithMargin
      noteKey={`${runId}:${title}`}
      title={title}
      text={text}
      isSettled={isSettled}
      comments={comments}
      onKeep={keep}
    />
  );
}

interface TextWithMarginProps {
  /** Under which an unfinished note is kept. */
  noteKey: string;
  title: string;
  text: string;
  isSettled: boolean;
  comments: readonly MarginNote[];
  batches?: readonly FeedbackBatch[];
  /** Without words, there is to be no note. */
  onKeep: (passage: MarkedPassage, words: string) => unknown;
}

const passageSchema = z.object({ noteId: z.string(), quote: z.string(), occurrence: z.number() });

function TextWithMargin(props: TextWithMarginProps) {
  const { noteKey, title, text, isSettled, comments, batches = [], onKeep } = props;
  const note = useUnfinishedNote(noteKey, passageSchema, (passage, words) => {
    // One that was sent meanwhile cannot change any more.
    const isDraft = comments.some(({ id, status }) => id === passage.noteId && status === 'draft');
    if (isDraft) return onKeep(passage, words);
    return words && onKeep({ ...passage, noteId: NEW }, words);
  });
  const writing = note.place;
  const [selected, select] = useState<Selected>();
  const textElement = useRef<HTMLDivElement>(null);

  const passages: MarkedPassage[] = comments.flatMap(({ id, status, anchor }) =>
    status === 'addressed' || isElementAnchor(anchor) ? [] : { ...anchor, noteId: id },
  );
  if (writing?.noteId === NEW) passages.push(writing);
  const places = JSON.stringify(passages);
  // As the notes stand in the text, which only the drawn text can tell.
  const [order, setOrder] = useState<readonly string[]>([]);
  useLayoutEffect(() => {
    const marks = textElement.current?.querySelectorAll<HTMLElement>('.anchor.end') ?? [];
    setOrder([...marks].map(({ dataset }) => dataset.note ?? ''));
  }, [places, text]);

  const lookForSelection = () => select(textElement.current ? selectedIn(textElement.current) : undefined);
  const begin = ({ quote, occurrence }: Passage) => {
    note.begin({ quote, occurrence, noteId: NEW });
    select(undefined);
  };
  const markWithKeys = (event: KeyboardEvent<HTMLElement>) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const step = { j: 1, k: -1 }[event.key];
    if (step) selectBlock(event.currentTarget, step);
    else if (event.key === 'c' && selected && !isSettled) begin(selected);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <section className="noted" aria-label={title}>
      <article className="doc">
        <h2 className="doc-title">{title}</h2>
        <div
          ref={textElement}
          className="noted-text"
          role="document"
          aria-label={title}
          tabIndex={0}
          onKeyDown={markWithKeys}
          onKeyUp={lookForSelection}
          // A click ends the last selection only after this.
          onMouseUp={() => requestAnimationFrame(lookForSelection)}
        >
          <MarkedText text={text} places={places} />
        </div>
      </article>
      <div className="margin">
        {selected && !writing && !isSettled && (
          <Button
            isSmall
            icon={MessageSquarePlus}
            keys="c"
            className="note-here"
            style={{ top: selected.top }}
            onMouseDown={(event) => event.preventDefault()} // or nothing would be selected any more
            onClick={() => begin(selected)}
          >
            Note
          </Button>
        )}
        <NoteMargin
          text={textElement}
          comments={comments}
          batches={batches}
          order={order}
          note={note}
          isSettled={isSettled}
        />
      </div>
    </section>
  );
}

/** Drawn anew only when the text changes or one of the places does. A long one takes its time. */
const MarkedText = memo(function MarkedText({ text, places }: { text: string; places: string }) {
  return <Markdown text={text} marks={JSON.parse(places) as MarkedPassage[]} />;
});
