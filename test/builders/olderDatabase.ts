import { copyFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { onTestFinished } from 'vitest';
import { listMigrationFiles, migrationNumber } from '../../main/src/database/migrationFiles';
import { runFileBasedMigrations } from '../../main/src/database/migrationRunner';
import { shippedFile } from '../../main/src/utils/shippedFile';
import { insertRow } from './insertRow';
import { recordingLogger } from './recordingLogger';
import { temporaryFolder } from './temporaryFolder';

export interface OlderDatabase {
  db: Database.Database;
  /** Applies the migrations up to `newest`, or all that there are. */
  upgrade(newest?: number): void;
}

/** A database as an older release left it, whose newest migration was `newest`. Gone with the test. */
export function olderDatabase(newest: number): OlderDatabase {
  const db = new Database(':memory:');
  onTestFinished(() => void db.close());
  db.exec(readFileSync(shippedFile('database/schema.sql'), 'utf8'));

  const shipped = shippedFile('database/migrations');
  const known = temporaryFolder();
  const upgrade = (until = Number.POSITIVE_INFINITY) => {
    for (const file of listMigrationFiles(shipped).migrations) {
      if (migrationNumber(file) <= until) copyFileSync(join(shipped, file), join(known, file));
    }
    runFileBasedMigrations(db, known, recordingLogger());
  };
  upgrade(newest);
  return { db, upgrade };
}

/** The same with the project 1, the workflow "flow" and a run of it, "run". */
export function olderRun(newest: number): OlderDatabase {
  const older = olderDatabase(newest);
  insertRow(older.db, 'projects', { id: 1, name: 'Shop', path: '/shop' });
  insertRow(older.db, 'workflows', { id: 'flow', name: 'sprint' });
  insertRow(older.db, 'workflow_runs', { id: 'run', workflow_id: 'flow', project_id: 1 });
  return older;
}
