/*
 * Draws what lies one level below the ideas of a run: epics as sections with their tasks inside,
 * and tasks without an epic as folding entries of their own. Epics and tasks alike carry a list of
 * notes, which are loose notes tied to them by title. Words still being written are held apart as
 * an unfinished note and join the loose notes once it is finished. When the run is settled, notes
 * can still be read but no longer begun or edited.
 */
import { MessageSquarePlus, Pencil } from 'lucide-react';
import { z } from 'zod';
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { isDraft } from '../../backlog/board';
import { Button } from '../../components/basics/Button';
import { classes } from '../../components/classes';
import { DocumentNote } from '../../components/documents/DocumentNote';
import { Markdown } from '../../components/documents/Markdown';
import { Placeholder } from '../../components/states/Placeholder';
import { Quiet } from '../../components/states/Quiet';
import { useRunIdeas } from '../documentsData';
import { addLooseNote, changeLooseNote, useLooseNotes } from '../notes/looseNotes';
import { LeftNote, NoteField } from '../notes/NoteField';
import { useUnfinishedNote } from '../notes/useUnfinishedNote';
import { useIsSettled } from '../useIsSettled';

/** The epics and tasks that a run has made of its ideas, in pencil until somebody approves them. */
export function Plan({ runId, projectId }: { runId: string; projectId: number }) {
  const query = useRunIdeas(runId, projectId);
  if (!query.data) return <Placeholder what="The plan" query={query} />;
  // The ideas themselves are not drawn. This filter stops at their direct children, so `Epic` has
  // to filter its own tasks again.
  const parts = query.data.flatMap(({ children = [] }) => children).filter(isOpen);
  if (parts.length === 0) return <Quiet title="There are no epics and tasks yet" />;
  return (
    <div className="paperwork" tabIndex={0}>
      <article className="doc plan">
        <h2 className="doc-title">{PLAN}</h2>
        {parts.some(isDraft) && (
          <p className="in-pencil">
            <Pencil aria-hidden /> Drafts are in pencil until you approve the plan.
          </p>
        )}
        {parts.map((part) =>
          part.type === 'epic' ? (
            <Epic key={part.id} epic={part} runId={runId} />
          ) : (
            <Task key={part.id} task={part} runId={runId} />
          ),
        )}
      </article>
    </div>
  );
}

const isOpen = ({ archived_at }: BacklogTaskItem): boolean => archived_at === null;

function Epic({ epic, runId }: { epic: BacklogTaskItem; runId: string }) {
  return (
    <section className={classes(isDraft(epic) && 'pencil')}>
      <h3>{epic.title}</h3>
      {(epic.body ?? epic.summary) && <Markdown text={epic.body ?? epic.summary ?? ''} />}
      <NotesOnPart runId={runId} title={epic.title} />
      {epic.children?.filter(isOpen).map((task) => (
        <Task key={task.id} task={task} runId={runId} />
      ))}
    </section>
  );
}

function Task({ task, runId }: { task: BacklogTaskItem; runId: string }) {
  const { title, summary, body, ref } = task;
  // The summary stands in for a body that is null or undefined, not for an empty one: a body of ''
  // leads to the line that nothing more is said.
  const text = body ?? summary;
  return (
    <details className={classes('planned', isDraft(task) && 'pencil')}>
      <summary>
        <b>{title}</b> <span className="dim">{isDraft(task) ? 'proposed' : ref}</span>
      </summary>
      {text ? <Markdown text={text} /> : <p className="dim">Nothing more is said about it.</p>}
      <NotesOnPart runId={runId} title={title} />
    </details>
  );
}

/**
 * Heading, `about` of the loose notes and part of the key of unfinished ones, all at once. With
 * other words here, notes already kept would no longer be found.
 */
const PLAN = 'Epics and tasks';

/** What should change in one epic or task. It goes along with the wish for changes. */
function NotesOnPart({ runId, title }: { runId: string; title: string }) {
  const notes = useLooseNotes(runId, PLAN).filter(({ quote }) => quote === title);
  const isSettled = useIsSettled(runId);
  const note = useUnfinishedNote(`${runId}:${PLAN}:${title}`, z.string(), (id, body) => {
    // The place is the id of a kept note or `NEW`. A kept note goes through even without words,
    // since an empty body removes it, whereas a new one without words is dropped.
    if (notes.some((other) => other.id === id)) changeLooseNote(id, body);
    else if (body) addLooseNote({ runId, about: PLAN, quote: title, occurrence: 0, body });
  });
  const open = note.place;
  // Keyed by place, so that going from one note to another starts a fresh field. A note not yet
  // kept is numbered after the others: with two kept ones it is 3.
  const drawOpen = (number: number) =>
    isSettled ? (
      <LeftNote key={open} noteKey={note.key} number={number} />
    ) : (
      <NoteField key={open} about={title} note={note} />
    );
  return (
    <div className="part-notes">
      {notes.map(({ id, body }, index) =>
        open === id ? (
          drawOpen(index + 1)
        ) : (
          <DocumentNote
            key={id}
            number={index + 1}
            text={body}
            state={{ kind: 'draft' }}
            onEdit={isSettled ? undefined : () => note.begin(id, body)}
          />
        ),
      )}
      {open && !notes.some(({ id }) => id === open) && drawOpen(notes.length + 1)}
      {!isSettled && !open && (
        <Button
          look="bare"
          isSmall
          icon={MessageSquarePlus}
          aria-label={`Note on “${title}”`}
          onClick={() => note.begin(NEW)}
        >
          Note
        </Button>
      )}
    </div>
  );
}

/** Stands for a note that is not kept yet. */
const NEW = 'new';
