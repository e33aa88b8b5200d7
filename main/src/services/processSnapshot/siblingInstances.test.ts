/*
 * Builds data directories in a temporary home, with instance records and mostly a database, and
 * asks createSiblingInstances which instances live and which worktrees they claim. Liveness, ages
 * and the clock are made up, while the files and databases are real.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/builders';
import { createSiblingInstances } from './siblingInstances';

const HOUR_MS = 3_600_000;

test('live instances are known by records as old as their processes, and claim their worktrees', async () => {
  const homeDir = temporaryFolder();
  const startedAt = new Date().toISOString();
  const dataDirectory = (name: string, pid: number, worktree?: string) => {
    const folder = join(homeDir, name);
    mkdirSync(join(folder, 'instances'), { recursive: true });
    writeFileSync(
      join(folder, 'instances', `${name}.json`),
      JSON.stringify({ instanceId: name, pid, startedAt }),
    );
    if (!worktree) return;
    const db = new Database(join(folder, 'sessions.db'));
    db.exec('CREATE TABLE sessions (worktree_path TEXT)');
    // Three rows, of which only the first names a worktree. The missing workflow_runs table must
    // count as empty, not as unreadable.
    db.prepare("INSERT INTO sessions VALUES (?), (''), (NULL)").run(worktree);
    db.close();
  };
  dataDirectory('.halvoran', 500, '/wt/self');
  dataDirectory('.halvoran_dev_dmg', 501, '/wt/release');
  dataDirectory('.halvoran_trial', 502, '/wt/trial');
  dataDirectory('.halvoran_recycled', 503, '/wt/recycled');
  dataDirectory('.halvoran_demo', 504);
  dataDirectory('.halvoran_dev', 505, '/wt/not-running');
  dataDirectory('.other', 506, '/wt/other');
  writeFileSync(join(homeDir, '.halvoran_trial/instances/torn.json'), '{"inst');

  const siblings = createSiblingInstances({
    selfDataDir: join(homeDir, '.halvoran'),
    homeDir,
    isPidAlive: (pid) => pid !== 505,
    // The recycled one was given to a process that started a minute ago, an hour after the record.
    readProcessAges: (pids) => new Map(pids.map((pid) => [pid, pid === 503 ? 60 : 7200])),
    // An age of 7200 seconds now means a start an hour before the record, which fits. An age of 60
    // means 59 minutes after it, beyond the 5 seconds allowed, so 503 is dropped.
    now: () => Date.now() + HOUR_MS,
  });
  expect([...(await siblings.liveMainPids())].sort()).toEqual([
    [501, '.halvoran_dev_dmg'],
    [502, '.halvoran_trial'],
    [504, '.halvoran_demo'],
  ]);
  const { claimedPaths, unreadableDataDirs } = await siblings.worktreeClaims();
  // .halvoran_dev does not run and claims by its folder name alone, while .halvoran_demo runs but
  // has no database.
  expect([...claimedPaths.keys()].sort()).toEqual(['/wt/not-running', '/wt/release', '/wt/trial']);
  expect(unreadableDataDirs).toEqual([]);

  // Databases are read anew at each call, so this shows even while the list of siblings is cached.
  writeFileSync(join(homeDir, '.halvoran_dev/sessions.db'), 'no database at all, but long enough to look at');
  expect((await siblings.worktreeClaims()).unreadableDataDirs).toEqual([join(homeDir, '.halvoran_dev')]);
});
