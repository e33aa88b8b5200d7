/** As which device this computer syncs, and how far each of its projects is. */
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { statement } from '../../../database/statement';

export interface SyncDeviceRecord {
  accountId: string;
  deviceId: string;
  deviceCode: string;
  /** While the sync is switched on and the device signed in. */
  active: boolean;
  /** The latest stamp that this computer has issued or seen. */
  lastHlc: string | null;
}

export type SyncProjectStatus =
  'pending' | 'active' | 'rewound' | 'upgrade_required' | 'storage_full' | 'error';

/** Deletions that wait for a person, because they are suspiciously many. */
export interface DeleteHold {
  /** When deletions of the last hour were sent, in milliseconds. */
  window: number[];
  held: number;
  approveNext: boolean;
}

export interface SyncProjectState {
  projectId: number;
  remoteProjectId: string | null;
  fingerprint: string | null;
  status: SyncProjectStatus;
  statusDetail: string | null;
  /** Up to which change number everything was pulled. */
  cursor: number;
  resetNextPull: boolean;
  epoch: string | null;
  lastSyncAt: string | null;
  deleteHold: DeleteHold;
}

/**
 * The project id only selects the row, and the fingerprint is set by opting in, so neither can be
 * patched.
 */
export type SyncProjectPatch = Partial<Omit<SyncProjectState, 'projectId' | 'fingerprint'>>;

interface DeviceRow {
  account_id: string;
  device_id: string;
  device_code: string;
  active: number;
  last_hlc: string | null;
}

/**
 * The table is used for one row, held under the fixed key 1.
 */
const device = statement<[], DeviceRow>('SELECT * FROM remote_sync_device WHERE singleton = 1');
/**
 * The last stamp is missing from the update on purpose of the rule below: a column that isn't
 * named there keeps its value when the account or device changes.
 */
const upsertDevice = statement<
  [accountId: string, deviceId: string, code: string, active: number, at: string]
>(`
  INSERT INTO remote_sync_device (singleton, account_id, device_id, device_code, active, updated_at)
  VALUES (1, ?, ?, ?, ?, ?)
  ON CONFLICT (singleton) DO UPDATE SET
    account_id = excluded.account_id, device_id = excluded.device_id,
    device_code = excluded.device_code, active = excluded.active, updated_at = excluded.updated_at`);
/**
 * An update alone, so a stamp is stored only once a device has been put. Without that row nothing
 * happens.
 */
const writeLastHlc = statement<[hlc: string]>(
  'UPDATE remote_sync_device SET last_hlc = ? WHERE singleton = 1',
);

export function getDevice(db: DatabaseLike): SyncDeviceRecord | null {
  const row = device(db).get();
  if (!row) return null;
  const { account_id: accountId, device_id: deviceId, device_code: deviceCode } = row;
  return { accountId, deviceId, deviceCode, active: row.active === 1, lastHlc: row.last_hlc };
}

/** Another device keeps the stamp: time only goes forward. */
export function putDevice(
  db: DatabaseLike,
  { accountId, deviceId, deviceCode, active }: Omit<SyncDeviceRecord, 'lastHlc'>,
): void {
  upsertDevice(db).run(accountId, deviceId, deviceCode, Number(active), now());
}

export function setLastHlc(db: DatabaseLike, hlc: string): void {
  writeLastHlc(db).run(hlc);
}

/**
 * The row as SQLite returns it: flags are 0 or 1, and the epoch may come back as a number or a
 * text, which the conversion evens out to text. The log stays out of the project's state and is
 * read by its own functions.
 */
interface ProjectRow {
  project_id: number;
  remote_project_id: string | null;
  fingerprint: string | null;
  status: SyncProjectStatus;
  status_detail: string | null;
  cursor: number;
  reset_next_pull: number;
  epoch: string | number | null;
  last_sync_at: string | null;
  delete_hold_json: string | null;
  log_json: string | null;
}

const oneProject = statement<[projectId: number], ProjectRow>(
  'SELECT * FROM remote_sync_projects WHERE project_id = ?',
);
const allProjects = statement<[], ProjectRow>('SELECT * FROM remote_sync_projects ORDER BY project_id');
/**
 * For a known project, coalesce lets null mean "keep what is there", while a new remote id or
 * fingerprint replaces the old one. Status, cursor and epoch aren't named, so progress survives a
 * repeated opt-in, and so does the time of creation.
 */
const upsertProject = statement<
  [projectId: number, remoteId: string | null, fingerprint: string | null, created: string, updated: string]
>(`
  INSERT INTO remote_sync_projects (project_id, remote_project_id, fingerprint, created_at, updated_at)
  VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (project_id) DO UPDATE SET
    remote_project_id = coalesce(excluded.remote_project_id, remote_project_id),
    fingerprint = coalesce(excluded.fingerprint, fingerprint), updated_at = excluded.updated_at`);
const writeLog = statement<[log: string, projectId: number]>(
  'UPDATE remote_sync_projects SET log_json = ? WHERE project_id = ?',
);

export function getProject(db: DatabaseLike, projectId: number): SyncProjectState | null {
  const row = oneProject(db).get(projectId);
  return row ? toProject(row) : null;
}

export function listProjects(db: DatabaseLike): SyncProjectState[] {
  return allProjects(db).all().map(toProject);
}

function toProject(row: ProjectRow): SyncProjectState {
  return {
    projectId: row.project_id,
    remoteProjectId: row.remote_project_id,
    fingerprint: row.fingerprint,
    status: row.status,
    statusDetail: row.status_detail,
    cursor: row.cursor,
    resetNextPull: row.reset_next_pull === 1,
    epoch: row.epoch === null ? null : String(row.epoch),
    lastSyncAt: row.last_sync_at,
    deleteHold: parseDeleteHold(row.delete_hold_json),
  };
}

/** A project that takes part already keeps how far it is. */
export function optIn(
  db: DatabaseLike,
  projectId: number,
  remoteProjectId: string | null,
  fingerprint: string | null,
): void {
  const at = now();
  upsertProject(db).run(projectId, remoteProjectId, fingerprint, at, at);
}

/**
 * These tables lose all rows of the project. Conflicts are not among them, because some of those
 * have to stay. A new table with rows per project belongs here if opting out should clear it.
 */
const TABLES_OF_PROJECT = [
  'remote_sync_projects',
  'remote_sync_entities',
  'remote_sync_tombstones',
  'remote_sync_batches',
  'remote_sync_tracker_claims',
];
const forgetProject = [
  ...TABLES_OF_PROJECT.map((table) => `DELETE FROM ${table} WHERE project_id = ?`),
  // An open conflict that the service doesn't know is nowhere else. It is shown when the project takes part again.
  'DELETE FROM remote_sync_conflicts WHERE project_id = ? AND (seq IS NOT NULL OR resolved_at IS NOT NULL)',
].map((sql) => statement<[projectId: number]>(sql));

/** Neither the backlog here nor the project at the service is touched. */
export function optOut(db: DatabaseLike, projectId: number): void {
  // One transaction, so that a failure halfway leaves the project as it was and not without its
  // entities but still taking part. The call to transaction only builds a function, and the last
  // pair of parentheses runs it.
  db.transaction(() => {
    for (const forget of forgetProject) forget(db).run(projectId);
  })();
}

/**
 * The type demands a column for each field that can be patched. Column names get into the SQL from
 * here alone, so a stray key in a patch is ignored.
 */
const COLUMN_OF: Record<keyof SyncProjectPatch, string> = {
  remoteProjectId: 'remote_project_id',
  status: 'status',
  statusDetail: 'status_detail',
  cursor: 'cursor',
  resetNextPull: 'reset_next_pull',
  epoch: 'epoch',
  lastSyncAt: 'last_sync_at',
  deleteHold: 'delete_hold_json',
};

export function updateProject(db: DatabaseLike, projectId: number, patch: SyncProjectPatch): void {
  const changes = Object.entries(COLUMN_OF).flatMap(([name, column]) => {
    const value = patch[name as keyof SyncProjectPatch];
    // Undefined leaves the column alone, whereas null is written. A patch of statusDetail null
    // thus clears the detail, and leaving it out keeps it.
    return value === undefined ? [] : [{ column, value: toColumn(value) }];
  });
  // Without this, an empty patch would produce "SET , updated_at = ?", which is no valid SQL.
  if (changes.length === 0) return;
  const assignments = changes.map(({ column }) => `${column} = ?`).join(', ');
  // The text depends on the patch, so it is prepared here and not declared above. Values are bound
  // by position and must follow the order of the assignments: status 'active' with cursor 7 gives
  // "status = ?, cursor = ?, updated_at = ?" and binds 'active', 7, the time and the project id.
  db.prepare(`UPDATE remote_sync_projects SET ${assignments}, updated_at = ? WHERE project_id = ?`).run(
    ...changes.map(({ value }) => value),
    now(),
    projectId,
  );
}

/**
 * SQLite has no booleans or objects to bind, so true becomes 1 and a delete hold becomes JSON.
 * Null is checked apart because its typeof is 'object' too, and it would otherwise be stored as
 * the text "null".
 */
function toColumn(value: unknown): unknown {
  if (typeof value === 'boolean') return Number(value);
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : value;
}

const LOG_LINES = 200;

/**
 * A project that doesn't take part has no row to hold a log, so its lines are dropped.
 */
export function appendLog(db: DatabaseLike, projectId: number, line: string): void {
  const row = oneProject(db).get(projectId);
  if (!row) return;
  // Cutting from the end drops the oldest: with 200 lines stored, the new one makes 201 and the
  // first goes. A stored text that can't be read counts as no lines, so the log starts over with
  // this one.
  const lines = [...parseLog(row.log_json), `${now()} ${line}`].slice(-LOG_LINES);
  writeLog(db).run(JSON.stringify(lines), projectId);
}

/** The newest line comes last. */
export function readLog(db: DatabaseLike, projectId: number): string[] {
  return parseLog(oneProject(db).get(projectId)?.log_json ?? null);
}

function parseLog(json: string | null): string[] {
  const lines = parsedJson(json);
  return Array.isArray(lines) ? lines.filter((line) => typeof line === 'string') : [];
}

/**
 * Each part is checked on its own, so one damaged part doesn't cost the others. Anything that is
 * missing or of the wrong type falls back to no times, nothing held and no approval.
 */
export function parseDeleteHold(json: unknown): DeleteHold {
  const stored = typeof json === 'string' ? parsedJson(json) : undefined;
  const { window, held, approveNext } = isRecord(stored) ? stored : {};
  return {
    window: Array.isArray(window) ? window.filter((time) => typeof time === 'number') : [],
    held: typeof held === 'number' ? held : 0,
    approveNext: approveNext === true,
  };
}

/**
 * In UTC and of fixed length, so these texts sort by time.
 */
function now(): string {
  return new Date().toISOString();
}
