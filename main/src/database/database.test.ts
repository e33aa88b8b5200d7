/*
 * Runs the real database service on temporary SQLite files and checks what a start does to files
 * of different ages: new, older, newer, half migrated or with tables of an early shape. Tests
 * either open a bare file and decide themselves when `initialize` runs, or take a service whose
 * file is migrated already and damage it before another start. Two of them need a second process,
 * one that is killed in the middle of a migration and one that holds the write lock.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, copyFileSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type Database from 'better-sqlite3';
import { build } from 'esbuild';
import { expect, onTestFinished, test } from 'vitest';
import {
  insertRow,
  migratedDatabaseService,
  projectWithSession,
  recordingLogger,
  temporaryFolder,
} from '../../../test/builders';
import { shippedFile } from '../utils/shippedFile';
import { DatabaseService } from './database';
import { databaseService, setDatabaseService } from './registry';

const MIGRATIONS = shippedFile('database/migrations');
/**
 * `parseInt` stops at the first character that is no digit, so 058_rotation_experiments.sql counts
 * as 58.
 */
const NEWEST = Math.max(...readdirSync(MIGRATIONS).map((name) => Number.parseInt(name, 10)));

/** Opens the file as a start of the program does, but leaves its schema alone. */
function open(file: string) {
  const logger = recordingLogger();
  const service = new DatabaseService(file, logger);
  // Some tests close the service themselves to open the file again; closing it a second time does
  // nothing.
  onTestFinished(() => service.close());
  return { service, db: service.getDb(), logger };
}

/** The whole schema and every row. */
function contents(db: Database.Database) {
  const schema = db.prepare<[], { type: string; name: string }>('SELECT * FROM sqlite_schema').all();
  const tables = schema.filter(({ type }) => type === 'table').map(({ name }) => name);
  // A table name cannot be a bound parameter, so it is put into the statement; the names come from
  // the schema itself.
  return { schema, rows: tables.map((name) => db.prepare(`SELECT * FROM ${name}`).all()) };
}

test('a new file gets the whole schema, and the next start finds nothing to do', () => {
  // Neither of the two folders exists yet, so the constructor has to create both.
  const file = join(temporaryFolder(), 'new/folder/sessions.db');
  const first = open(file);
  // SQLite gives a new file the user_version 0, which counts as older than any migration.
  expect(first.service.readSchemaVersionStatus()).toEqual({ onDisk: 0, appMax: NEWEST, tooNew: false });
  first.service.initialize();
  expect(first.db.pragma('user_version', { simple: true })).toBe(NEWEST);
  const ledger = first.db
    .prepare("SELECT key FROM user_preferences WHERE key LIKE 'file_migration_applied:%' ORDER BY key")
    .pluck();
  // The ledger holds one key for each migration file. Both sides are sorted by name, so a missing
  // or an additional entry shows.
  expect(ledger.all()).toEqual(
    readdirSync(MIGRATIONS)
      .sort()
      .map((name) => `file_migration_applied:${name}`),
  );
  expect(first.db.pragma('foreign_key_check')).toEqual([]);

  projectWithSession(first.db, { session: { id: 's' } });
  // An empty plugin list is a value that a start rewrites in the old form of the column, so it
  // shows whether the next start keeps its hands off.
  first.service.updateSession('s', { claude_session_id: 'resumable', enabled_plugins_json: '[]' });
  const before = contents(first.db);
  first.service.close();

  const second = open(file);
  second.service.initialize();
  expect(contents(second.db)).toEqual(before);
  expect(second.logger.lines).toEqual([]);
});

test('a file of a newer release stays as it is until the user opens it anyway', () => {
  const { service, db } = open(join(temporaryFolder(), 'sessions.db'));
  db.exec('CREATE TABLE of_the_future (id); PRAGMA user_version = 999');
  const before = contents(db);
  expect(service.readSchemaVersionStatus()).toEqual({ onDisk: 999, appMax: NEWEST, tooNew: true });
  // Asking for the version must not write, since the user has not decided yet.
  expect(contents(db)).toEqual(before);

  service.initialize();
  // `initialize` only ever raises the number, so the file still counts as newer at the next start.
  expect(db.pragma('user_version', { simple: true })).toBe(999);
  expect(service.createProject('Shop', '/shop').id).toBe(1);
});

test('without its migrations a program takes every file for newer', () => {
  const { service, db } = open(join(temporaryFolder(), 'sessions.db'));
  db.pragma('user_version = 3');
  // Has to be set before the status is read, because the first answer is kept. A folder without
  // migrations gives 0, and 3 is above that.
  service.migrationsDir = '/nowhere';
  expect(service.readSchemaVersionStatus()).toEqual({ onDisk: 3, appMax: 0, tooNew: true });
});

/** The migrations of another release: those up to `newest`, with `text` at the end of `changed`. */
function otherMigrations(given: { newest?: string; changed?: string; text?: string }): string {
  const folder = temporaryFolder();
  // Names compare as text, which follows the numbers because they are padded: 038 sorts before
  // 058. Without `newest` a name is compared with itself, and every file stays.
  const names = readdirSync(MIGRATIONS).filter((name) => name <= (given.newest ?? name));
  for (const name of names) copyFileSync(join(MIGRATIONS, name), join(folder, name));
  if (given.changed) appendFileSync(join(folder, given.changed), given.text ?? '');
  return folder;
}

/** Runs a program of its own, with the real service, until it ends. */
async function runProgram(source: string) {
  const folder = temporaryFolder();
  mkdirSync(join(folder, 'database'));
  // The schema is the one file copied here; a program run this way has to set `migrationsDir`
  // itself.
  copyFileSync(shippedFile('database/schema.sql'), join(folder, 'database/schema.sql'));
  // Packages stay outside the bundle, the native SQLite binding among them, so the program must
  // find them in a node_modules folder beside it.
  symlinkSync(fileURLToPath(new URL('../../../node_modules', import.meta.url)), join(folder, 'node_modules'));
  const outfile = join(folder, 'program.mjs');
  await build({
    stdin: { contents: source, resolveDir: import.meta.dirname },
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  });
  // Blocks until the program ends, so its connection is gone when the test goes on. The result
  // names the signal that ended it.
  return spawnSync(process.execPath, [outfile], { env: {}, encoding: 'utf8' });
}

test('a start that is killed while migrating is finished by the next one', async () => {
  const file = join(temporaryFolder(), 'sessions.db');
  const older = open(file);
  // Stops at 038, so that the next start has both a project to preserve and a long row of
  // migrations to apply.
  older.service.migrationsDir = otherMigrations({ newest: '038_agent_mcp_access.sql' });
  older.service.initialize();
  insertRow(older.db, 'projects', { id: 7, name: 'Shop', path: '/shop' });
  older.service.close();

  // The call stands at the end of migration 058, so the process dies after the statements of that
  // file have run but before the file is recorded as applied.
  const deadly = otherMigrations({ changed: '058_rotation_experiments.sql', text: 'SELECT kill();' });
  const killed = await runProgram(`
    import { DatabaseService } from './database';
    const service = new DatabaseService(${JSON.stringify(file)});
    service.getDb().function('kill', () => process.kill(process.pid, 'SIGKILL'));
    service.migrationsDir = ${JSON.stringify(deadly)};
    service.initialize();`);
  expect(killed).toMatchObject({ signal: 'SIGKILL', stderr: '' });

  const next = open(file);
  const newest = "SELECT MAX(key) FROM user_preferences WHERE key LIKE 'file_migration_applied:%'";
  // Read before `initialize`, as opening alone leaves the ledger as the killed process left it:
  // 057 is in it, 058 is not.
  expect(next.db.prepare(newest).pluck().get()).toContain(':057_');
  next.service.initialize();
  expect(next.service.getProject(7)?.name).toBe('Shop');
  // A file that took the detour must end with the same definitions as one that was migrated
  // without a break.
  expect(tableDefinitions(next.db)).toEqual(tableDefinitions(migratedDatabaseService().getDb()));
});

function tableDefinitions(db: Database.Database): unknown[] {
  // Leaves out the root pages, which depend on the order in which a file was filled, and sorts for
  // the same reason.
  return db.prepare('SELECT name, sql FROM sqlite_schema ORDER BY name').all();
}

test('replaying the migrations harms nothing, even when the first try is cut short', () => {
  const service = migratedDatabaseService();
  const db = service.getDb();
  const { project } = projectWithSession(db);
  const board = { board_id: `board-${project.id}-default`, stage_id: `stage-board-${project.id}-default-7` };
  insertRow(db, 'tasks', {
    id: 't',
    ref: 'TASK-001',
    project_id: project.id,
    title: 'Fix the login',
    ...board,
  });
  const tasks = () => db.prepare('SELECT * FROM tasks').all();
  const before = tasks();

  // The ledger of applied migrations lives in this table, so emptying it makes the next start run
  // them all again over a finished schema.
  db.exec('DELETE FROM user_preferences');
  const shipped = service.migrationsDir;
  // The misspelt statement stops the first try in 013. The second try, with the shipped files, has
  // to cope with whatever that one left.
  service.migrationsDir = otherMigrations({ changed: '013_workflow_run_substrate.sql', text: 'SELEKT 1;' });
  expect(() => service.initialize()).toThrow('013_workflow_run_substrate.sql');
  service.migrationsDir = shipped;
  service.initialize();
  expect(tasks()).toEqual(before);
});

test('sessions that never chose their plugins inherit them from then on', () => {
  const service = migratedDatabaseService();
  const db = service.getDb();
  const { session, addSession } = projectWithSession(db);
  // Brings back the old form of the column, in which a session that never chose and one that chose
  // no plugins both hold an empty list.
  db.exec(`
    ALTER TABLE sessions DROP COLUMN enabled_plugins_json;
    ALTER TABLE sessions ADD COLUMN enabled_plugins_json TEXT NOT NULL DEFAULT '[]'`);
  const chosen = addSession().id;
  service.updateSession(chosen, { enabled_plugins_json: '["review"]' });

  service.initialize();
  // An empty list in the old column becomes null, which stands for inheriting; a list with an
  // entry is kept.
  expect(service.getSession(session.id)?.enabled_plugins_json).toBeNull();
  expect(service.getSession(chosen)?.enabled_plugins_json).toBe('["review"]');
  expect(addSession().enabled_plugins_json).toBeNull();

  // Now that the column can hold null, an empty list is a real choice, and a further start must
  // not turn it into null.
  service.updateSession(chosen, { enabled_plugins_json: '[]' });
  service.initialize();
  expect(service.getSession(chosen)?.enabled_plugins_json).toBe('[]');
});

test('runs from the first edition of their table are kept', () => {
  const { service, db } = open(join(temporaryFolder(), 'sessions.db'));
  // The tables exist before the first start. Here `worktree_path` is still NOT NULL, and there is
  // no `permission_mode_snapshot`.
  db.exec(`
    CREATE TABLE workflows (id TEXT PRIMARY KEY, project_id INTEGER NOT NULL, name TEXT NOT NULL,
      spec_json TEXT NOT NULL DEFAULT '{}', workflow_path TEXT, permission_mode TEXT NOT NULL DEFAULT 'default',
      created_at DATETIME);
    CREATE TABLE workflow_runs (id TEXT PRIMARY KEY, workflow_id TEXT NOT NULL REFERENCES workflows(id),
      project_id INTEGER NOT NULL, status TEXT NOT NULL, worktree_path TEXT NOT NULL, policy_json TEXT, stuck_at DATETIME,
      stuck_reason TEXT, created_at DATETIME, updated_at DATETIME, started_at DATETIME, ended_at DATETIME);
    INSERT INTO workflows (id, project_id, name, spec_json) VALUES ('w', 1, 'mine', '{"phases":[]}');
    INSERT INTO workflow_runs (id, workflow_id, project_id, status, worktree_path) VALUES ('r', 'w', 1, 'stuck', '/r');`);
  service.initialize();
  expect(db.prepare('SELECT * FROM workflow_runs').get()).toMatchObject({
    id: 'r',
    status: 'stuck',
    worktree_path: '/r',
    permission_mode_snapshot: 'default',
  });
  // Needs no expectation: the statement would throw if the column were still NOT NULL.
  db.exec('UPDATE workflow_runs SET worktree_path = NULL');
});

test('only an item that the user deletes from a synced project leaves a tombstone', () => {
  const service = migratedDatabaseService();
  const db = service.getDb();
  const [synced, local] = [projectWithSession(db).project.id, projectWithSession(db).project.id];
  // A row in this table is what makes a project a synced one.
  insertRow(db, 'remote_sync_projects', { project_id: synced, created_at: '', updated_at: '' });
  const addIdea = (id: string, project_id: number, more = {}) => {
    const board = {
      board_id: `board-${project_id}-default`,
      stage_id: `stage-board-${project_id}-default-1`,
    };
    insertRow(db, 'ideas', { id, ref: `IDEA-${id}`, title: id, project_id, ...board, ...more });
  };
  addIdea('deleted', synced);
  // An idea that belongs to an experiment leaves no tombstone, even in a synced project.
  addIdea('clone', synced, { experiment_id: 'x' });
  addIdea('local', local);
  addIdea('left', synced);

  db.exec("DELETE FROM ideas WHERE id <> 'left'");
  // Takes the idea 'left' with it. That deletion comes from the project, not from the user
  // deleting the item, so it is not recorded either.
  service.deleteProject(synced);
  expect(db.prepare('SELECT * FROM remote_sync_tombstones').all()).toEqual([
    {
      entity_type: 'idea',
      entity_id: 'deleted',
      project_id: synced,
      ref: 'IDEA-deleted',
      deleted_at: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/),
    },
  ]);
});

test('a start gives back the space that a bulk delete left behind', () => {
  const service = migratedDatabaseService();
  const db = service.getDb();
  const pages = () => db.pragma('page_count', { simple: true }) as number;
  const before = pages();
  // 80,000,000 bytes are above the limit of 64 MiB, which is 67,108,864, and make up nearly the
  // whole file, so both conditions for shrinking hold.
  db.exec('CREATE TABLE big (data); INSERT INTO big VALUES (zeroblob(80000000)); DROP TABLE big');
  // Dropping the table only moves its pages to the free list; the file keeps its size until a
  // VACUUM.
  expect(pages()).toBeGreaterThan(10 * before);
  service.initialize();
  expect(pages()).toBeLessThanOrEqual(before);
});

test('modules reach the service once it is registered, and not before', () => {
  // Reading the property is enough to throw; nothing has to be called. This must come before the
  // registration below.
  expect(() => databaseService.getSession).toThrow(
    'DatabaseService used before index registered it (setDatabaseService)',
  );
  const service = migratedDatabaseService();
  const { session } = projectWithSession(service.getDb());
  setDatabaseService(service);
  // Taken off the object on purpose: `transaction` is an ordinary method that needs its `this`,
  // and must work without the service in front of it.
  const { getSession, transaction } = databaseService;
  expect(transaction(() => getSession(session.id))).toEqual(session);
});

test('a change waits while another process is writing', async () => {
  const service = migratedDatabaseService();
  // BEGIN IMMEDIATE takes the write lock at once, and 300 ms is far below the 5000 ms that the
  // service is ready to wait.
  const writing = `
    const db = new (require('better-sqlite3'))(${JSON.stringify(service.getDb().name)});
    db.exec('BEGIN IMMEDIATE; UPDATE projects SET name = name');
    console.log('locked');
    setTimeout(() => db.exec('COMMIT'), 300);`;
  const other = spawn(process.execPath, ['-e', writing], { stdio: ['ignore', 'pipe', 'inherit'] });
  // The line is printed once the lock is held, so the transaction below is sure to meet it.
  await once(other.stdout, 'data');
  service.transaction(() => {
    // Reading first is the point: a transaction that began as a reader could not wait for the lock
    // when it comes to write.
    expect(service.getAllProjects()).toEqual([]);
    service.createProject('web', '/web');
  });
  expect(service.getAllProjects()).toHaveLength(1);
});
