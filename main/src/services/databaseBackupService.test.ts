/*
 * Runs the backup service against real SQLite files in a temporary folder and judges it by what
 * lies on disk afterwards: the daily backups, the shards of the archive, and what was logged. The
 * clock is fixed to a day in January 2025 that the test picks, so ticks with rising days stand for
 * days going by. Apart from the timer test and the one with the built worker, the copying and
 * archiving run in this process through `runHere`. Failures inside a tick are logged instead of
 * thrown, so a test has to look at the logger to notice them.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { builtProgram } from '../../../test/build';
import { eventually, type RecordingLogger, recordingLogger, temporaryFolder } from '../../../test/builders';
import { type BackupTask, runSnapshotWorker } from './backups/databaseBackupTask';
import { DatabaseBackupService } from './databaseBackupService';
import { copyDatabase, processSnapshot } from './databaseBackupSnapshot';

/**
 * Renewed before each test. `backupsDir` is only a path at that point; the service creates the
 * folder on its first tick.
 */
let folder: string;
let backupsDir: string;
let logger: RecordingLogger;

beforeEach(() => {
  folder = temporaryFolder();
  backupsDir = join(folder, 'backups');
  logger = recordingLogger();
});

/**
 * The same choice as in the worker, without a thread. `processSnapshot` throws synchronously;
 * because this function is async, the service still sees a rejected promise, as it would from a
 * worker.
 */
const runHere = async (task: BackupTask): Promise<unknown> =>
  task.kind === 'copy' ? copyDatabase(task.source, task.target) : processSnapshot(task.options);

/**
 * Each call gives a fresh service, like a program started again on that day. Whatever one day
 * knows of the day before must come from the files.
 */
function backups(db: { name: string }, day = 1, runTask = runHere): DatabaseBackupService {
  return new DatabaseBackupService({
    db,
    backupsDir,
    runTask,
    logger,
    // Half past midnight in local time. For day 4 in Auckland, 13 hours ahead in January, it is
    // still 11:30 on day 3 in UTC, so a name built from the UTC date would be a day off.
    now: () => new Date(2025, 0, day, 0, 30),
  });
}

/**
 * The connection stays open until the test ends, so backups are taken from a database in use.
 */
function liveDatabase(name = 'sessions.db'): Database.Database {
  const db = new Database(join(folder, name));
  onTestFinished(() => void db.close());
  db.pragma('journal_mode = WAL');
  // `payload_json` has no type, which makes the shard declare it as BLOB; text stays text in it.
  // AUTOINCREMENT keeps counting after rows are deleted, and the test that goes back to a backup
  // relies on that.
  db.exec(`
    CREATE TABLE notes (text TEXT); INSERT INTO notes VALUES ('kept');
    CREATE TABLE raw_events (
      id INTEGER PRIMARY KEY AUTOINCREMENT, run_id TEXT NOT NULL, payload_json, dedup_key TEXT
    )`);
  return db;
}

/**
 * Leaves `dedup_key` null, which marks the events as final: once archived, they are taken out of
 * the backup.
 */
function addEvents(db: Database.Database, count: number, payload = 'said'): void {
  const insert = db.prepare("INSERT INTO raw_events (run_id, payload_json) VALUES ('run', ?)");
  for (let index = 0; index < count; index += 1) insert.run(payload);
}

/**
 * Good for days 1 to 9 only, because of the fixed zero in the name. Opened for writing, since one
 * test goes on working in a backup as its database.
 */
const openBackup = (day: number) => {
  const backup = new Database(join(backupsDir, `sessions-2025-01-0${day}.db`));
  onTestFinished(() => void backup.close());
  return backup;
};
const shards = (lineage: string) => readdirSync(join(backupsDir, 'raw-events', lineage)).sort();
const eventsIn = (db: Database.Database) => db.prepare('SELECT id, payload_json FROM raw_events').raw().all();

test('backups stay small, and together with the archive they hold everything', async () => {
  const db = liveDatabase();
  for (const day of [1, 2]) {
    addEvents(db, 5, `day ${day}`);
    await backups(db, day).tick();
  }
  // When archiving fails, the tick still ends well with a full backup. Only the empty log shows
  // that the normal way was taken.
  expect(logger.lines).toEqual([]);
  expect(shards('lineage-0001')).toEqual(['raw-events-1-5.db', 'raw-events-6-10.db']);
  const shard = new Database(join(backupsDir, 'raw-events/lineage-0001/raw-events-6-10.db'));
  expect(eventsIn(shard)).toEqual([6, 7, 8, 9, 10].map((id) => [id, 'day 2']));
  shard.close();

  const backup = openBackup(2);
  expect(eventsIn(backup)).toEqual([]);
  expect(backup.prepare('SELECT text FROM notes').pluck().all()).toEqual(['kept']);
  expect(backup.pragma('journal_mode', { simple: true })).toBe('wal');
  expect(eventsIn(db)).toHaveLength(10);
});

// Day 1 archives both events. On day 2 nothing is newer than event 2, so no shard is added; event
// 2 is stripped, while event 1 stays because it has a key. Its changed text starts no new lineage
// either, as only events without a key are compared.
test('an event that is still being replaced stays in the backup as well', async () => {
  const db = liveDatabase();
  db.exec("INSERT INTO raw_events (run_id, payload_json, dedup_key) VALUES ('run', 'so far', 'agent-1')");
  addEvents(db, 1);
  await backups(db, 1).tick();
  db.exec("UPDATE raw_events SET payload_json = 'in the end' WHERE dedup_key = 'agent-1'");
  await backups(db, 2).tick();
  expect(eventsIn(openBackup(2))).toEqual([[1, 'in the end']]);
});

// Two days leave the shards 1-5 and 6-8, then one is damaged. An empty file counts as an empty
// database, so the cut shard opens and fails only for its missing table. The renamed shard claims
// to end at 7 but holds event 8.
test.each<[string, (lineage: string) => void, string]>([
  ['is missing', (lineage) => rmSync(`${lineage}/raw-events-1-5.db`), 'gap or overlap'],
  ['was cut', (lineage) => writeFileSync(`${lineage}/raw-events-1-5.db`, ''), 'no raw_events table'],
  [
    'is no database',
    (lineage) => writeFileSync(`${lineage}/raw-events-1-5.db`, 'x'.repeat(99)),
    'could not be opened',
  ],
  [
    'holds more than it says',
    (lineage) => renameSync(`${lineage}/raw-events-6-8.db`, `${lineage}/raw-events-6-7.db`),
    'above its declared range',
  ],
])('when a part of the archive %s, the backup holds every event itself', async (_, damage, reason) => {
  const db = liveDatabase();
  addEvents(db, 5);
  await backups(db, 1).tick();
  addEvents(db, 3);
  await backups(db, 2).tick();
  damage(join(backupsDir, 'raw-events/lineage-0001'));
  // The spy keeps the second argument of the call, where the reason stands.
  const fault = vi.spyOn(logger, 'error');
  await backups(db, 3).tick();
  expect(eventsIn(openBackup(3))).toHaveLength(8);
  // Exactly one error: archiving failed, but the second copy worked. Had that failed too, the tick
  // would have logged another.
  expect(fault.mock.calls).toEqual([[expect.any(String), { error: expect.stringContaining(reason) }]]);
});

// Both databases number their events from 1. The newest number they share is 3, where 'new' stands
// against 'old', so the second one gets a lineage that starts from nothing.
test('events of a database that took the place of the old one are not taken for archived', async () => {
  const first = liveDatabase();
  addEvents(first, 5, 'old');
  await backups(first, 1).tick();
  const second = liveDatabase('second.db');
  addEvents(second, 3, 'new');
  await backups(second, 2).tick();
  expect(shards('lineage-0001')).toEqual(['raw-events-1-5.db']);
  expect(shards('lineage-0002')).toEqual(['raw-events-1-3.db']);
});

test('a database that was put back from a backup says where its older events are', async () => {
  const db = liveDatabase();
  addEvents(db, 5);
  await backups(db, 1).tick();
  addEvents(db, 2, 'lost by going back');
  await backups(db, 2).tick();
  // This backup holds no events but still knows that 5 was the last number, so the next event
  // becomes 6. The archive has another event 6, and that conflict opens the second lineage. Its
  // shard is named from 1 although event 6 is all it holds; `origin.json` points to where the
  // earlier ones are.
  const restored = openBackup(1);
  addEvents(restored, 1, 'after going back');
  await backups(restored, 3).tick();
  expect(shards('lineage-0002')).toEqual(['origin.json', 'raw-events-1-6.db']);
});

test('the backup worker does the same, and its failure is an ordinary error', async () => {
  const worker = join(await builtProgram(), 'main/databaseBackupWorker.js');
  const db = liveDatabase();
  addEvents(db, 5);
  await backups(db, 1, (task) => runSnapshotWorker(worker, task)).tick();
  expect(logger.lines).toEqual([]);
  expect(shards('lineage-0001')).toEqual(['raw-events-1-5.db']);
  // `as const` keeps `kind` as the literal 'copy', without which the object would not fit the type
  // of a task.
  const missing = { kind: 'copy', source: join(folder, 'no.db'), target: join(folder, 'x.db') } as const;
  await expect(runSnapshotWorker(worker, missing)).rejects.toThrow('unable to open');
});

test('there is one backup for each day of the user, made once', async () => {
  vi.stubEnv('TZ', 'Pacific/Auckland'); // where it is still yesterday in Greenwich
  const runTask = vi.fn(runHere);
  const service = backups(liveDatabase(), 4, runTask);
  // The second tick comes while the first is still at work and returns at once. The third finds
  // the finished file. That leaves two tasks, one copy and one processing.
  await Promise.all([service.tick(), service.tick()]);
  await service.tick();
  expect(runTask).toHaveBeenCalledTimes(2);
  expect(readdirSync(backupsDir)).toContain('sessions-2025-01-04.db');
});

test('the newest seven backups are kept, and what an interrupted one left goes', async () => {
  mkdirSync(backupsDir);
  // With the backup made here there are nine, so the two oldest go.
  const days = [1, 2, 3, 4, 5, 6, 7, 8].map((day) => `sessions-2024-12-0${day}.db`);
  // `sessions-A.db` does not count as a backup and must survive. The last name lies beside the
  // oldest backup and has to go with it.
  const others = ['sessions-A.db', 'x.partial', 'x.partial-wal', 'x.partial-shm', `${days[0]}-wal`];
  for (const name of [...days, ...others]) writeFileSync(join(backupsDir, name), '');
  await backups(liveDatabase(), 1).tick();
  expect(readdirSync(backupsDir).sort()).toEqual([
    'raw-events',
    ...days.slice(2),
    'sessions-2025-01-01.db',
    'sessions-A.db',
  ]);
});

test('one timer runs between start and stop', async () => {
  // Only the interval is faked; the file work of the tick needs everything else to run as usual.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const runTask = vi.fn(async () => {});
  const service = backups(liveDatabase(), 1, runTask);
  service.start();
  service.start();
  expect(vi.getTimerCount()).toBe(1);
  // The faked hour never passes, so this call comes from the tick that `start` makes right away.
  await eventually(() => runTask).toHaveBeenCalled();
  service.stop();
  service.stop();
  expect(vi.getTimerCount()).toBe(0);
  // The task wrote nothing, so there is no partial file to rename and no backup may appear.
  expect(existsSync(join(backupsDir, 'sessions-2025-01-01.db'))).toBe(false);
});
