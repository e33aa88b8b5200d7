import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { onTestFinished } from 'vitest';
import { shippedFile } from '../../main/src/shippedFile';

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

  const folder = shippedFile('database/migrations');
  const waiting = readdirSync(folder).sort();
  const upgrade = (until = Number.POSITIVE_INFINITY) => {
    while (waiting[0] && Number(waiting[0].slice(0, 3)) <= until) {
      db.exec(readFileSync(join(folder, waiting.shift() as string), 'utf8'));
    }
  };
  upgrade(newest);
  return { db, upgrade };
}
