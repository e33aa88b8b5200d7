/**
 * Which ideas, epics and tasks belong to a run. No entity says so itself: it follows from the history of who created
 * what, from the ideas that the run was seeded with, and for a sprint from its tasks.
 *
 * Nothing here throws. Whatever cannot be read counts as nothing, and callers take an empty list for an answer.
 */
import type { BacklogEntityType } from '../../../shared/types/backlog';
import type { DatabaseLike } from '../../../shared/types/seams';
import { parsedJson } from '../../../shared/utils/parsedJson';
import { statement } from '../database/statement';

const createdBy = statement<[runId: string, type: string], { id: unknown }>(`
  SELECT entity_id AS id FROM entity_events
  WHERE run_id = ? AND entity_type = ? AND kind = 'created'
  GROUP BY entity_id ORDER BY MIN(id)`);

/** In the order of their creation. */
export function entityIdsCreatedByRun(db: DatabaseLike, runId: string, type: BacklogEntityType): string[] {
  return idsOrNone(() => createdBy(db).all(runId, type));
}

export function listRunCreatedIdeaIds(db: DatabaseLike, runId: string): string[] {
  return entityIdsCreatedByRun(db, runId, 'idea');
}

export function listRunCreatedEpicIds(db: DatabaseLike, runId: string): string[] {
  return entityIdsCreatedByRun(db, runId, 'epic');
}

export function listRunCreatedTaskIds(db: DatabaseLike, runId: string): string[] {
  return entityIdsCreatedByRun(db, runId, 'task');
}

const firstSeed = statement<[runId: string], { id: unknown }>(
  'SELECT seed_idea_id AS id FROM workflow_runs WHERE id = ?',
);
const allSeeds = statement<[runId: string], { ids: string | null }>(
  'SELECT seed_idea_ids AS ids FROM workflow_runs WHERE id = ?',
);

/** The ideas that the run was started with. */
export function listRunSeedIdeaIds(db: DatabaseLike, runId: string): string[] {
  const first = idsOrNone(() => firstSeed(db).all(runId));
  const listed = idsOrNone(() => {
    const ids = parsedJson(allSeeds(db).get(runId)?.ids);
    return Array.isArray(ids) ? ids.map((id: unknown) => ({ id })) : [];
  });
  return [...new Set([...first, ...listed])];
}

/** Its seeds, then what it created. */
export function listRunOwnedIdeaIds(db: DatabaseLike, runId: string): string[] {
  return [...new Set([...listRunSeedIdeaIds(db, runId), ...listRunCreatedIdeaIds(db, runId)])];
}

function ideasBehindCreated(type: 'epic' | 'task') {
  return statement<[runId: string], { id: unknown }>(`
    SELECT DISTINCT child.originating_idea_id AS id
    FROM entity_events JOIN ${type}s child ON child.id = entity_events.entity_id
    WHERE entity_events.run_id = ? AND entity_events.entity_type = '${type}' AND entity_events.kind = 'created'`);
}

const ideasBehindEpics = ideasBehindCreated('epic');
const ideasBehindTasks = ideasBehindCreated('task');

/** The owned ideas that the run has broken down: an epic or task of its own names them. */
export function listRunDecomposedIdeaIds(db: DatabaseLike, runId: string): string[] {
  const brokenDown = new Set([
    ...idsOrNone(() => ideasBehindEpics(db).all(runId)),
    ...idsOrNone(() => ideasBehindTasks(db).all(runId)),
  ]);
  return listRunOwnedIdeaIds(db, runId).filter((id) => brokenDown.has(id));
}

const ideasOfBatch = statement<[runId: string], { id: unknown }>(`
  SELECT COALESCE(task.originating_idea_id, epic.originating_idea_id) AS id
  FROM workflow_runs run
  JOIN sprint_batch_tasks lane ON lane.batch_id = run.batch_id
  JOIN tasks task ON task.id = lane.task_id
  LEFT JOIN epics epic ON epic.id = task.parent_epic_id
  WHERE run.id = ?
  GROUP BY 1 ORDER BY COUNT(*) DESC, MIN(lane.id)`);

/** The ideas behind the tasks of the run's sprint; the one with the most tasks comes first. */
export function listRunBatchIdeaIds(db: DatabaseLike, runId: string): string[] {
  return idsOrNone(() => ideasOfBatch(db).all(runId));
}

export function resolveRunBatchIdeaId(db: DatabaseLike, runId: string): string | null {
  return listRunBatchIdeaIds(db, runId)[0] ?? null;
}

export function listRunOwnedOrBatchIdeaIds(db: DatabaseLike, runId: string): string[] {
  const owned = listRunOwnedIdeaIds(db, runId);
  return owned.length > 0 ? owned : listRunBatchIdeaIds(db, runId);
}

export interface ApproveIdeasRow {
  /** The key of the verdict that a person gives. */
  ref: string;
  title: string;
  scope: string | null;
  summary: string | null;
}

const ideaForApproval = statement<[id: string], ApproveIdeasRow & { body: string | null }>(
  'SELECT ref, title, scope, summary, body FROM ideas WHERE id = ?',
);

/** What a person decides about at the gate for a batch of ideas. An idea without any text is not ready for it. */
export function listApproveIdeasBatchRows(db: DatabaseLike, runId: string): ApproveIdeasRow[] {
  try {
    return listRunOwnedOrBatchIdeaIds(db, runId).flatMap((id) => {
      const idea = ideaForApproval(db).get(id);
      if (!idea?.ref || !(idea.body || idea.summary)) return [];
      const { ref, title, scope, summary } = idea;
      return [{ ref, title: title || ref, scope: scope || null, summary: summary || null }];
    });
  } catch {
    return [];
  }
}

function idsOrNone(read: () => { id: unknown }[]): string[] {
  try {
    return read().flatMap(({ id }) => (typeof id === 'string' && id ? [id] : []));
  } catch {
    return []; // an older database lacks the table or column
  }
}
