/** What a connection and its links remember between two passes. */
import type { SelectionMode, TrackerSelection } from '../../../../shared/types/trackerSync';
import { NARROW_KINDS } from '../../../../shared/types/trackerSync';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import type { IssueContentPatch, TrackerIssue } from './adapterTypes';
import { TrackerSyncConfigError } from './errors';
import { isWriteBackGroup, type WriteBackGroup } from './stateMapping';
import type { ConnectionRow } from './store';

/** Issues up to this much older than the cursor are read again. */
export const OVERLAP_WINDOW_MS = 10 * 60_000;

/** How far a connection has read: everything up to this issue, in the order of `compareCursor`. */
export interface CursorKey {
  /** The tracker's own text. */
  updatedAt: string;
  externalId: string;
}

/** By code units, so that the order is the same in every locale. */
export function compareCursor(one: CursorKey, other: CursorKey): number {
  return (
    instantOf(one.updatedAt) - instantOf(other.updatedAt) ||
    compareTexts(one.updatedAt, other.updatedAt) ||
    compareTexts(one.externalId, other.externalId)
  );
}

/** A time that cannot be read comes before all others. */
function instantOf(time: string): number {
  return Date.parse(time) || 0;
}

function compareTexts(one: string, other: string): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}

export function cursorOf(connection: ConnectionRow): CursorKey | null {
  const { cursor_updated_at, cursor_external_id } = connection;
  return cursor_updated_at ? { updatedAt: cursor_updated_at, externalId: cursor_external_id ?? '' } : null;
}

/** From when on to ask for changes; undefined asks for all issues. */
export function computeSince(connection: Pick<ConnectionRow, 'cursor_updated_at'>): string | undefined {
  const cursor = Date.parse(connection.cursor_updated_at ?? '');
  return Number.isNaN(cursor) ? undefined : new Date(cursor - OVERLAP_WINDOW_MS).toISOString();
}

export function parseSourceSelection(
  connection: Pick<ConnectionRow, 'id' | 'source_json'>,
): TrackerSelection {
  const { id, source_json } = connection;
  if (!source_json) throw new TrackerSyncConfigError(`connection ${id} has no source selected`);
  const source = parsedJson(source_json);
  if (source === undefined)
    throw new TrackerSyncConfigError(`connection ${id} has an unparseable source_json`);
  if (typeof source !== 'object' || source === null)
    throw new TrackerSyncConfigError(`connection ${id} has a malformed source_json`);
  const { containerId, narrowId, narrowKind, pushContainerId } = source as Record<string, unknown>;
  if (typeof containerId !== 'string' || typeof narrowId !== 'string')
    throw new TrackerSyncConfigError(`connection ${id} source_json is missing container/narrow ids`);
  return {
    containerId,
    narrowId,
    narrowKind: NARROW_KINDS.find((kind) => kind === narrowKind) ?? 'all',
    ...(typeof pushContainerId === 'string' && { pushContainerId }),
  };
}

export interface SelectionPayload {
  assigneeIds: string[];
  issueIds: string[];
}

export function parseSelectionPayload(selectionJson: string | null): SelectionPayload {
  const payload = parsedJson(selectionJson);
  const { assigneeIds, issueIds } = isRecord(payload) ? payload : {};
  return { assigneeIds: textsIn(assigneeIds), issueIds: textsIn(issueIds) };
}

function textsIn(value: unknown): string[] {
  return Array.isArray(value) && value.every((entry) => typeof entry === 'string') ? value : [];
}

/** Whether the issue may come in as a new idea. Linked issues are never asked. */
export function passesSelectionFilter(
  connection: { selection_mode: SelectionMode; selection_json: string | null },
  issue: Pick<TrackerIssue, 'externalId' | 'assignee'>,
): boolean {
  if (connection.selection_mode === 'all') return true;
  const { assigneeIds, issueIds } = parseSelectionPayload(connection.selection_json);
  if (connection.selection_mode === 'assignee')
    return issue.assignee !== null && assigneeIds.includes(issue.assignee.id);
  return issueIds.includes(issue.externalId);
}

/** The issue as it was when both sides were last equal. Priority and category are the tracker's own words. */
export interface TrackerBaseline {
  title: string;
  description: string | null;
  stateId: string;
  updatedAt: string;
  /** Absent in links that are older than the field's sync; null says that the issue had none. */
  priority?: string | null;
  category?: string | null;
  /** Absent until the sweep has taken the issue's fingerprint. */
  revision?: string;
}

/**
 * Of an item and an issue that the user has called the same, before any pass has compared them. Whatever either says
 * counts as new, so nothing of it is lost.
 */
export const NEVER_COMPARED: TrackerBaseline = { title: '', description: null, stateId: '', updatedAt: '' };

export function wasCompared({ updatedAt }: TrackerBaseline): boolean {
  return updatedAt !== '';
}

/** What our own writes leave in the same record. */
export interface OutboundStamps {
  /** The group in which the tracker has the issue, as far as we know. */
  lastWrittenGroup?: WriteBackGroup;
  lastWrittenAt?: string;
  /** When we had the issue archived. */
  archivedWrittenAt?: string;
  /** Texts on their way. They may have arrived though nobody has heard the answer. */
  sentContent?: IssueContentPatch;
}

/** While the item is being changed to match: the record as it was, in case that is cut off. */
interface MergeUnderWay {
  applyingOver?: string;
}

/** What to return to after a merge that was cut off, or null when there was none. */
export function interruptedBaseline(baselineJson: string | null): string | null {
  const { applyingOver } = baselineJson?.includes('applyingOver') ? storedObject(baselineJson) : {};
  return typeof applyingOver === 'string' ? applyingOver : null;
}

export function parseBaseline(baselineJson: string | null): TrackerBaseline | null {
  const stored = storedObject(baselineJson);
  const { title, description, stateId, updatedAt, revision } = stored;
  if (typeof title !== 'string' || typeof stateId !== 'string') return null;
  const baseline: TrackerBaseline = {
    title,
    description: textOrNull(description),
    stateId,
    updatedAt: typeof updatedAt === 'string' ? updatedAt : '',
  };
  if ('priority' in stored) baseline.priority = textOrNull(stored.priority);
  if ('category' in stored) baseline.category = textOrNull(stored.category);
  if (typeof revision === 'string') baseline.revision = revision;
  return baseline;
}

export function parseStamps(baselineJson: string | null): OutboundStamps {
  const { lastWrittenGroup, lastWrittenAt, archivedWrittenAt, sentContent } = storedObject(baselineJson);
  return {
    ...(isWriteBackGroup(lastWrittenGroup) && { lastWrittenGroup }),
    ...(typeof lastWrittenAt === 'string' && { lastWrittenAt }),
    ...(typeof archivedWrittenAt === 'string' && { archivedWrittenAt }),
    ...(isRecord(sentContent) && { sentContent }),
  };
}

export function snapshotOf(issue: TrackerIssue): TrackerBaseline {
  const { title, description, stateId, updatedAt, priority, category, revision } = issue;
  return {
    title,
    description,
    stateId,
    updatedAt,
    priority,
    category,
    ...(revision !== undefined && { revision }),
  };
}

/**
 * Lays `changes` over what is stored and keeps everything else, since each side has its own keys in the record. A
 * key that is given as undefined goes.
 */
export function composeBaselineJson(
  existingJson: string | null,
  changes: Partial<TrackerBaseline & OutboundStamps & MergeUnderWay>,
): string {
  return JSON.stringify({ ...storedObject(existingJson), ...changes });
}

/**
 * The changes for a state that the tracker reports. `group` is that state's group, or null. Were it not noted, a later
 * move of ours into the group noted before would pass for written.
 */
export function remoteStateChanges(
  existingJson: string | null,
  stateId: string,
  group: WriteBackGroup | null,
): Partial<TrackerBaseline & OutboundStamps> {
  if (storedObject(existingJson).stateId === stateId) return {};
  return { stateId, lastWrittenGroup: group ?? undefined };
}

function storedObject(json: string | null): Record<string, unknown> {
  const stored = parsedJson(json);
  return isRecord(stored) ? stored : {};
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
