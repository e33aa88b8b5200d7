/** Brings what has changed in the tracker into an item that is linked to it. */
import { TaskChangeError } from '../../../../shared/types/backlog';
import type { EntityContent } from '../../orchestrator/backlog/changes';
import { findEntityById } from '../../orchestrator/backlog/entityTable';
import type { TrackerIssue } from './adapterTypes';
import {
  composeBaselineJson,
  interruptedBaseline,
  parseBaseline,
  parseStamps,
  remoteStateChanges,
  snapshotOf,
} from './baseline';
import { isAboutValueOf, openFieldConflict, recordAutoResolution } from './conflicts';
import { type Merge, mergeIssue, remoteContent } from './issueMerge';
import { groupOfState } from './stateMapping';
import {
  getLinkById,
  hasOpenConflictForLink,
  insertConflict,
  type LinkRow,
  listLinks,
  listOpenConflicts,
  markOrphaned,
  resolveConflict,
  updateBaseline,
} from './store';
import type { LocalEntity, Outcome, SyncContext } from './syncContext';

export async function syncLinkedIssue(
  ctx: SyncContext,
  link: LinkRow,
  issue: TrackerIssue,
): Promise<Outcome> {
  const { db, report } = ctx;
  if (link.orphaned_at !== null) return 'settled';
  const local = findEntityById(db, link.entity_id, link.entity_type)?.row;
  if (!local) {
    report.skipped += 1;
    return 'settled';
  }
  const isParked = hasOpenConflictForLink(db, link.id);
  if (issue.archivedAt !== null && !isParked) return applyRemoteArchive(ctx, issue, link);
  const baseline = parseBaseline(link.baseline_json);
  if (!baseline) {
    report.skipped += 1;
    if (!isParked) updateBaseline(db, link.id, composeBaselineJson(link.baseline_json, snapshotOf(issue)));
    return 'settled';
  }

  const whole = mergeIssue(ctx, local, baseline, parseStamps(link.baseline_json), issue);
  const merge = withinDirections(whole, ctx.directions);
  if (isParked) {
    report.skipped += 1;
    // The sweep meets an archived issue again, once the user has decided.
    return issue.archivedAt === null ? deferWhatNoConflictRecords(ctx, link, issue, merge) : 'settled';
  }
  report.unmappedFieldValues += merge.unmapped;
  if (merge.conflicts.length > 0 && ctx.connection.conflict_mode === 'manual') {
    for (const conflict of merge.conflicts) openFieldConflict(ctx, link, issue, conflict);
    return deferWhatNoConflictRecords(ctx, link, issue, merge);
  }
  return applyMerge(ctx, link, local, issue, merge);
}

interface MergeNow extends Merge {
  /** The stage has to wait for a pass that may change it. */
  isStageHeld: boolean;
}

function withinDirections(merge: Merge, { status }: SyncContext['directions']): MergeNow {
  if (status === 'runs') return { ...merge, isStageHeld: false };
  const conflicts = merge.conflicts.filter(({ field }) => field !== 'stage');
  const hasMoved = merge.stageId !== null || conflicts.length < merge.conflicts.length;
  return { ...merge, stageId: null, conflicts, isStageHeld: status === 'held' && hasMoved };
}

/** A parked item changes only as a whole, so what nobody has been asked about has to be offered again. */
function deferWhatNoConflictRecords(
  ctx: SyncContext,
  link: LinkRow,
  issue: TrackerIssue,
  merge: MergeNow,
): Outcome {
  const { db, connection, report } = ctx;
  const open = listOpenConflicts(db, connection.id).filter(({ link_id }) => link_id === link.id);
  const isRecorded = (field: string) => open.some((conflict) => conflict.field === field);
  const moved = [...Object.keys(merge.taken), ...merge.conflicts.map(({ field }) => field)];
  const isStageLeft = (merge.stageId !== null || merge.isStageHeld) && !isRecorded('stage');
  const isContentLeft = moved.some((field) => field !== 'stage' && !isRecorded(field));
  if (isStageLeft) report.stageDeferred += 1;
  if (isContentLeft) report.contentDeferred += 1;
  // The answer will be about the value in the question, and the tracker has a newer one.
  const isOutdated = open.some((conflict) => !isAboutValueOf(conflict, issue));
  return isStageLeft || isContentLeft || isOutdated ? 'held' : 'settled';
}

async function applyMerge(
  ctx: SyncContext,
  link: LinkRow,
  local: LocalEntity,
  issue: TrackerIssue,
  merge: MergeNow,
): Promise<Outcome> {
  const { db, report } = ctx;
  const { stageId, isStageHeld } = merge;
  const fields: EntityContent = Object.assign({}, ...Object.values(merge.taken));
  for (const conflict of merge.conflicts) {
    if (conflict.field !== 'stage') Object.assign(fields, remoteContent(ctx, conflict.field, local, issue));
  }
  if (isStageHeld) report.stageDeferred += 1;

  // First the note, then the change: the change is announced at once, and must not pass for one of ours.
  const before = link.baseline_json;
  const after = baselineAfter(ctx, before, issue, merge.isEcho, isStageHeld);
  const hasFields = Object.keys(fields).length > 0;
  const isChanging = hasFields || stageId !== null;
  if (isChanging) updateBaseline(db, link.id, composeBaselineJson(after, { applyingOver: before ?? '' }));
  else if (after !== before) updateBaseline(db, link.id, after);

  // What somebody has changed here since the merge was decided is judged by the next pass.
  let expectedVersion = local.version;
  if (hasFields) {
    if (!(await isAllowed(() => change(ctx, link, { fields, expectedVersion })))) {
      updateBaseline(db, link.id, before ?? '{}');
      report.entityLocked += 1;
      return 'held';
    }
    expectedVersion += 1;
  }
  const isStageApplied =
    stageId !== null && (await isAllowed(() => change(ctx, link, { stageId, expectedVersion })));
  const isLocked = stageId !== null && !isStageApplied;
  if (isLocked) report.entityLocked += 1;
  if (isChanging) {
    const now = getLinkById(db, link.id)?.baseline_json ?? after;
    const stateBefore = isLocked ? stateKeysOf(before) : {};
    updateBaseline(db, link.id, composeBaselineJson(now, { ...stateBefore, applyingOver: undefined }));
  }
  for (const conflict of merge.conflicts) await recordAutoResolution(ctx, link, local, issue, conflict);
  if (hasFields || isStageApplied) report.updated += 1;
  return isStageHeld || isLocked ? 'held' : 'settled';
}

function baselineAfter(
  { states }: SyncContext,
  before: string | null,
  issue: TrackerIssue,
  isEcho: boolean,
  isStageHeld: boolean,
): string {
  const snapshot = snapshotOf(issue);
  // What is held has to look new on the next pass as well.
  if (isStageHeld) return composeBaselineJson(before, { ...snapshot, ...stateKeysOf(before) });
  const group = groupOfState(states, issue.stateId);
  const moved = isEcho ? {} : remoteStateChanges(before, issue.stateId, group);
  return composeBaselineJson(before, { ...snapshot, ...moved });
}

function stateKeysOf(baselineJson: string | null) {
  const { stateId, revision } = parseBaseline(baselineJson) ?? {};
  return { stateId, revision, lastWrittenGroup: parseStamps(baselineJson).lastWrittenGroup };
}

/** For links whose merge was cut off between its note and its change. Comes before anything of theirs is sent. */
export function undoInterruptedMerges({ db }: Pick<SyncContext, 'db'>, connectionId: string): void {
  for (const link of listLinks(db, connectionId, { activeOnly: true })) {
    const before = interruptedBaseline(link.baseline_json);
    if (before !== null) updateBaseline(db, link.id, before);
  }
}

/** Of an issue that the tracker has put away. Nothing is ever deleted here. */
export async function applyRemoteArchive(
  ctx: SyncContext,
  issue: TrackerIssue,
  link: LinkRow,
): Promise<'settled' | 'held'> {
  const { externalId, identifier, archivedAt } = issue;
  const retired = { externalId, identifier, reason: 'archived', archivedAt, detectedAt: ctx.nowIso() };
  const outcome = await retireLink(ctx, link, retired);
  if (outcome === 'archived') ctx.report.archivedRemotely += 1;
  if (outcome === 'asked') ctx.report.conflictsOpened += 1;
  if (outcome === 'locked') ctx.report.entityLocked += 1;
  return outcome === 'locked' ? 'held' : 'settled';
}

/**
 * Ends a link whose issue is gone: "archived" along with its item, "asked" the user, "locked" by a run of the item.
 * "quiet" when nobody is surprised, because we have put the issue away ourselves or the item is gone as well.
 */
export async function retireLink(
  ctx: SyncContext,
  link: LinkRow,
  payload: { externalId: string; identifier: string; reason: string; detectedAt: string },
): Promise<'archived' | 'asked' | 'locked' | 'quiet'> {
  const { db, connection } = ctx;
  const local = findEntityById(db, link.entity_id, link.entity_type)?.row;
  if (!local || local.archived_at !== null || parseStamps(link.baseline_json).archivedWrittenAt) {
    markOrphaned(db, link.id);
    return 'quiet';
  }
  const conflict = {
    connection_id: connection.id,
    link_id: link.id,
    kind: 'remote_deleted' as const,
    payload_json: JSON.stringify(payload),
  };
  if (connection.conflict_mode === 'manual') {
    insertConflict(db, conflict);
    return 'asked';
  }
  if (!(await isAllowed(() => change(ctx, link, { archived: true })))) return 'locked';
  markOrphaned(db, link.id);
  resolveConflict(db, insertConflict(db, conflict).id, 'auto-archived');
  return 'archived';
}

export function change(
  { connection, router }: Pick<SyncContext, 'connection' | 'router'>,
  { entity_type, entity_id }: Pick<LinkRow, 'entity_type' | 'entity_id'>,
  wanted: { fields?: EntityContent; stageId?: string; archived?: boolean; expectedVersion?: number },
): Promise<unknown> {
  const { project_id, provider } = connection;
  return router.applyChange(project_id, {
    actor: provider,
    entityType: entity_type,
    taskId: entity_id,
    ...wanted,
  });
}

/** False while a run or a question holds the item, and when somebody else was faster. */
export async function isAllowed(work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    if (
      error instanceof TaskChangeError &&
      ['active_runs', 'idea_needs_epic', 'concurrency'].includes(error.code)
    )
      return false;
    throw error;
  }
}
