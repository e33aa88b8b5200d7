import { copyFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { onTestFinished } from 'vitest';
import { listMigrationFiles, migrationNumber } from '../../main/src/database/migrationFiles';
import { runFileBasedMigrations } from '../../main/src/database/migrationRunner';
import { shippedFile } from '../../main/src/shippedFile';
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
