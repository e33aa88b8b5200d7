/** Whether the window stands still while a large database is backed up, and how large the backups get. */
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { build } from 'esbuild';
import { DatabaseService } from '../main/src/database/database';
import { makeLoggerLike } from '../main/src/orchestrator/loggerLike';
import { runSnapshotWorker } from '../main/src/services/backups/databaseBackupTask';
import { DatabaseBackupService } from '../main/src/services/databaseBackupService';
import { report } from './tools/measure';

const EVENTS_OF_A_DAY = 100_000;
/**
 * The text alone has 38 * 24 = 912 characters, so a day of 100,000 events adds more than 90 MB,
 * and the six days of measureStall more than 540 MB.
 */
const EVENT = JSON.stringify({
  type: 'assistant',
  text: 'Reading the tests before I change it. '.repeat(24),
});
/**
 * Packages stay outside the bundle and are looked up from where the file lies, so it has to be
 * somewhere below the project's node_modules.
 */
const worker = join(process.cwd(), 'node_modules/.cache/halvoran/benchBackupWorker.mjs');

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const service = new DatabaseService(join(folder, 'sessions.db'));
try {
  await build({
    entryPoints: ['main/src/services/databaseBackupWorker.ts'],
    outfile: worker,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  });
  service.initialize();
  // The order counts: measureGrowth adds its seven days to the six from here and finally deletes
  // all events.
  await measureStall();
  await measureGrowth();
} finally {
  service.close();
  for (const path of [folder, worker]) rmSync(path, { recursive: true, force: true });
}

async function measureStall(): Promise<void> {
  for (let day = 0; day < 6; day += 1) addEvents();
  const sizeMb = Math.round(statSync(service.getDb().name).size / 1e6);
  // Even an idle process is sometimes late. What a quiet minute shows is added to the allowance:
  // with 12 ms idle, the backup may cause 112 ms.
  const idle = await longestDelay(() => wait(60_000));
  const backup = await longestDelay(() => backUp('stall', 1));
  report(
    `longest delay while ${sizeMb} MB are backed up, against an idle minute and 100 ms`,
    backup,
    idle + 100,
    1,
  );
}

async function measureGrowth(): Promise<void> {
  for (let day = 1; day <= 7; day += 1) {
    addEvents();
    // The backups of all seven days go to the same folder, so that each run finds those of the
    // days before.
    await backUp('growth', day);
  }
  const newest = statSync(join(folder, 'growth/sessions-2025-01-07.db')).size;
  // VACUUM gives the space of the deleted rows back, and the checkpoint moves what is still in the
  // write-ahead log into the main file. Without both, the size read next would not be that of a
  // database without events.
  service.getDb().exec('DELETE FROM raw_events; VACUUM; PRAGMA wal_checkpoint(TRUNCATE)');
  const withoutEvents = statSync(service.getDb().name).size;
  report(
    'the seventh backup, against a database without events',
    newest / 1e6,
    withoutEvents / 1e6,
    1.2,
    'MB',
  );
}

function addEvents(): void {
  const db = service.getDb();
  db.pragma('foreign_keys = OFF'); // the run itself does not matter here
  const insert = db.prepare(
    "INSERT INTO raw_events (run_id, event_type, payload_json) VALUES (?, 'assistant', ?)",
  );
  db.transaction(() => {
    // The events are spread evenly over 50 runs, run-0 to run-49, with 2,000 for each.
    for (let event = 0; event < EVENTS_OF_A_DAY; event += 1) insert.run(`run-${event % 50}`, EVENT);
  })();
}

async function backUp(name: string, day: number): Promise<void> {
  const backups = new DatabaseBackupService({
    db: service.getDb(),
    backupsDir: join(folder, name),
    runTask: (task) => runSnapshotWorker(worker, task),
    logger: makeLoggerLike(),
    // The clock is set by hand, so seven days pass in one go. Months count from zero, so day 7 is
    // the seventh of January, as in the file name that measureGrowth reads.
    now: () => new Date(2025, 0, day),
  });
  await backups.tick();
}

async function longestDelay(work: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 5 });
  delay.enable();
  await work();
  delay.disable();
  // The longest single delay counts, not the mean, since one long pause is what a person notices.
  // Nanoseconds become milliseconds.
  return delay.max / 1e6;
}
