/** What the tasks before a task mean for it. */
import type { DependencyOverlay, TaskExecutor } from '../../../../shared/types/backlog';
import { DONE_POSITION } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { groupedBy } from '../../../../shared/utils/groupedBy';
import { hasColumn } from '../../database/shape';
import { statement } from '../../database/statement';

export interface DependencyRow {
  /** The task that depends on the others. */
  dependentId: string;
  /**
   * Only 'blocking' can hold a task back; a row of any other kind ends up in relatedTo.
   */
  kind: string;
  taskId: string;
  ref: string;
  title: string;
  executor: TaskExecutor;
  /**
   * Null when no stage row matches the task. A blocking dependency without a position counts as
   * not done.
   */
  position: number | null;
}

/**
 * The condition becomes part of the SQL text, so values have to go through its placeholders, whose
 * types are Params. The left join keeps an edge whose task has no matching stage.
 */
function edges<Params extends unknown[]>(condition: string) {
  return statement<Params, DependencyRow>(
    (db) => `
      SELECT edge.task_id AS dependentId, edge.kind, task.id AS taskId, task.ref, task.title, stage.position,
        ${hasColumn(db, 'tasks', 'executor') ? 'task.executor' : `'agent' AS executor`}
      FROM task_dependencies edge
      JOIN tasks task ON task.id = edge.depends_on_task_id
      LEFT JOIN board_stages stage ON stage.id = task.stage_id
      WHERE ${condition}
      ORDER BY edge.id`,
  );
}

const edgesOfTask = edges<[taskId: string]>('edge.task_id = ?');
// There are fewer dependencies than tasks, so it is them that are gone through.
const edgesOfProject = edges<[projectId: number]>(
  '(SELECT project_id FROM tasks WHERE id = edge.task_id) = ?',
);
const allEdges = edges<[]>('TRUE');

export function loadTaskDependencyOverlay(db: DatabaseLike, taskId: string): DependencyOverlay {
  return foldDependencyRows(edgesOfTask(db).all(taskId));
}

/** By task, in one read. A task that depends on nothing is not in it. */
export function loadProjectDependencyOverlays(
  db: DatabaseLike,
  projectId: number | null,
): Map<string, DependencyOverlay> {
  // Null stands for all projects and needs its own statement: in SQL nothing equals NULL, so
  // binding it to the project condition would find no rows.
  const rows = projectId === null ? allEdges(db).all() : edgesOfProject(db).all(projectId);
  const byTask = groupedBy(rows, ({ dependentId }) => dependentId);
  return new Map([...byTask].map(([taskId, edgesOfOne]) => [taskId, foldDependencyRows(edgesOfOne)]));
}

/**
 * Expects the rows of one dependent task, as dependentId is not looked at here. Without blocking
 * rows the task is ready. With a human blocker and an agent blocker short of DONE_POSITION,
 * readyToWork is false and waitingOnHuman holds one ref; the human blocker alone would leave
 * readyToWork true.
 */
export function foldDependencyRows(rows: readonly DependencyRow[]): DependencyOverlay {
  const toRef = ({ taskId, ref, title }: DependencyRow) => ({ taskId, ref, title });
  const blocking = rows.filter(({ kind }) => kind === 'blocking');
  return {
    blockedBy: blocking.map(toRef),
    relatedTo: rows.filter(({ kind }) => kind !== 'blocking').map(toRef),
    readyToWork: blocking.every(
      ({ executor, position }) => executor === 'human' || position === DONE_POSITION,
    ),
    waitingOnHuman: blocking.filter(({ executor }) => executor === 'human').map(({ ref }) => ref),
  };
}
