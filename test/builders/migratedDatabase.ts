import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { onTestFinished } from 'vitest';
import { shippedFile } from '../../main/src/shippedFile';

/** A database with the whole current schema, gone with the test. */
export function migratedDatabase(): Database.Database {
  const db = new Database(':memory:');
  onTestFinished(() => void db.close());
  db.exec(readFileSync(shippedFile('database/schema.sql'), 'utf8'));
  const folder = shippedFile('database/migrations');
  for (const file of readdirSync(folder).sort()) db.exec(readFileSync(join(folder, file), 'utf8'));
  return db;
}
