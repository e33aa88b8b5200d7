/*
 * Sets up one computer of a sync: a database, the router that changes its backlog, and an engine
 * that talks to the loopback cloud. Tests change entities through the router, call pass to sync,
 * then read values and conflicts from the database. Several computers given the same cloud and
 * remote id share a project, though each calls it project 1 locally.
 */
import type Database from 'better-sqlite3';
import { createProject } from '../../main/src/database/repositories/projects';
import { TaskChangeRouter } from '../../main/src/orchestrator/taskChangeRouter';
import { type PassOutcome, RemoteSyncEngine } from '../../main/src/services/remoteSync/remoteSyncEngine';
import * as store from '../../main/src/services/remoteSync/store';
import { SyncHttpClient } from '../../main/src/services/remoteSync/syncHttpClient';
import type { BacklogEntityType } from '../../shared/types/backlog';
import type { ConflictRecord } from '../../shared/types/remoteSyncWire';
import type { CloudDeviceEntry, LoopbackCloud } from '../stand-ins/cloud';
import { migratedDatabase } from './migratedDatabase';
import { recordingLogger } from './recordingLogger';

/** One of a user's computers, with its own database, in the same project as the others. */
export interface SyncingComputer {
  db: Database.Database;
  device: CloudDeviceEntry;
  router: TaskChangeRouter;
  engine: RemoteSyncEngine;
  findings: string[];
  add(entityType: BacklogEntityType, given?: object): Promise<string>;
  /** As a person does it. */
  edit(taskId: string, change: object): Promise<void>;
  remove(taskId: string): Promise<void>;
  pass(): Promise<PassOutcome>;
  /** One value of an entity; undefined when it is not there. */
  value(entityId: string, column: string): unknown;
  conflicts(): ConflictRecord[];
}

export interface SyncingComputerOptions {
  cloud: LoopbackCloud;
  remoteId: string;
  device: CloudDeviceEntry;
  now?: () => number;
  /** Instead of an empty one. */
  db?: Database.Database;
  restoreExportDir?: string;
}

export function syncingComputer(options: SyncingComputerOptions): SyncingComputer {
  const { cloud, remoteId, device, now, db = migratedDatabase(), restoreExportDir } = options;
  // A database that is passed in must already hold project 1, since everything below names that
  // id.
  if (!options.db) createProject(db, 'Shop', '/shop');
  const router = new TaskChangeRouter(db, { logger: recordingLogger() });
  // The device and the project's opt-in are stored before the engine is made.
  store.putDevice(db, { ...device, active: true });
  store.optIn(db, 1, remoteId, 'host/shop');
  const findings: string[] = [];
  const engine = new RemoteSyncEngine({
    ...{ db, router, now, restoreExportDir, deviceId: device.deviceId },
    client: new SyncHttpClient({
      ...{ origin: cloud.origin, fetch, appVersion: '1' },
      getToken: () => device.token,
    }),
    // Only titles are kept, in the order they were reported.
    onFinding: (_, title) => findings.push(title),
  });
  // Finds out an entity's type from its id alone by trying ideas, epics and tasks in turn; the
  // first match wins.
  const rowOf = (id: string) => {
    for (const [type, table] of Object.entries(TABLES)) {
      const row = db.prepare(`SELECT * FROM ${table} WHERE id = ?`).get(id);
      if (row) return { type: type as BacklogEntityType, row: row as Record<string, unknown> };
    }
    return undefined;
  };
  const note = (id: string) => {
    const found = rowOf(id);
    if (found) engine.noteLocalChange(1, found.type, id);
  };
  return {
    ...{ db, device, router, engine, findings },
    async add(entityType, given = {}) {
      // The type comes after the given fields, so they can replace the title or actor but not the
      // type. For example, add('epic', { title: 'Pay' }) makes an epic called "Pay" instead of "A
      // new epic".
      const change = { actor: 'user', title: `A new ${entityType}`, ...given, entityType };
      return (await router.applyChange(1, change)).taskId;
    },
    async edit(taskId, change) {
      await router.applyChange(1, { actor: 'user', taskId, ...change });
      // Waits for the router first, so the engine is told only of a change that went through; if
      // the router rejects, nothing is noted.
      note(taskId);
    },
    async remove(taskId) {
      await router.applyDelete(1, { actor: 'user', taskId });
    },
    pass: () => engine.syncProject(1),
    value: (id, column) => rowOf(id)?.row[column],
    // Leaves out conflicts that are no longer open and unwraps each row to its record.
    conflicts: () => store.listConflictRows(db, 1, { open: true }).map(({ record }) => record),
  };
}

/**
 * The keys are the entity types handed to the engine, the values the tables searched. A new entity
 * type needs an entry here, or edits to it go unnoted and value gives undefined.
 */
const TABLES = { idea: 'ideas', epic: 'epics', task: 'tasks' };
