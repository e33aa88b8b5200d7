import type { DatabaseLike } from '../../../../../shared/types/seams';
import type {
  ConnectionStatus,
  DirectionMode,
  GatedMode,
  SelectionMode,
  TrackerProvider,
  TrackerSelection,
} from '../../../../../shared/types/trackerSync';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { givenColumns } from '../../../database/givenColumns';
import { statement } from '../../../database/statement';

/** Without the stored key, which only `readSecret` hands out. */
export interface ConnectionRow {
  id: string;
  project_id: number;
  provider: TrackerProvider;
  status: ConnectionStatus;
  workspace_id: string | null;
  workspace_name: string | null;
  actor_label: string | null;
  /** Null for a tracker's public service. */
  base_url: string | null;
  /** A `TrackerSelection` with `label` and, for beads, `workspacePath`. */
  source_json: string | null;
  selection_mode: SelectionMode;
  selection_json: string | null;
  state_mapping_json: string;
  mirror_subissues: 0 | 1;
  conflict_mode: DirectionMode;
  /** The tracker's own text. */
  cursor_updated_at: string | null;
  cursor_external_id: string | null;
  last_sync_at: string | null;
  last_sync_log_json: string | null;
  created_at: string;
  updated_at: string;
  /** Read it through `effectiveStatusSyncMode`. */
  status_sync_mode: DirectionMode;
  status_sync_enabled: 0 | 1;
  pull_mode: DirectionMode;
  push_mode: DirectionMode;
  push_target: 0 | 1;
  content_sync_mode: GatedMode;
  archive_sync_mode: GatedMode;
  priority_mapping_json: string;
  category_mapping_json: string;
  /** Raised whenever the settings would judge issues differently that were left out before. */
  config_generation: number;
}

export type NewConnection = Omit<ConnectionRow, 'created_at' | 'updated_at' | 'config_generation'> & {
  /** What the keychain made of the key. */
  secret_ciphertext: Buffer | null;
};

const PATCHABLE_COLUMNS = [
  'status',
  'workspace_id',
  'workspace_name',
  'actor_label',
  'base_url',
  'secret_ciphertext',
  'source_json',
  'selection_mode',
  'selection_json',
  'state_mapping_json',
  'mirror_subissues',
  'conflict_mode',
  'cursor_updated_at',
  'cursor_external_id',
  'last_sync_at',
  'last_sync_log_json',
  'status_sync_mode',
  'status_sync_enabled',
  'pull_mode',
  'push_mode',
  'push_target',
  'content_sync_mode',
  'archive_sync_mode',
  'priority_mapping_json',
  'category_mapping_json',
  'config_generation',
] as const satisfies (keyof ConnectionRow | keyof NewConnection)[];

export type ConnectionPatch = Partial<
  Pick<ConnectionRow & NewConnection, (typeof PATCHABLE_COLUMNS)[number]>
>;

const INSERTED_COLUMNS = [
  'id',
  'project_id',
  'provider',
  ...PATCHABLE_COLUMNS.filter((column) => column !== 'config_generation'),
];

const READ_COLUMNS = [
  'id',
  'project_id',
  'provider',
  ...PATCHABLE_COLUMNS.filter((column) => column !== 'secret_ciphertext'),
  'created_at',
  'updated_at',
].join(', ');

const insert = statement<[Record<string, unknown>]>(`
  INSERT INTO tracker_connections (${INSERTED_COLUMNS.join(', ')})
  VALUES (${INSERTED_COLUMNS.map((column) => `@${column}`).join(', ')})`);

export function insertConnection(db: DatabaseLike, connection: NewConnection): ConnectionRow {
  insert(db).run({ ...connection });
  return getConnection(db, connection.id)!;
}

const byId = statement<[id: string], ConnectionRow>(
  `SELECT ${READ_COLUMNS} FROM tracker_connections WHERE id = ?`,
);

export function getConnection(db: DatabaseLike, id: string): ConnectionRow | null {
  return byId(db).get(id) ?? null;
}

const listed = statement<[{ projectId: number | null; withRetired: number }], ConnectionRow>(`
  SELECT ${READ_COLUMNS} FROM tracker_connections
  WHERE (@projectId IS NULL OR project_id = @projectId) AND (@withRetired OR status <> 'disconnected')
  ORDER BY created_at, id`);

/** Oldest first, of all projects when none is given. */
export function listConnections(
  db: DatabaseLike,
  projectId?: number,
  { includeDisconnected = false } = {},
): ConnectionRow[] {
  return listed(db).all({ projectId: projectId ?? null, withRetired: Number(includeDisconnected) });
}

/** The live ones, oldest first. */
export function listConnectionsForProviderProject(
  db: DatabaseLike,
  projectId: number,
  provider: TrackerProvider,
): ConnectionRow[] {
  return listConnections(db, projectId).filter((connection) => connection.provider === provider);
}

/** A tracker's workspace on one server. */
export interface TrackerIdentity {
  provider: TrackerProvider;
  workspaceId: string;
  baseUrl: string | null;
}

/** The live connections to this workspace, in any project, oldest first. */
export function listConnectionsByIdentity(db: DatabaseLike, identity: TrackerIdentity): ConnectionRow[] {
  return listConnections(db).filter((connection) => hasIdentity(connection, identity));
}

export function hasIdentity(
  connection: Pick<ConnectionRow, 'provider' | 'workspace_id' | 'base_url'>,
  { provider, workspaceId, baseUrl }: TrackerIdentity,
): boolean {
  return (
    connection.provider === provider &&
    connection.workspace_id === workspaceId &&
    canonicalizeUrl(connection.base_url) === canonicalizeUrl(baseUrl)
  );
}

/**
 * The retired connection that a new one continues, with its links, so that no issue comes in a second time. The
 * latest one when several fit.
 */
export function findDisconnectedConnection(
  db: DatabaseLike,
  projectId: number,
  identity: TrackerIdentity,
  scope: TrackerSelection,
): ConnectionRow | null {
  const retired = listConnections(db, projectId, { includeDisconnected: true }).filter((connection) => {
    const stored = storedSourceScope(connection);
    return (
      connection.status === 'disconnected' &&
      hasIdentity(connection, identity) &&
      stored !== null &&
      covers(scope, stored)
    );
  });
  return retired.sort((one, other) => (one.updated_at < other.updated_at ? 1 : -1))[0] ?? null;
}

/** Every issue of a covered scope is listed by the covering one too. */
function covers(wide: TrackerSelection, narrow: SourceScope): boolean {
  if (wide.narrowKind === 'space') {
    const isBoardOfSpace = narrow.containerId.startsWith(`${wide.containerId}/`);
    return narrow.containerId === wide.containerId || isBoardOfSpace;
  }
  if (wide.containerId !== narrow.containerId) return false;
  return wide.narrowId === 'all' || wide.narrowId === narrow.narrowId;
}

/** Writes what `patch` holds; null clears a column. */
export function updateConnectionSettings(db: DatabaseLike, id: string, patch: ConnectionPatch): void {
  const { assignments, values } = givenColumns(PATCHABLE_COLUMNS, patch);
  if (assignments.length === 0) return;
  db.prepare(
    `UPDATE tracker_connections SET ${assignments.join(', ')}, updated_at = datetime('now') WHERE id = ?`,
  ).run(...values, id);
}

const secretOf = statement<[id: string], { secret_ciphertext: Buffer | null }>(
  'SELECT secret_ciphertext FROM tracker_connections WHERE id = ?',
);

/** As the keychain encrypted it. */
export function readSecret(db: DatabaseLike, connectionId: string): Buffer | null {
  return secretOf(db).get(connectionId)?.secret_ciphertext ?? null;
}

export function effectiveStatusSyncMode(
  connection: Pick<ConnectionRow, 'status_sync_mode' | 'status_sync_enabled'>,
): GatedMode {
  return connection.status_sync_enabled === 0 ? 'off' : connection.status_sync_mode;
}

export interface PushTargetPair {
  project_id: number;
  provider: TrackerProvider;
}

const duplicateTargets = statement<[], PushTargetPair>(`
  SELECT project_id, provider FROM tracker_connections
  WHERE push_target = 1 AND status <> 'disconnected'
  GROUP BY project_id, provider HAVING COUNT(*) > 1
  ORDER BY project_id, provider`);

/** Where two connections would file each new idea, which no connect leaves behind but an old copy of the data may. */
export function listDuplicatePushTargets(db: DatabaseLike): PushTargetPair[] {
  return duplicateTargets(db).all();
}

const aimPush = statement<[{ projectId: number; provider: string; connectionId: string }]>(`
  UPDATE tracker_connections SET push_target = (id = @connectionId), updated_at = datetime('now')
  WHERE project_id = @projectId AND provider = @provider AND status <> 'disconnected'
    AND push_target <> (id = @connectionId)`);

/** Makes the connection the only one of its tracker that files the project's new ideas. */
export function claimPushTarget(
  db: DatabaseLike,
  projectId: number,
  provider: TrackerProvider,
  connectionId: string,
): void {
  aimPush(db).run({ projectId, provider, connectionId });
}

/** Two addresses of one server compare equal. */
export function canonicalizeUrl(raw: string | null | undefined): string | null {
  const text = raw?.trim() ?? '';
  const url = URL.canParse(text) ? new URL(text) : null;
  // "plane.local:8080" parses too, with "plane.local:" for its scheme and nothing to tell it from other hosts.
  const isAbsolute = url?.protocol === 'http:' || url?.protocol === 'https:';
  const address = isAbsolute ? `${url.origin}${url.pathname}` : text.toLowerCase();
  return address.replace(/\/+$/, '') || null;
}

export type SourceScope = Pick<TrackerSelection, 'containerId' | 'narrowId'> & { narrowKind: string };

/** Null when the connection has no source that can be read. */
export function storedSourceScope(connection: Pick<ConnectionRow, 'source_json'>): SourceScope | null {
  const source = parsedJson(connection.source_json);
  if (!isRecord(source)) return null;
  const { containerId, narrowId, narrowKind } = source;
  if (typeof containerId !== 'string' || typeof narrowId !== 'string') return null;
  return { containerId, narrowId, narrowKind: typeof narrowKind === 'string' ? narrowKind : 'all' };
}
