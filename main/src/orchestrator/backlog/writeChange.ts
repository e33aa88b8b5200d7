/*
 * Takes a change of any kind and routes it by the ids it carries: without a task id it creates,
 * with a second task id it adds or removes a dependency, and otherwise it updates. The dependency
 * case is handled here and leaves its event on the task that waits.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { appendEntityEvent } from '../entityEvents';
import type { ChangeDependency, TaskChange, WrittenChange } from './changes';
import { createEntity } from './createEntity';
import { addBlockingEdge, removeEdge, requireTask, validateDependencyEdge } from './dependencies';
import { guardSandbox } from './experimentSandbox';
import { refuseMalformedRemoteChange } from './remoteApply';
import { updateEntity } from './updateEntity';

/** Part of a transaction, so that a refusal leaves nothing behind. */
export function writeChange(db: DatabaseLike, projectId: number, change: TaskChange): WrittenChange {
  refuseMalformedRemoteChange(change);
  // One time serves the whole change, so its stamps and its event agree.
  const now = new Date().toISOString();
  if (change.taskId === undefined) return createEntity(db, projectId, change, now);
  if (change.dependsOnTaskId === undefined) return updateEntity(db, projectId, change, now);
  return changeDependency(db, projectId, change, now);
}

function changeDependency(
  db: DatabaseLike,
  projectId: number,
  change: ChangeDependency,
  now: string,
): WrittenChange {
  const { actor, runId = null } = change;
  const task = requireTask(db, projectId, change.taskId);
  const prerequisite = requireTask(db, projectId, change.dependsOnTaskId);
  for (const end of [task, prerequisite]) guardSandbox(db, runId, 'task', end);
  // Only a new edge can break the rules for dependencies, so removal skips them.
  if (!change.removed) validateDependencyEdge(db, task.id, prerequisite.id);

  const entity = { type: 'task', row: task } as const;
  const result = { taskId: task.id, dependsOnTaskId: prerequisite.id };
  const write = change.removed ? removeEdge : addBlockingEdge;
  // Adding an edge that exists or removing one that does not leaves no event.
  if (!write(db, task.id, prerequisite.id)) return { result, action: null, before: entity, after: entity };
  const kind = change.kind ?? (change.removed ? 'dependency-removed' : 'dependency-added');
  const [from, to] = change.removed ? [prerequisite.id, null] : [null, prerequisite.id];
  const changes = [{ field: 'depends_on_task_id', from, to }];
  const event = appendEntityEvent(db, 'task', task.id, { kind, actor, runId, changes, now });
  // The task row itself is untouched, so before and after are the same entity.
  return { result: { ...result, event }, action: 'updated', before: entity, after: entity };
}
