/*
 * Checks both ways back to a backup: chosen by the user in the settings, and offered at a start
 * whose data is damaged. Each test begins with a program that has already listed its first backup,
 * then alters the database file behind its back. The session's name tells which data is in place:
 * 'fix-login' stands in the backup.
 */
import { readdirSync, readFileSync, rmSync, statSync, truncateSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { eventually, isRunning, migratedDatabaseService, projectWithSession } from '../builders';
import { startApp } from '.';
import { axeFaults } from './axeFaults';

/** The data of a user with one session, which the first start has backed up. */
async function backedUpData() {
  const database = migratedDatabaseService();
  const file = database.getDb().name;
  projectWithSession(database.getDb(), { session: { id: 's', name: 'fix-login' } });
  // Closed before the program opens the same file.
  database.close();
  const app = await startApp({ dataDirectory: dirname(file) });
  const holds = { projects: 1, sessions: 1, latestSession: 'fix-login' };
  // Later steps need a finished backup, so the start alone is not enough.
  await eventually(() => app.rpc.halvoran.backups.list.query()).toMatchObject([{ holds }]);
  return { app, file, dataDirectory: dirname(file) };
}

function sessionNames(file: string): unknown[] {
  // Without `fileMustExist` a missing file would be created empty, and the query would fail for a
  // misleading reason.
  const db = new Database(file, { fileMustExist: true });
  const names = db.prepare('SELECT name FROM sessions').pluck().all();
  db.close();
  return names;
}

/** Ends the program that followed the last one by itself. */
async function quitNextProgram(dataDirectory: string) {
  const folder = join(dataDirectory, 'instances');
  // Each file in the folder names a process; those that no longer run are left out.
  const pids = () =>
    readdirSync(folder)
      .map((name) => Number(JSON.parse(readFileSync(join(folder, name), 'utf8')).pid))
      .filter(isRunning);
  await eventually(() => pids().length).toBe(1);
  const [pid = 0] = pids();
  // The signal waits until the browser of the new program has written its port.
  await eventually(() =>
    readFileSync(join(dataDirectory, 'browser/DevToolsActivePort'), 'utf8'),
  ).toBeTruthy();
  process.kill(pid, 'SIGINT');
  await eventually(() => isRunning(pid)).toBe(false);
}

test('the user goes back to a day, and finds the program as it was then', async () => {
  const { app, file, dataDirectory } = await backedUpData();
  const change = new Database(file);
  // After this, 'fix-login' can only come back from the backup.
  change.exec("UPDATE sessions SET name = 'spoilt'");
  change.close();
  const { page } = app;
  await page.getByText('Nothing is open').waitFor();
  await page.keyboard.press('Control+,');
  await page.getByRole('button', { name: 'Updates and backups' }).click();
  // The page is judged once the backup is shown, not while the list is still loading.
  await page.getByRole('button', { name: 'Go back to it' }).waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Go back to it' }).click();
  await page.getByRole('button', { name: 'Restart with it' }).click();
  await eventually(() => sessionNames(file)).toEqual(['fix-login']);
  await quitNextProgram(dataDirectory);
});

// The first value fills the title, the second does the damage. An SQLite file consists of whole
// pages of at least 512 bytes, so half its size is a whole number, as `truncateSync` needs.
test.each([
  ['gone', rmSync],
  ['cut in half', (file: string) => truncateSync(file, statSync(file).size / 2)],
])('a start whose data is %s offers the latest backup', async (_, spoil) => {
  const { app, file, dataDirectory } = await backedUpData();
  // The program must have let go of the file before it is damaged.
  await app.quit();
  spoil(file);
  const next = await startApp({ dataDirectory, firstAnswer: 'Open the backup' });
  await next.quit();
  expect(sessionNames(file)).toEqual(['fix-login']);
});
