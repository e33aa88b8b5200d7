import { Pencil } from 'lucide-react';
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { isDraft } from '../../backlog/board';
import { classes } from '../../components/classes';
import { Markdown } from '../../components/documents/Markdown';
import { Placeholder } from '../../components/states/Placeholder';
import { Quiet } from '../../components/states/Quiet';
import { useRunIdeas } from '../documentsData';

/** The epics and tasks that a run has made of its ideas, in pencil until somebody approves them. */
export function Plan({ runId, projectId }: { runId: string; projectId: number }) {
  const query = useRunIdeas(runId, projectId);
  if (!query.data) return <Placeholder what="The plan" query={query} />;
  const parts = query.data.flatMap(({ children = [] }) => children).filter(isOpen);
  if (parts.length === 0) return <Quiet title="There are no epics and tasks yet" />;
  return (
    <div className="paperwork" tabIndex={0}>
      <article className="doc plan">
        <h2 className="doc-title">Epics and tasks</h2>
        {parts.some(isDraft) && (
          <p className="in-pencil">
            <Pencil aria-hidden /> Drafts are in pencil until you approve the plan.
          </p>
        )}
        {parts.map((part) =>
          part.type === 'epic' ? <Epic key={part.id} epic={part} /> : <Task key={part.id} task={part} />,
        )}
      </article>
    </div>
  );
}

const isOpen = ({ archived_at }: BacklogTaskItem): boolean => archived_at === null;

function Epic({ epic }: { epic: BacklogTaskItem }) {
  return (
    <section className={classes(isDraft(epic) && 'pencil')}>
      <h3>{epic.title}</h3>
      {(epic.body ?? epic.summary) && <Markdown text={epic.body ?? epic.summary ?? ''} />}
      {epic.children?.filter(isOpen).map((task) => (
        <Task key={task.id} task={task} />
      ))}
    </section>
  );
}

function Task({ task }: { task: BacklogTaskItem }) {
  const { title, summary, body, ref } = task;
  const text = body ?? summary;
  return (
    <details className={classes('planned', isDraft(task) && 'pencil')}>
      <summary>
        <b>{title}</b> <span className="dim">{isDraft(task) ? 'proposed' : ref}</span>
      </summary>
      {text ? <Markdown text={text} /> : <p className="dim">Nothing more is said about it.</p>}
    </details>
  );
}
