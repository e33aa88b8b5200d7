import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import type { LoggerLike } from '../../../shared/types/seams';
import { shippedFile } from '../shippedFile';
import { reclaimFreePages } from './freePages';
import { newestMigrationNumber } from './migrationFiles';
import { runFileBasedMigrations } from './migrationRunner';
import { addLaterBaseColumns } from './predecessor';
import {
  ensurePanelOutputIndex,
  reconcileSessionsPluginsColumn,
  reconcileWorkflowRunsShape,
} from './reconcilers';
import { ensureRemoteSyncTriggers } from './remoteSyncTriggers';

export interface SchemaVersionStatus {
  /** What the file carried before this start touched it. */
  onDisk: number;
  /** What this program can bring a file to. */
  appMax: number;
  /** A newer release has written the file; the user decides whether to open it. */
  tooNew: boolean;
}

/**
 * The one connection that writes the application's database. The start constructs it, asks for the schema
 * version, and only then lets `initialize` touch the schema.
 */
export class DatabaseService {
  /** May be changed before the schema version is read. */
  migrationsDir = shippedFile('database/migrations');

  private readonly db: Database.Database;
  private schemaVersion: SchemaVersionStatus | undefined;

  constructor(
    path: string,
    private readonly logger: LoggerLike = console,
  ) {
    mkdirSync(dirname(path), { recursive: true });
    this.db = new Database(path);
    this.db.pragma('foreign_keys = ON');
    this.db.pragma('journal_mode = WAL');
    this.db.pragma('synchronous = NORMAL');
    this.db.pragma('busy_timeout = 5000');
  }

  getDb(): Database.Database {
    return this.db;
  }

  /** Runs `work` at once, in one transaction. */
  transaction<Result>(work: () => Result): Result {
    return this.db.transaction(work)();
  }

  close(): void {
    this.db.close();
  }

  readSchemaVersionStatus(): SchemaVersionStatus {
    if (!this.schemaVersion) {
      const onDisk = Number(this.db.pragma('user_version', { simple: true }));
      const appMax = this.computeAppMaxMigrationVersion();
      this.schemaVersion = { onDisk, appMax, tooNew: onDisk > appMax };
    }
    return this.schemaVersion;
  }

  computeAppMaxMigrationVersion(): number {
    return newestMigrationNumber(this.migrationsDir);
  }

  /** Brings the file up to date, whatever release wrote it. Throws when it cannot, and the start ends there. */
  initialize(): void {
    const { onDisk, appMax } = this.readSchemaVersionStatus();
    this.initializeSchema();
    this.runMigrations();
    if (appMax > onDisk) this.db.pragma(`user_version = ${appMax}`);
    this.maybeVacuumAfterBulkDelete();
  }

  initializeSchema(): void {
    const statements = readFileSync(shippedFile('database/schema.sql'), 'utf8').split(';');
    this.transaction(() => {
      for (const statement of statements) if (statement.trim()) this.db.prepare(statement).run();
    });
  }

  runMigrations(): void {
    addLaterBaseColumns(this.db);
    reconcileWorkflowRunsShape(this.db);
    runFileBasedMigrations(this.db, this.migrationsDir, this.logger);
    reconcileSessionsPluginsColumn(this.db);
    ensurePanelOutputIndex(this.db);
    ensureRemoteSyncTriggers(this.db);
  }

  maybeVacuumAfterBulkDelete(): void {
    reclaimFreePages(this.db, this.logger);
  }
}
