import { createHash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import Database from 'better-sqlite3';
import { onTestFinished } from 'vitest';
import { DatabaseService } from '../../main/src/database/database';
import { shippedFile } from '../../main/src/utils/shippedFile';
import { recordingLogger } from './recordingLogger';
import { temporaryFolder } from './temporaryFolder';

/** A database with the whole current schema, in memory and gone with the test. */
export function migratedDatabase(): Database.Database {
  template ??= readFileSync(templateFile());
  const db = new Database(template);
  onTestFinished(() => void db.close());
  return db;
}

/** The application's database service on a current file of its own, gone with the test. */
export function migratedDatabaseService(): DatabaseService {
  template ??= readFileSync(templateFile());
  const file = join(temporaryFolder(), 'sessions.db');
  writeFileSync(file, template);
  const service = new DatabaseService(file, recordingLogger());
  onTestFinished(() => service.close());
  return service;
}

let template: Buffer | undefined;

const CACHE = fileURLToPath(new URL('../../node_modules/.cache/halvoran/', import.meta.url));

/** Migrating takes a third of a second, so it happens once for each state of the database folder. */
function templateFile(): string {
  const file = join(CACHE, `database-${contentHash()}.db`);
  if (existsSync(file)) return file;

  // Test processes may do this at the same moment; each renames a whole file into place.
  mkdirSync(CACHE, { recursive: true });
  const unfinished = join(CACHE, `${randomUUID()}.db`);
  const service = new DatabaseService(unfinished, recordingLogger());
  service.initialize();
  service.getDb().pragma('journal_mode = DELETE'); // a database in memory has no write-ahead log
  service.close();
  renameSync(unfinished, file);
  return file;
}

function contentHash(): string {
  const folder = shippedFile('database');
  const migrations = readdirSync(join(folder, 'migrations')).map((name) => join('migrations', name));
  const modules = readdirSync(folder).filter((name) => /\.(sql|ts)$/.test(name) && !name.includes('.test.'));
  const hash = createHash('sha256');
  for (const name of [...modules, ...migrations].sort())
    hash.update(name).update(readFileSync(join(folder, name)));
  return hash.digest('hex').slice(0, 16);
}
