/*
 * Checks what becomes of a worktree when its session is dismissed and the removal is slow, is cut
 * short by quitting, or fails. The tests prepare a database with one session, close it, and start
 * the application on the same folder. Where the removal must misbehave, gitWith puts a script in
 * front of the real git by way of PATH.
 */
import { chmodSync, existsSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../builders';
import { workspace } from '../builders/workspace';
import { startApp } from '.';
import { axeFaults } from './axeFaults';
import { command } from './command';

/** A git that does something else before it removes a worktree. */
function gitWith(deed: string): Record<string, string> {
  const folder = temporaryFolder();
  const git = join(folder, 'git');
  const removal = `case "$*" in *"worktree remove"*) ${deed} ;; esac`;
  // The real git is started with the PATH of the test. With the one the application gets, the
  // script would find itself again.
  writeFileSync(git, `#!/bin/sh\n${removal}\nPATH='${process.env.PATH}' exec git "$@"\n`);
  chmodSync(git, 0o755);
  return { PATH: `${folder}:${process.env.PATH}`, SHELL: '/bin/false' }; // which tells no other PATH
}

async function dataWithSession() {
  const { databaseService, addSession } = await workspace();
  const { id, worktreePath } = await addSession('fix-login');
  const dataDirectory = dirname(databaseService.getDb().name);
  // The database is closed before the application opens the same file.
  databaseService.close();
  return { id, worktreePath, dataDirectory };
}

test('a window that closes while a session is cleaned up asks, and the next start ends what was cut off', async () => {
  const { id, worktreePath, dataDirectory } = await dataWithSession();
  // If the sleep is killed, the script exits with 1 and never reaches the real removal. The
  // worktree is thus sure to be left for the next start.
  const app = await startApp({ dataDirectory, env: gitWith('sleep 20 || exit 1') });
  const { page } = app;
  // Playwright dismisses dialogs by itself unless somebody listens, so an empty listener is needed
  // to leave this one alone.
  page.on('dialog', () => {}); // the program answers it
  await page.getByText('fix-login').first().click(); // the browser asks no page that nobody has used
  await page.evaluate((sessionId) => window.desktopApi.sessions.delete(sessionId), id);
  await page.close({ runBeforeUnload: true });
  await page.getByText('Archived sessions are still being cleaned up.').waitFor();
  await page.getByRole('button', { name: 'Quit anyway' }).click();
  expect(await app.ended()).toBe(0);
  expect(existsSync(worktreePath)).toBe(true);

  // Started with the ordinary git and without any action in the window, so the program must take
  // up the removal by itself.
  await startApp({ dataDirectory });
  await expect.poll(() => existsSync(worktreePath), { timeout: 20_000 }).toBe(false);
});

test('a session that is dismissed right before the window closes is gone with its worktree', async () => {
  const { worktreePath, dataDirectory } = await dataWithSession();
  const app = await startApp({ dataDirectory });
  const { page } = app;
  await page.getByText('fix-login').first().click();
  await page.getByRole('heading', { name: 'fix-login', level: 1 }).waitFor();
  await command(page, 'Dismiss session');
  await page.getByText('is dismissed').first().waitFor();
  await page.close({ runBeforeUnload: true });
  expect(await app.ended()).toBe(0);
  // Checked without polling, since the worktree has to be gone by the time the program has ended.
  expect(existsSync(worktreePath)).toBe(false);
});

test('a session whose worktree stays says why, and where that can be seen to', async () => {
  const { dataDirectory } = await dataWithSession();
  // The two seconds leave time to see the notice that the cleaning up goes on. After that the
  // words on stderr are what the window must show as the reason.
  const { page } = await startApp({
    dataDirectory,
    env: gitWith('sleep 2; echo "It is a mount point" >&2; exit 1'),
  });
  await page.getByText('fix-login').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Dismiss session' }).click();
  await page.getByText('Cleaning up after “fix-login”').waitFor();
  await page.getByText('Something is left of “fix-login”').waitFor();
  await page.getByText('It is a mount point').waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Left over' }).click();
  await page.getByRole('heading', { name: 'Machines', level: 1 }).waitFor();
});
