/** Differences between both sides: how they are kept for the user, and what is told of those that a rule has settled. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { TRACKER_NAMES, type TrackerProvider } from '../../../../shared/types/trackerSync';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { findStage } from '../../orchestrator/backlog/stages';
import type { TrackerIssue } from './adapterTypes';
import type { FieldConflict } from './issueMerge';
import { groupOfState, isWriteBackGroup, type WriteBackGroup } from './stateMapping';
import { type ConflictRow, insertConflict, type LinkRow, resolveConflict } from './store';
import type { LocalEntity, SyncContext } from './syncContext';

/**
 * Conflicts become rows here: a manual one stays open for the user, an automatic one is closed at
 * once and told in a finding. The payload written on detection is what later reads of a stage
 * conflict rely on. Building it takes only the states and the clock, so a caller needs no whole
 * sync context.
 */
type ConflictContext = Pick<SyncContext, 'states' | 'nowIso'>;

/** Holds what a later decision needs and the tracker may no longer say then. */
export function conflictPayloadJson(
  { states, nowIso }: ConflictContext,
  issue: Pick<TrackerIssue, 'externalId' | 'stateId'>,
  { field, remoteLocalValue }: FieldConflict,
  mode: 'manual' | 'auto',
): string {
  // A stage conflict adds the state's id and its group, other fields add neither. `remoteLocal` is
  // left out only when undefined, so a null is kept and can be told from a missing value.
  return JSON.stringify({
    externalId: issue.externalId,
    mode,
    detectedAt: nowIso(),
    ...(field === 'stage' && {
      remoteStateId: issue.stateId,
      remoteGroup: groupOfState(states, issue.stateId),
    }),
    ...(remoteLocalValue !== undefined && { remoteLocal: remoteLocalValue }),
  });
}

/** The tracker's state behind a conflict about the stage. */
export function readConflictRemoteState(
  payloadJson: string | null,
): { stateId: string; group: WriteBackGroup | null } | null {
  // Text that holds no object, or no state id, gives null. An unknown group costs only the group:
  // the state id is still returned.
  const payload = parsedJson(payloadJson);
  const { remoteStateId, remoteGroup } = isRecord(payload) ? payload : {};
  if (typeof remoteStateId !== 'string' || remoteStateId === '') return null;
  return { stateId: remoteStateId, group: isWriteBackGroup(remoteGroup) ? remoteGroup : null };
}

/** Whether the tracker still says what the user is asked about. */
export function isAboutValueOf(
  { field, remote_value, payload_json }: ConflictRow,
  issue: TrackerIssue,
): boolean {
  // Without a field there is no value to compare, so the question stands.
  if (field === null) return true;
  // Compared by the tracker's state, not by the stage it stands for. Two states that map to the
  // same stage therefore count as different.
  if (field === 'stage') return readConflictRemoteState(payload_json)?.stateId === issue.stateId;
  return remote_value === issue[field];
}

/**
 * The row stays open until somebody decides it. Neither the item nor the baseline is touched here.
 */
export function openFieldConflict(
  ctx: SyncContext,
  link: LinkRow,
  issue: TrackerIssue,
  conflict: FieldConflict,
): void {
  insertFieldConflict(ctx, link, issue, conflict, 'manual');
  ctx.report.conflictsOpened += 1;
}

/** Keeps both values, because one of them is gone from then on. */
export async function recordAutoResolution(
  ctx: SyncContext,
  link: LinkRow,
  local: LocalEntity,
  issue: TrackerIssue,
  conflict: FieldConflict,
): Promise<void> {
  // The rule is fixed by field: our stage wins, and for all else the tracker's value does.
  const resolution = conflict.field === 'stage' ? 'auto-local' : 'auto-remote';
  const { id } = insertFieldConflict(ctx, link, issue, conflict, 'auto');
  // Inserted and closed in direct succession, so it is kept as a record and does not wait for an
  // answer.
  resolveConflict(ctx.db, id, resolution);
  ctx.report.autoResolved += 1;
  const { provider, project_id } = ctx.connection;
  try {
    // The row and the count already stand, so a finding that cannot be filed is only logged and
    // the sync goes on. Without a review router there is just the row.
    await ctx.reviewRouter?.applyReviewItem(project_id, {
      op: 'create',
      kind: 'finding',
      severity: 'info',
      blocking: false,
      actor: provider,
      source: `tracker:${provider}`,
      entityType: link.entity_type,
      entityId: link.entity_id,
      title: `${local.ref}: the ${conflict.field} was changed here and in ${TRACKER_NAMES[provider]}`,
      body: autoResolutionBody(ctx.db, provider, local, issue, conflict, resolution),
    });
  } catch (error) {
    ctx.logger?.warn('[trackerSync] an audit finding could not be filed', { error: String(error) });
  }
}

/**
 * Shared by both modes. The mode goes into the payload only, so the automatic path has to close
 * the row itself, by the id that this returns.
 */
function insertFieldConflict(
  ctx: SyncContext,
  link: LinkRow,
  issue: TrackerIssue,
  conflict: FieldConflict,
  mode: 'manual' | 'auto',
) {
  return insertConflict(ctx.db, {
    connection_id: ctx.connection.id,
    link_id: link.id,
    kind: 'field_conflict',
    field: conflict.field,
    local_value: conflict.localValue,
    remote_value: conflict.remoteValue,
    payload_json: conflictPayloadJson(ctx, issue, conflict, mode),
  });
}

/**
 * Builds Markdown that names the winner and shows both values, the lost one included, so that it
 * can be restored by hand. One flag picks all the wording, which keeps the sentence and the two
 * value lines in agreement.
 */
export function autoResolutionBody(
  db: DatabaseLike,
  provider: TrackerProvider,
  local: Pick<LocalEntity, 'ref' | 'title'>,
  issue: Pick<TrackerIssue, 'identifier' | 'url' | 'externalId'>,
  { field, localValue, remoteValue }: FieldConflict,
  resolution: 'auto-remote' | 'auto-local',
): string {
  const hasRemoteWon = resolution === 'auto-remote';
  const label = TRACKER_NAMES[provider];
  // Both values of a stage conflict are stage ids of ours and are shown by label. An id that no
  // stage has any more is shown as it is.
  const render = (value: string | null) =>
    renderConflictValue(field === 'stage' && value ? (findStage(db, value)?.label ?? value) : value);
  return [
    `**${local.ref} — ${local.title}**`,
    '',
    `Both sides changed \`${field}\` since the last sync, and Auto mode resolved it:`,
    hasRemoteWon
      ? 'the **tracker** value won (Auto mode gives content fields to the tracker).'
      : 'the **halvoran** value won (Auto mode gives stage/status to halvoran).',
    '',
    `- halvoran — ${hasRemoteWon ? 'OVERWRITTEN' : 'kept'}: ${render(localValue)}`,
    `- ${label} — ${hasRemoteWon ? 'applied' : 'NOT applied'}: ${render(remoteValue)}`,
    '',
    `Issue: [${issue.identifier}](${issue.url}) · ${label} \`${issue.externalId}\``,
  ].join('\n');
}

/**
 * Null and the empty string both read as none. A text of several lines becomes an indented quote,
 * so that it stays inside its list item: 'a', newline, 'b' turns into '  > a' and '  > b' below a
 * blank line.
 */
function renderConflictValue(value: string | null): string {
  if (!value) return '_none_';
  return value.includes('\n') ? `\n\n${value.replace(/^/gm, '  > ')}\n` : value;
}
