/** Connections as the user sees them. */
import {
  type ConnectionSummary,
  LOG_MARKERS,
  type TrackerSelection,
} from '../../../../shared/types/trackerSync';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { parseSourceSelection } from './baseline';
import { fieldMappingsOf } from './fieldComparison';
import { parseStateMapping } from './stateMapping';
import { type ConnectionRow, effectiveStatusSyncMode, storedSourceScope } from './store';
import { parseLog } from './syncLog';

/**
 * The caller supplies holdReason and isSyncing, which the row is not asked for. They are spread in
 * last. Flags stored as numbers become booleans by comparison with 1, so 0 reads as false.
 */
export function summarize(
  connection: ConnectionRow,
  now: Pick<ConnectionSummary, 'holdReason' | 'isSyncing'>,
): ConnectionSummary {
  const { priority, category } = fieldMappingsOf(connection, null);
  return {
    id: connection.id,
    projectId: connection.project_id,
    provider: connection.provider,
    status: connection.status,
    workspaceId: connection.workspace_id,
    workspaceName: connection.workspace_name,
    actorLabel: connection.actor_label,
    baseUrl: connection.base_url,
    source: sourceOf(connection),
    sourceLabel: readSourceLabel(connection),
    selectionMode: connection.selection_mode,
    selectionJson: connection.selection_json,
    stateMapping: parseStateMapping(connection.state_mapping_json),
    priorityMapping: priority,
    categoryMapping: category,
    statusSyncMode: effectiveStatusSyncMode(connection),
    pullMode: connection.pull_mode,
    pushMode: connection.push_mode,
    contentSyncMode: connection.content_sync_mode,
    archiveSyncMode: connection.archive_sync_mode,
    mirrorSubissues: connection.mirror_subissues === 1,
    conflictMode: connection.conflict_mode,
    pushTarget: connection.push_target === 1,
    lastSyncAt: connection.last_sync_at,
    log: parseLog(connection.last_sync_log_json),
    isKeyRefused: isKeyRefused(connection),
    ...now,
  };
}

/** Such a pause ends with a new key. */
export function isKeyRefused({ status, last_sync_log_json }: ConnectionRow): boolean {
  // Only the newest log entry counts: a paused connection whose refusal is followed by another
  // entry is no longer reported. An empty log gives undefined from at(-1), which matches no
  // marker, so the answer is false.
  return status === 'paused' && parseLog(last_sync_log_json).at(-1)?.marker === LOG_MARKERS.keyRefused;
}

function sourceOf(connection: ConnectionRow): TrackerSelection | null {
  // Without a stored scope the source is not parsed at all, and null goes through to the summary.
  return storedSourceScope(connection) && parseSourceSelection(connection);
}

/** Never fails, and shows an id where there is nothing better. */
export function readSourceLabel({ source_json }: Pick<ConnectionRow, 'source_json'>): string {
  const source = parsedJson(source_json);
  // Anything but an object is swapped for an empty one, since taking fields out of null would
  // throw.
  const { label, narrowId, containerId } = isRecord(source) ? source : {};
  // The order is the preference. An empty label counts as missing: label "" with narrowId "all"
  // and containerId "Ferry" shows "all".
  const filled = [label, narrowId].find((text) => typeof text === 'string' && text !== '');
  if (typeof filled === 'string') return filled;
  return typeof containerId === 'string' ? containerId : '';
}
