/** Which task waits for which. The blocking edges never form a circle. */
import { TaskChangeError } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { type EntityRow, findEntity } from './entityTable';
import { idOfRef } from './refs';

export interface TaskDependency {
  /** The task that has to be finished first. */
  taskId: string;
  /**
   * Related edges are left out of the search for circles, so they may form one.
   */
  kind: 'blocking' | 'related';
}

/** The task with this id, else the one that people call so. */
export function resolveTaskByRefOrId(
  db: DatabaseLike,
  projectId: number,
  identifier: string,
): EntityRow | null {
  // The id is tried first, so a ref is looked up just when no task has this id.
  const task = findEntity(db, projectId, identifier, 'task');
  if (task) return task.row;
  const id = idOfRef(db, projectId, 'task', identifier);
  return id ? (findEntity(db, projectId, id, 'task')?.row ?? null) : null;
}

/**
 * Gives the row or throws, so callers can go on without a null check.
 */
export function requireTask(db: DatabaseLike, projectId: number, identifier: string): EntityRow {
  const task = resolveTaskByRefOrId(db, projectId, identifier);
  if (!task) throw new TaskChangeError('not_found', `task ${identifier} not found in project ${projectId}`);
  return task;
}

const blockingPrerequisites = statement<[taskId: string], { id: string }>(`
  SELECT depends_on_task_id AS id FROM task_dependencies WHERE task_id = ? AND kind = 'blocking'`);

/**
 * Walks from the prerequisite along everything it waits for. Reaching the blocked task means the
 * new edge would close a circle. With a -> b and b -> c stored, adding c -> a starts at a, goes on
 * to b and arrives at c, which is refused.
 */
export function validateDependencyEdge(db: DatabaseLike, blockedId: string, dependsOnId: string): void {
  if (blockedId === dependsOnId)
    throw new TaskChangeError('invalid_dependency', `task ${blockedId} cannot depend on itself`);
  // A task reached by two paths is expanded once, and the walk ends even if the stored edges
  // already hold a circle.
  const visited = new Set<string>();
  const open = [dependsOnId];
  for (let taskId = open.pop(); taskId !== undefined; taskId = open.pop()) {
    if (taskId === blockedId) {
      const edge = `${blockedId} -> ${dependsOnId}`;
      throw new TaskChangeError('dependency_cycle', `adding dependency ${edge} would create a cycle`);
    }
    if (visited.has(taskId)) continue;
    visited.add(taskId);
    open.push(
      ...blockingPrerequisites(db)
        .all(taskId)
        .map(({ id }) => id),
    );
  }
}

// A related edge that turns out to block is one edge still.
const insertEdge = statement<[taskId: string, dependsOnId: string, kind: string]>(`
  INSERT INTO task_dependencies (task_id, depends_on_task_id, kind) VALUES (?, ?, ?)
  ON CONFLICT (task_id, depends_on_task_id) DO UPDATE SET kind = excluded.kind WHERE kind <> excluded.kind`);

/** False when the edge stood already. */
export function addBlockingEdge(db: DatabaseLike, taskId: string, dependsOnId: string): boolean {
  // An insert or a turn from related to blocking counts as one change; an edge that already blocks
  // counts as none. Circles are not looked for here, so an edge between existing tasks has to pass
  // validateDependencyEdge first.
  return insertEdge(db).run(taskId, dependsOnId, 'blocking').changes > 0;
}

/**
 * Rows come in the order of their own ids, which is what gives the edges their place.
 */
const dependenciesOf = statement<[taskId: string], TaskDependency>(`
  SELECT depends_on_task_id AS taskId, kind FROM task_dependencies WHERE task_id = ? ORDER BY id`);

export function selectDependencies(db: DatabaseLike, taskId: string): TaskDependency[] {
  return dependenciesOf(db).all(taskId);
}

const deleteEdge = statement<[taskId: string, dependsOnId: string]>(
  'DELETE FROM task_dependencies WHERE task_id = ? AND depends_on_task_id = ?',
);

/** False when there was none. */
export function removeEdge(db: DatabaseLike, taskId: string, dependsOnId: string): boolean {
  // Removes the edge whatever its kind, related ones included.
  return deleteEdge(db).run(taskId, dependsOnId).changes > 0;
}

/** Afterwards the task waits for exactly these. Edges that stay keep their place in the order. */
export function replaceDependencies(
  db: DatabaseLike,
  taskId: string,
  dependencies: readonly TaskDependency[],
): void {
  // With b and c stored and c and d wanted, b is deleted, c keeps its row and d is added. A task
  // listed twice ends with the kind of its last entry.
  const wanted = new Set(dependencies.map((dependency) => dependency.taskId));
  // The edges are read into an array first, so deleting inside the loop does not disturb it.
  for (const { taskId: dependsOnId } of selectDependencies(db, taskId)) {
    if (!wanted.has(dependsOnId)) deleteEdge(db).run(taskId, dependsOnId);
  }
  for (const { taskId: dependsOnId, kind } of dependencies) {
    // A circle is found after edges may already have been deleted or written, so the caller needs
    // a transaction to undo them. Each edge is checked against those stored before it.
    if (kind === 'blocking') validateDependencyEdge(db, taskId, dependsOnId);
    insertEdge(db).run(taskId, dependsOnId, kind);
  }
}
