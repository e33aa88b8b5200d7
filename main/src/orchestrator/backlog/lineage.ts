/** Where an epic or a task comes from: its idea, and for a task also its epic. */
import { type BacklogEntityType, TaskChangeError } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { listRunSeedIdeaIds } from '../runEntityOwnership';
import { findEntity } from './entityTable';

const projectOfEpic = statement<[id: string], { project_id: number }>(
  'SELECT project_id FROM epics WHERE id = ?',
);
const projectOfIdea = statement<[id: string], { project_id: number }>(
  'SELECT project_id FROM ideas WHERE id = ?',
);

/** `entityId` is null while the entity does not exist yet. */
export function validateParentEpic(
  db: DatabaseLike,
  projectId: number,
  type: BacklogEntityType,
  entityId: string | null,
  epicId: string,
): void {
  const refuse = (reason: string) => {
    throw new TaskChangeError('invalid_parent', reason);
  };
  if (type !== 'task') refuse(`only type='task' may have a parent epic (got '${type}')`);
  if (epicId === entityId) refuse('a task cannot be its own parent');
  const epic = projectOfEpic(db).get(epicId);
  if (!epic) refuse(`parent epic ${epicId} not found`);
  else if (epic.project_id !== projectId) refuse(`parent epic ${epicId} belongs to a different project`);
}

export function validateOriginatingIdea(
  db: DatabaseLike,
  projectId: number,
  type: BacklogEntityType,
  ideaId: string,
): void {
  const refuse = (reason: string) => {
    throw new TaskChangeError('invalid_lineage', reason);
  };
  if (type === 'idea') refuse(`only epics/tasks may have an originating idea (got '${type}')`);
  const idea = projectOfIdea(db).get(ideaId);
  if (!idea) refuse(`originating idea ${ideaId} not found`);
  else if (idea.project_id !== projectId) refuse(`originating idea ${ideaId} belongs to a different project`);
}

/** For what a run creates without naming an idea: the run's own idea, unless it has several to choose from. */
export function onlySeedIdeaOf(db: DatabaseLike, projectId: number, runId: string): string | null {
  const [ideaId, ...others] = listRunSeedIdeaIds(db, runId);
  if (!ideaId || others.length > 0) return null;
  return findEntity(db, projectId, ideaId, 'idea') ? ideaId : null;
}

const otherDirectTasks = statement<[ideaId: string, taskId: string | null], { count: number }>(`
  SELECT COUNT(*) AS count FROM tasks
  WHERE originating_idea_id = ? AND parent_epic_id IS NULL AND archived_at IS NULL AND id IS NOT ?`);

/** An idea that becomes more than one task needs an epic to hold them together. */
export function assertIdeaEpicInvariant(
  db: DatabaseLike,
  ideaId: string,
  excludeTaskId: string | null,
): void {
  if (otherDirectTasks(db).get(ideaId, excludeTaskId)!.count === 0) return;
  throw new TaskChangeError(
    'idea_needs_epic',
    `idea ${ideaId} already has a task attached directly; a second task requires an epic — create an epic (e.g. named after the idea) and parent both tasks under it`,
  );
}
