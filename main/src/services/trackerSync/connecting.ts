/** How a connection comes to be, changes and ends. What the tracker has to confirm comes before anything is written. */
import { randomUUID } from 'node:crypto';
import type { DatabaseLike } from '../../../../shared/types/seams';
import {
  type ConnectionSettingsPatch,
  type ConnectPayload,
  providerNeedsSecret,
  type ReconcilePair,
  type TrackerCredentials,
  type TrackerSelection,
  type TrackerWorkspaceIdentity,
} from '../../../../shared/types/trackerSync';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import type { TrackerAdapter, TrackerIssue } from './adapterTypes';
import { composeBaselineJson, NEVER_COMPARED } from './baseline';
import { settleUndrainable } from './connectionPass';
import { isKeyRefused } from './connectionSummaries';
import {
  TrackerConnectionNotFoundError,
  TrackerCredentialsError,
  TrackerIdentityMismatchError,
  TrackerSameIssueError,
} from './errors';
import { fieldMappingsOf } from './fieldComparison';
import { localPriorityForToken } from './priorityMapping';
import { followRenamedIssues } from './renamedIssues';
import {
  type ConnectionPatch,
  type ConnectionRow,
  cancelWaitingWrites,
  claimPushTarget,
  effectiveStatusSyncMode,
  findDisconnectedConnection,
  getConnection,
  insertConnection,
  listConnectionsByIdentity,
  type NewConnection,
  updateConnectionSettings,
  upsertLink,
} from './store';
import type { TrackerAccess } from './trackerAccess';
import { backfillContentWrites, queueMissedWrites, type WriteBackDeps } from './writeBack';

/**
 * Connecting, changing settings, rotating a key and disconnecting share one pattern: `access`
 * turns credentials into adapters and stored keys, the tracker is asked where needed, and then the
 * database is written in one transaction. `writeBack` queues what the tracker missed while a
 * connection was retired or a direction was off.
 */
export interface ConnectingDeps {
  db: DatabaseLike;
  access: TrackerAccess;
  writeBack: WriteBackDeps;
}

/**
 * All that has to be awaited is done before the transaction, whose callback runs without waiting.
 * A refused key or a failed read therefore leaves the database as it was. Inside, the row comes
 * first, then the links, then the writes that depend on both.
 */
export async function connect(deps: ConnectingDeps, payload: ConnectPayload): Promise<ConnectionRow> {
  const { db, access, writeBack } = deps;
  // Needs no tracker, so it is checked before the first request.
  refuseSharedIssues(payload.reconcile);
  const credentials = await access.credentialsFromSource(payload);
  const secret_ciphertext = await access.encryptedKey(credentials);
  const adapter = access.adapterForCredentials(credentials);
  const identity = await adapter.validateCredentials();
  const confirmed = await readIssues(adapter, payload.reconcile);
  // Only needed when a retired connection is taken up again, which is known only inside the
  // transaction. Nothing can be awaited there, so the list is read ahead. With a key it is null,
  // and the step for renamed issues is skipped.
  const issueIds = isKeyed(credentials) ? null : new Set(await adapter.listIssueIds(payload.source));

  const baseUrl = isKeyed(credentials) ? (credentials.baseUrl ?? null) : null;
  const about = { provider: credentials.provider, workspaceId: identity.workspaceId, baseUrl };
  // Later entries win. The empty mappings make a payload that leaves them out reset those columns;
  // otherwise a connection taken up again would keep its old ones.
  const settings = {
    ...columnsOf({ priorityMapping: {}, categoryMapping: {}, ...payload }),
    ...identityColumns(identity),
    ...{ base_url: baseUrl, secret_ciphertext, status: 'active' as const },
    source_json: sourceJson(deps, payload, credentials),
  };
  return db.transaction(() => {
    // A retired connection to the same workspace and source is continued under its old id, because
    // its links hang on that id.
    const retired = findDisconnectedConnection(db, payload.projectId, about, payload.source);
    const id = retired?.id ?? randomUUID();
    if (retired && issueIds) followRenamedIssues(db, retired, identity.workspaceName, issueIds);
    // The settings carry the status 'active', which brings the row back. The cursor is cleared
    // only if a column that judges issues differs.
    if (retired) updateConnectionSettings(db, id, { ...settings, ...judgedAnew(retired, settings) });
    else
      insertConnection(db, {
        ...NEW,
        ...settings,
        id,
        project_id: payload.projectId,
        provider: about.provider,
      });
    // The row must exist by now, whether it was inserted or updated.
    claimPushTarget(db, payload.projectId, about.provider, id);
    // The connection is read from the database because linking needs its stored priority mapping,
    // not the one from before this call.
    for (const { pair, issue } of confirmed) linkUncompared(db, getConnection(db, id)!, pair, issue);
    const connection = getConnection(db, id)!;
    // Comes after the linking and only for a connection taken up again; a new one has no time away
    // to make up for.
    if (retired) queueMissedWrites(writeBack, connection);
    return connection;
  })();
}

/** Of a connection that nobody has had before. The settings overwrite most of it. */
const NEW: Omit<NewConnection, 'id' | 'project_id' | 'provider'> = {
  ...{ status: 'active', workspace_id: null, workspace_name: null, actor_label: null, base_url: null },
  ...{ source_json: null, selection_mode: 'all', selection_json: null, secret_ciphertext: null },
  ...{ state_mapping_json: '{}', priority_mapping_json: '{}', category_mapping_json: '{}' },
  ...{ cursor_updated_at: null, cursor_external_id: null, last_sync_at: null, last_sync_log_json: null },
  ...{ status_sync_mode: 'auto', status_sync_enabled: 1, pull_mode: 'auto', push_mode: 'auto' },
  ...{ content_sync_mode: 'off', archive_sync_mode: 'off', conflict_mode: 'auto' },
  ...{ mirror_subissues: 0, push_target: 0 },
};

export function identityColumns({ workspaceId, workspaceName, actorLabel }: TrackerWorkspaceIdentity) {
  return { workspace_id: workspaceId, workspace_name: workspaceName, actor_label: actorLabel };
}

/**
 * The label and the path are part of the stored text, which is one of the columns that judge
 * issues. Connecting again with another label is therefore enough to have all issues read anew.
 */
function sourceJson(
  { access }: ConnectingDeps,
  { source, sourceLabel }: { source: TrackerSelection; sourceLabel: string },
  credentials: TrackerCredentials,
): string {
  const label = { ...source, label: sourceLabel };
  if (isKeyed(credentials)) return JSON.stringify(label);
  return JSON.stringify({ ...label, workspacePath: access.workspacePathForCredentials(credentials) });
}

/**
 * Lets the provider's rule stand for the shape of the credentials: past this check, `apiKey` and
 * `baseUrl` can be read.
 */
function isKeyed(
  credentials: TrackerCredentials,
): credentials is Extract<TrackerCredentials, { apiKey: string }> {
  return providerNeedsSecret(credentials.provider);
}

/**
 * A set drops repeats, so three pairs with the issues A, B and A give a size of 2, which is below
 * 3, and are refused.
 */
function refuseSharedIssues(pairs: readonly ReconcilePair[]): void {
  const issues = new Set(pairs.map(({ externalId }) => externalId));
  if (issues.size < pairs.length) throw new TrackerSameIssueError('Two items were given the same issue.');
}

/**
 * Reads one issue at a time in the order of the pairs. An issue that is gone drops only its own
 * pair, while a failed request rejects the whole connect.
 */
async function readIssues(adapter: TrackerAdapter, pairs: readonly ReconcilePair[]) {
  const confirmed: { pair: ReconcilePair; issue: TrackerIssue }[] = [];
  for (const pair of pairs) {
    const issue = await adapter.getIssue(pair.externalId);
    if (issue) confirmed.push({ pair, issue }); // it may have been deleted since the list was read
  }
  return confirmed;
}

/** The first pass takes what only one of them has, and treats the rest as a conflict. */
function linkUncompared(
  db: DatabaseLike,
  connection: ConnectionRow,
  { entityType, entityId }: ReconcilePair,
  { externalId, identifier, url, parentExternalId, priority }: TrackerIssue,
): void {
  const { id: connection_id, provider } = connection;
  // Every item has a priority, though nobody may have chosen it. So the issue's counts, if it has one.
  const local = localPriorityForToken(fieldMappingsOf(connection, null).priority, priority);
  // A priority of P6 counts as none chosen. An issue that maps to P1 gets null in the baseline, so
  // its priority looks new there and reaches the item. One that maps to P6 gets its own value, so
  // it looks unchanged and the item's priority stands.
  const isPrioritized = local !== null && local !== 'P6';
  const baseline = { ...NEVER_COMPARED, priority: isPrioritized ? null : priority, category: null };
  upsertLink(db, {
    ...{ connection_id, provider, entity_type: entityType, entity_id: entityId },
    external_id: externalId,
    external_identifier: identifier,
    external_url: url || null,
    external_parent_id: parentExternalId,
    baseline_json: composeBaselineJson(null, baseline),
  });
}

/** Answers whether the issues have to be read again. */
export function updateSettings(
  { db, writeBack }: ConnectingDeps,
  connectionId: string,
  patch: ConnectionSettingsPatch,
): boolean {
  // Taken before the update, because the steps below compare the old modes with the new ones.
  const before = requireConnection(db, connectionId);
  const columns = columnsOf(patch);
  const anew = judgedAnew(before, columns);
  // The callback's early return leaves only the transaction; the answer about reading again is
  // still given.
  db.transaction(() => {
    updateConnectionSettings(db, connectionId, { ...columns, ...anew });
    // Only true claims the role. False reaches the row as a 0 from `columnsOf`.
    if (patch.pushTarget) claimPushTarget(db, before.project_id, before.provider, connectionId);
    const after = requireConnection(db, connectionId);
    // Runs before the queueing below, so that writes ruled out by the new settings are cancelled
    // first and those queued afterwards are not touched.
    settleUndrainable(db, after);
    if (after.status === 'disconnected') return;
    // Only the step from off to on queues what was missed. A change between two modes that are
    // both on has missed nothing.
    const wasOff = effectiveStatusSyncMode(before) === 'off';
    if (wasOff && effectiveStatusSyncMode(after) !== 'off') queueMissedWrites(writeBack, after);
    if (before.content_sync_mode === 'off' && after.content_sync_mode !== 'off')
      backfillContentWrites(writeBack, after);
  })();
  return anew !== null;
}

/**
 * A setting that the patch lacks becomes undefined and is taken out at the end, so its column
 * keeps its value. A mapping is stored as JSON text.
 */
function columnsOf(patch: ConnectionSettingsPatch): ConnectionPatch {
  const { statusSyncMode, mirrorSubissues, pushTarget } = patch;
  const json = (value: object | undefined) => value && JSON.stringify(value);
  // Status sync is kept in two columns. 'off' sets only `status_sync_enabled` to 0 and leaves the
  // mode as it was; 'auto' writes the mode and sets the flag to 1.
  const columns: ConnectionPatch = {
    selection_mode: patch.selectionMode,
    selection_json: patch.selectionJson,
    state_mapping_json: json(patch.stateMapping),
    status_sync_mode: statusSyncMode === 'off' ? undefined : statusSyncMode,
    status_sync_enabled: statusSyncMode && (statusSyncMode === 'off' ? 0 : 1),
    pull_mode: patch.pullMode,
    push_mode: patch.pushMode,
    mirror_subissues: mirrorSubissues === undefined ? undefined : mirrorSubissues ? 1 : 0,
    conflict_mode: patch.conflictMode,
    content_sync_mode: patch.contentSyncMode,
    archive_sync_mode: patch.archiveSyncMode,
    priority_mapping_json: json(patch.priorityMapping),
    category_mapping_json: json(patch.categoryMapping),
    push_target: pushTarget === false ? 0 : undefined,
  };
  return withoutAbsent(columns);
}

/**
 * A setting that changes which issues belong in, or how their state is read, has to be listed
 * here; otherwise issues behind the cursor are not judged again.
 */
const JUDGING_COLUMNS = ['selection_mode', 'selection_json', 'state_mapping_json', 'source_json'] as const;

/** Issues that were left out so far may belong in now, and their last change can lie far back. */
function judgedAnew(before: ConnectionRow, patch: ConnectionPatch): ConnectionPatch | null {
  // Compared as text, so the same mapping with its keys in another order counts as a change. That
  // costs one full read and loses nothing.
  const isSame = JUDGING_COLUMNS.every(
    (column) => patch[column] === undefined || patch[column] === before[column],
  );
  if (isSame) return null;
  // Clearing the cursor is not enough while a pass is reading, since that pass may move it again
  // afterwards. The higher generation lets the pass notice and clear it once more.
  return {
    ...{ cursor_updated_at: null, cursor_external_id: null },
    config_generation: before.config_generation + 1,
  };
}

/** Answers the connections that waited for such a key. */
export async function rotateCredentials(
  { db, access }: ConnectingDeps,
  connectionId: string,
  credentials: TrackerCredentials,
): Promise<ConnectionRow[]> {
  // Tries the new key on the tracker before it replaces the old one. A key that fails, or that
  // opens another workspace, leaves the stored one in place.
  const connection = requireConnection(db, connectionId);
  const { provider, base_url, workspace_id } = connection;
  if (credentials.provider !== provider || !isKeyed(credentials))
    throw new TrackerCredentialsError(`A ${provider} connection takes a key of ${provider}.`);
  const secret_ciphertext = await access.encryptedKey(credentials);
  // Only the key is taken from the input. Address and workspace are those of the connection, so
  // the key is tried where it will be used.
  const { workspaceId } = await access
    .adapterForCredentials({
      ...{ provider: credentials.provider, apiKey: credentials.apiKey },
      ...(base_url !== null && { baseUrl: base_url }),
      ...(workspace_id !== null && { workspaceSlug: workspace_id }),
    })
    .validateCredentials();
  // A connection that does not know its workspace is refused as well, because nothing could show
  // that the key belongs to it.
  if (workspace_id === null || workspaceId !== workspace_id)
    throw new TrackerIdentityMismatchError(workspace_id, workspaceId);
  const identity = { provider, workspaceId, baseUrl: base_url };
  return db.transaction(() => {
    const siblings = listConnectionsByIdentity(db, identity);
    // Connections to the same workspace share one key, so all of them get it. `siblings` was read
    // before the update, and the filter below judges the rows as they were then.
    for (const { id } of siblings) updateConnectionSettings(db, id, { secret_ciphertext });
    return siblings.filter(isKeyRefused);
  })();
}

/** Keeps the links: a later connection to the same source goes on with them. */
export function disconnect({ db }: ConnectingDeps, connectionId: string): ConnectionRow {
  // The row is returned as it was before it was retired, so its status there is still the earlier
  // one.
  const connection = requireConnection(db, connectionId);
  db.transaction(() => {
    // The stored key goes with the status, so the connection cannot resume until `connect` writes
    // a new row state.
    updateConnectionSettings(db, connectionId, { status: 'disconnected', secret_ciphertext: null });
    const reason = 'cancelled — the connection was retired';
    // Only these kinds are cancelled; a waiting write of another kind stays in the outbox.
    const kinds = ['update_state', 'close_parent', 'update_content', 'archive_issue'] as const;
    cancelWaitingWrites(db, connectionId, kinds, reason);
  })();
  return connection;
}

export function requireConnection(db: DatabaseLike, connectionId: string): ConnectionRow {
  const connection = getConnection(db, connectionId);
  if (!connection) throw new TrackerConnectionNotFoundError(connectionId);
  return connection;
}
