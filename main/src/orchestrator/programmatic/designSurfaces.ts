import type { DatabaseLike } from '../../../../shared/types/seams';
import { groupedBy } from '../../../../shared/utils/groupedBy';
import { extractDesignSpecSection } from '../../../../shared/utils/markdownSections';
import { statement } from '../../database/statement';

interface DesignedTask {
  taskId: string;
  taskRef: string | null;
  ideaId: string;
  ideaRef: string | null;
  ideaTitle: string;
  ideaBody: string | null;
  /** The prototype as it was approved. */
  snapshotPath: string;
}

/** A task without an idea of its own belongs to that of its epic. */
const designedTasks = statement<[runId: string], DesignedTask>(`
  SELECT tasks.id AS taskId, tasks.ref AS taskRef, ideas.id AS ideaId, ideas.ref AS ideaRef,
    ideas.title AS ideaTitle, ideas.body AS ideaBody, design.snapshot_path AS snapshotPath
  FROM workflow_runs run
  JOIN sprint_batch_tasks lane ON lane.batch_id = run.batch_id
  JOIN tasks ON tasks.id = lane.task_id
  LEFT JOIN epics ON epics.id = tasks.parent_epic_id
  JOIN ideas ON ideas.id = COALESCE(NULLIF(tasks.originating_idea_id, ''), epics.originating_idea_id)
  JOIN approved_designs design ON design.idea_id = ideas.id AND design.superseded_at IS NULL
  WHERE run.id = ?
  ORDER BY lane.id`);

/**
 * The approved designs behind the tasks of a run's sprint, or behind one of them: agents have no tool to read them.
 * Empty when there are none, and when they cannot be read.
 */
export function composeDesignSurfaces(db: DatabaseLike, runId: string, taskId?: string): string {
  const tasks = readDesignedTasks(db, runId).filter((task) => !taskId || task.taskId === taskId);
  if (tasks.length === 0) return '';
  const designs = groupedBy(tasks, ({ ideaId }) => ideaId);
  return [
    '# Approved designs',
    'A person has approved how this looks and behaves. Build it like that, and judge it by that.',
    ...Array.from(designs.values(), renderDesign),
  ].join('\n\n');
}

function readDesignedTasks(db: DatabaseLike, runId: string): DesignedTask[] {
  try {
    return designedTasks(db).all(runId);
  } catch {
    return []; // a database from before there were designs
  }
}

function renderDesign(tasks: DesignedTask[]): string {
  const { ideaId, ideaRef, ideaTitle, ideaBody, snapshotPath } = tasks[0]!;
  const refs = tasks.map(({ taskRef, taskId }) => taskRef ?? taskId).join(', ');
  const prose = extractDesignSpecSection(ideaBody);
  return [
    `## ${ideaRef ?? ideaId}: ${ideaTitle}`,
    `For ${refs}. The prototype is the page \`${snapshotPath}\`: read it, never change it.`,
    ...(prose ? [prose] : []),
  ].join('\n\n');
}
