/** What a committed change means for the rest of the system. Nothing that fails here undoes the change. */
import { STAGE_POSITIONS } from '../../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import { listRunIdsForEntity } from '../entityRunLinks';
import type { DeleteEntity, WrittenChange } from './changes';
import type { DeletedEntity } from './deletion';
import type { EntityRow } from './entityTable';
import { componentsStaleForBodyChange } from './ideaComponents';
import { isRunLive } from './liveRuns';
import type { BacklogNeighbours } from './neighbours';
import { findStage } from './stages';

export interface FollowUpDeps {
  db: DatabaseLike;
  logger: LoggerLike;
  neighbours: BacklogNeighbours;
  recomputeEpicStage: (epicId: string) => Promise<void>;
}

/**
 * Called with a change that is already committed. The neighbours and the epic stages are reached
 * through attempt, so a failure there is logged and the next step still runs.
 */
export async function followChange(
  deps: FollowUpDeps,
  projectId: number,
  { before, after }: WrittenChange,
): Promise<void> {
  const { type, row } = after;
  await rollUp(deps, type === 'task' ? epicsToFollow(before?.row, row) : []);
  // Without an earlier row there is nothing that could have been built from the old text, and
  // edits of other fields leave the parts as they are.
  if (type === 'idea' && before && before.row.body !== row.body) {
    await attempt(deps, `staleness of the parts of idea ${row.id}`, () =>
      deps.neighbours.markIdeaComponentsStale?.(projectId, {
        op: 'mark-stale',
        ideaId: row.id,
        staleReason: 'The idea was changed after this was built from it.',
        components: componentsStaleForBodyChange(before.row.body, row.body),
      }),
    );
  }
  // Only the move itself counts. Editing an entity that already is in the won't-do stage does not
  // remove artifacts again.
  const hasMoved = before && before.row.stage_id !== row.stage_id;
  if (hasMoved && findStage(deps.db, row.stage_id)?.position === STAGE_POSITIONS.wontDo)
    await reapArtifacts(deps, projectId, listRunIdsForEntity(deps.db, type, row.id));
}

/** The epics whose own stage may have to follow a task: two when the task has changed between them. */
function epicsToFollow(before: EntityRow | undefined, after: EntityRow): string[] {
  // A change of the title or body alone ends here. Without an earlier row the task counts as
  // changed.
  const counting = ['parent_epic_id', 'stage_id', 'archived_at', 'approved_at'] as const;
  if (before && counting.every((column) => before[column] === after[column])) return [];
  // A task that moves from epic E1 to E2 gives both; one that changes its stage within E1 names E1
  // twice, which epicIds reduces to one.
  return epicIds([before?.parent_epic_id, after.parent_epic_id]);
}

export async function followDeletion(
  deps: FollowUpDeps,
  projectId: number,
  request: DeleteEntity,
  deleted: readonly DeletedEntity[],
): Promise<void> {
  // An epic that was deleted along with its tasks is still named as their parent, but has no stage
  // left to work out. Deleting E with T1 and T2 rolls up nothing; deleting T1 alone rolls up E.
  const gone = new Set(deleted.map(({ id }) => id));
  const parents = epicIds(deleted.map(({ item }) => item.parent_epic_id));
  await rollUp(
    deps,
    parents.filter((id) => !gone.has(id)),
  );
  await dismissReviewItems(deps, projectId, request, deleted);
  await reapArtifacts(
    deps,
    projectId,
    deleted.flatMap(({ runIds }) => runIds),
  );
}

/**
 * Drops null and undefined, and keeps each id once so that no epic is recomputed twice for one
 * change.
 */
function epicIds(ids: readonly (string | null | undefined)[]): string[] {
  return [...new Set(ids.filter((id) => typeof id === 'string'))];
}

async function rollUp(deps: FollowUpDeps, ids: readonly string[]): Promise<void> {
  // One after the other, and each in its own attempt: an epic that fails does not keep the next
  // from being recomputed.
  for (const id of ids) await attempt(deps, `stage of epic ${id}`, () => deps.recomputeEpicStage(id));
}

const pendingItems = statement<
  [projectId: number, type: string, id: string],
  { id: string; blocking: 0 | 1 }
>(`
  SELECT id, blocking FROM review_items
  WHERE project_id = ? AND entity_type = ? AND entity_id = ? AND status = 'pending'`);

/** A deletion on another computer leaves blocking items alone: they hold up a run on this one. */
async function dismissReviewItems(
  deps: FollowUpDeps,
  projectId: number,
  { actor, runId, remote }: DeleteEntity,
  deleted: readonly DeletedEntity[],
): Promise<void> {
  const dismiss = deps.neighbours.dismissReviewItem;
  if (!dismiss) return;
  for (const { type, id } of deleted) {
    // The pending items of an entity are read as a whole before the first is dismissed, so the
    // dismissals do not disturb the loop.
    for (const item of readIfThere(() => pendingItems(deps.db).all(projectId, type, id)) ?? []) {
      if (remote && item.blocking) continue;
      const resolution = 'entity deleted';
      await attempt(deps, `dismissal of review item ${item.id}`, () =>
        dismiss(projectId, { op: 'dismiss', actor, runId, reviewItemId: item.id, resolution }),
      );
    }
  }
}

/** What a live run has produced stays until it ends: a rejected plan may be followed by another of the same run. */
async function reapArtifacts(
  deps: FollowUpDeps,
  projectId: number,
  runIds: readonly string[],
): Promise<void> {
  // Several deleted entities may share a run; the set has its artifacts removed once.
  for (const runId of new Set(runIds)) {
    if (isRunLive(deps.db, runId)) continue;
    await attempt(deps, `removal of the artifacts of run ${runId}`, () =>
      deps.neighbours.reapArtifactsOfRun?.(projectId, runId),
    );
  }
}

/**
 * Takes a function and not a promise, so that an error thrown while the work is being started is
 * caught too. The await brings rejections into the same catch. Work that returns undefined, as
 * with an absent optional neighbour, counts as done.
 */
export async function attempt(
  { logger }: Pick<FollowUpDeps, 'logger'>,
  what: string,
  work: () => unknown,
): Promise<void> {
  try {
    await work();
  } catch (error) {
    logger.warn(`[TaskChangeRouter] ${what} failed`, { error: String(error) });
  }
}
