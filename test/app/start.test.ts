/*
 * Starts the built program under ordinary and adverse conditions, ends it by quitting or killing,
 * and checks the window, the data folder and the processes that remain. Tests that start twice on
 * one folder end the first program before the next start, except the one about two programs on the
 * same data. Where a session is needed, workspace writes it to a database that is closed before
 * the program opens it. Other tests set up an obstacle first, such as a login shell that hangs,
 * and some interrupt the page while it loads.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { builtProgram } from '../build';
import { eventually, temporaryFolder } from '../builders';
import { workspace } from '../builders/workspace';
import { type RunningApp, startApp } from '.';
import { axeFaults } from './axeFaults';

const theme = ({ page }: RunningApp) => page.evaluate(() => document.documentElement.className);

/**
 * Handing the app back lets a test start, quit and pick out the data folder in one expression,
 * when all it needs is the data of a finished first start.
 */
async function quitAtOnce(app: RunningApp): Promise<RunningApp> {
  await app.quit();
  return app;
}

test('the program opens its window, answers the page and quits', async () => {
  const app = await startApp();
  expect(await app.page.title()).toBe('Halvoran');
  await app.page.getByRole('dialog', { name: 'First steps' }).waitFor();
  expect(await app.rpc.halvoran.health.mcpServer.query()).toEqual({ status: 'running', restartAttempts: 0 });
  expect(await app.quit()).toBe(0);
  const left = readdirSync(app.dataDirectory);
  expect(left).not.toContain('sessions.db-wal'); // the file alone has all the work
  // The mask keeps the rights of the group and of others. A file with mode 600 gives 0 and is
  // dropped; one with 644 gives 44 and is named in the failure.
  const openToOthers = left.filter((name) => statSync(join(app.dataDirectory, name)).mode & 0o077);
  expect(openToOthers).toEqual([]);
});

test('the window opens while the login shell still starts, and programs wait for its PATH', async () => {
  const home = temporaryFolder();
  const git = join(home, 'tools/git');
  mkdirSync(dirname(git));
  // The script sets its own PATH before it calls git, so it finds the system's git. With the PATH
  // from .bashrc it would call itself without end.
  writeFileSync(git, '#!/bin/sh\nPATH=/usr/bin:/bin exec git "$@"\n', { mode: 0o755 });
  const waiting = `while [ ! -e ~/go ]; do sleep 0.05; done`;
  // The shell stays here until the file "go" appears, and only then puts the folder of the script
  // above in front of its PATH.
  writeFileSync(join(home, '.bashrc'), `${waiting}\nexport PATH="${dirname(git)}:$PATH"\n`);

  const app = await startApp({ env: { HOME: home, SHELL: '/bin/bash' } });
  await app.page.getByRole('dialog', { name: 'First steps' }).waitFor();
  // Deliberately not awaited: the question is asked while the shell still hangs, and has to stay
  // open until the PATH is known.
  const looking = app.rpc.halvoran.gitPrerequisite.detect.query({ refresh: false });
  // Another question is answered in the meantime, so the waiting holds up just what needs the
  // PATH.
  expect(await app.rpc.halvoran.health.mcpServer.query()).toMatchObject({ status: 'running' });
  writeFileSync(join(home, 'go'), '');
  // The path is that of the script, which can be found only with the PATH from .bashrc. An answer
  // given too early would name another git or none.
  expect((await looking).binary.path).toBe(git);
});

test('a window says when new agents could not call back', async () => {
  const app = await startApp();
  const { page, dataDirectory } = app;
  await page.getByRole('dialog', { name: 'First steps' }).waitFor();
  // The program keeps running, but the file through which agents would connect is gone.
  rmSync(join(dataDirectory, 'sockets/orch.sock'));
  await page.evaluate(() => window.dispatchEvent(new Event('focus'))); // or it looks within a minute
  await page.getByText('New agents cannot reach Halvoran.').waitFor();
  expect(await axeFaults(page)).toEqual([]);
});

test('the next start shows the window and the page as the user left them', async () => {
  const app = await startApp();
  const { dataDirectory, page } = app;
  expect(await theme(app)).toBe('paper');
  await page.evaluate(() => localStorage.setItem('theme', 'dark'));
  const devTools = await page.context().newCDPSession(page);
  // The size is set through the browser's own protocol, because it concerns the real window and
  // not just the area that a page is given.
  const { windowId } = await devTools.send('Browser.getWindowForTarget');
  await devTools.send('Browser.setWindowBounds', { windowId, bounds: { width: 900, height: 650 } });
  const saved = () => readFileSync(join(dataDirectory, 'window-state.json'), 'utf8');
  // The size is written some time after the change, so quitting at once could lose it.
  await eventually(saved).toContain('900');
  await app.quit();

  const next = await startApp({ dataDirectory });
  expect(await theme(next)).toBe('dark');
  // The size was set for the window and is read inside the page, so the test also counts on no
  // frame taking up room within it.
  expect(await next.page.evaluate(() => [innerWidth, innerHeight])).toEqual([900, 650]);
});

test('what the page shows before its script has run stays in its place', async () => {
  const { databaseService, addSession } = await workspace();
  await addSession('fix-login');
  const { name } = databaseService.getDb();
  databaseService.close();
  const { page } = await startApp({ dataDirectory: dirname(name) });
  const places = () =>
    page.evaluate(() =>
      ['.start > .grow', '.place:nth-child(3)', '.sheet', '.aside'].map((part) => {
        // A missing part throws here instead of being compared. The right edge is kept for the
        // sheet alone; the other parts have false in its place.
        const { x, y, right } = document.querySelector(part)!.getBoundingClientRect();
        return { part, x, y, right: part === '.sheet' && right };
      }),
    );
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('fix-login').click();
  await page.getByRole('tab', { name: 'Diff' }).waitFor();
  const drawn = await places();

  // Without its script the reloaded page remains as the HTML and the styles draw it. Comparing it
  // with the places measured before shows whether anything would jump when the script runs.
  await page.route('**/index-*.js', (route) => route.abort());
  await page.reload();
  expect(await places()).toEqual(drawn);
});

test('what is typed before the page is there goes into the field that it opens', async () => {
  const { databaseService, addSession } = await workspace();
  await addSession('fix-login');
  const { name } = databaseService.getDb();
  databaseService.close();
  const { page } = await startApp({ dataDirectory: dirname(name) });
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('fix-login').click();
  const field = page.getByPlaceholder(/^Message/);
  await field.fill('Tea');
  const reloadAnd = async (type: () => Promise<void>) => {
    // The request for the script is held until the typing is done, so the keys fall into the time
    // when the page is drawn but cannot react. It applies to one request, so each reload has to
    // set it up anew.
    await page.route('**/index-*.js', (route) => type().then(() => route.continue()), { times: 1 });
    await page.reload();
  };
  await reloadAnd(() => page.keyboard.type(' or 2 coffees'));
  // The draft "Tea" has outlived the reload, and the early keys are added behind it instead of
  // replacing it.
  await eventually(() => field.inputValue()).toBe('Tea or 2 coffees');

  // Both the shortcut and the word come before the script. The shortcut has to take effect first,
  // or "Bake" would end up in the message field.
  await reloadAnd(async () => {
    await page.keyboard.press('Control+n');
    await page.keyboard.type('Bake');
  });
  const wish = page.getByRole('dialog').getByRole('textbox');
  await eventually(() => wish.inputValue()).toBe('Bake');
  await wish.fill('');

  await page.keyboard.press('Escape');
  const openTab = (name: string) => page.getByRole('tab', { name }).click();
  await openTab('Diff');
  // The diff has no field to type in, so these keys have no destination.
  await reloadAnd(() => page.keyboard.type('nothing here takes this'));
  await page.getByText('Nothing has changed').waitFor();
  await page.keyboard.press('Control+Shift+c'); // a new conversation
  await eventually(() => field.evaluate((element) => element === document.activeElement)).toBe(true);
  // The field opened later is empty, so keys without a destination were dropped and not kept for
  // the next field that appears.
  expect(await field.inputValue()).toBe('');
});

test('a message that a hanging program did not take before it was killed is back in its field, with its files', async () => {
  const { databaseService, addSession } = await workspace();
  await addSession('fix-login');
  const { name } = databaseService.getDb();
  databaseService.close();
  // Used before and after the kill, so both programs open the same session on the same data.
  const start = async () => {
    const app = await startApp({ dataDirectory: dirname(name) });
    await app.page.getByRole('navigation', { name: 'Sessions' }).getByText('fix-login').click();
    return { app, field: app.page.getByPlaceholder(/^Message/) };
  };
  const { app, field } = await start();
  await field.fill('Tea');
  await app.page
    .locator('.screen:not([hidden]) input[type=file]')
    .setInputFiles({ name: 'pot.png', mimeType: 'image/png', buffer: Buffer.from('pot') });
  // The picture has to be attached before the pause, since the program answers nothing after it.
  await app.page.getByText('pasted picture').waitFor();
  app.pause();
  await field.press('Enter');
  // The field empties although the program has not taken the message. From here until the restart
  // the text is to be seen nowhere, which is the moment the test is about.
  await eventually(() => field.inputValue()).toBe('');
  // A kill gives the program no chance to store anything on its way out.
  await app.kill();
  const next = await start();
  expect(await next.field.inputValue()).toBe('Tea');
  await next.app.page.getByText('pasted picture').waitFor();
});

test('nothing flashes up before the first steps', async () => {
  const { page } = await startApp();
  const firstSteps = page.getByRole('dialog', { name: 'First steps' });
  // Such a script runs in pages loaded after it was added, and before their own scripts. Hence the
  // reload, which makes it watch from the beginning.
  await page.addInitScript(() => {
    const look = () => {
      // This comes first because the rail may well show once the first steps are there; only what
      // is seen before them counts. It also ends the watching.
      if (document.querySelector('.welcome')) return;
      // The option makes an element with visibility: hidden count as not visible; otherwise one
      // that merely takes up space would be reported.
      if (document.querySelector('.rail')?.checkVisibility({ visibilityProperty: true })) {
        document.documentElement.dataset.flashed = 'yes';
      }
      requestAnimationFrame(look);
    };
    look();
  });
  await page.reload();
  await firstSteps.waitFor();
  // The mark is an attribute that stays once it is set, so a flash of a single observed frame is
  // still found here.
  expect(await page.locator('html').getAttribute('data-flashed')).toBe(null);
});

test('a second start on the same data leaves it to the first', async () => {
  const { dataDirectory } = await startApp();
  // The first program is left running on purpose, as the refusal depends on it.
  await expect(startApp({ dataDirectory })).rejects.toThrow('runs on this data directory already');
});

test('the window and a login shell that hangs end with the program, even when that is killed', async () => {
  const home = temporaryFolder();
  const lock = join(home, 'lock');
  // The lock file exists for as long as the shell lives: it is made at the start and removed when
  // the terminal hangs up. The trap is set before the file is made, so there is no moment when the
  // lock could be left behind.
  writeFileSync(
    join(home, '.bashrc'),
    `trap 'rm ~/lock; exit' HUP; touch ~/lock\nwhile :; do sleep 0.05; done\n`,
  );
  const app = await startApp({ env: { HOME: home, SHELL: '/bin/bash' } });
  // The browser writes its port into the first line of this file, which makes it reachable without
  // the program.
  const [port] = readFileSync(join(app.dataDirectory, 'browser/DevToolsActivePort'), 'utf8').split('\n');
  // A refused connection counts as false, so the browser's end is a plain value to wait for and
  // not an error.
  const isThere = () => fetch(`http://127.0.0.1:${port}/json/version`).then(Boolean, () => false);
  // Both have to be there before the kill, or their absence afterwards would mean nothing.
  expect([await isThere(), existsSync(lock)]).toEqual([true, true]);
  await app.kill();
  await eventually(isThere).toBe(false);
  await eventually(() => existsSync(lock)).toBe(false);
});

test('a page that crashes comes back and reaches the program again', async () => {
  const app = await startApp();
  const { page } = app;
  // Opened before the crash and used after it as well, to ask the page that comes back.
  const devTools = await page.context().newCDPSession(page);
  devTools.send('Page.crash').catch(() => {}); // nobody is left to answer
  await eventually(() => app.output).toContain("The page's process is gone (crashed)");
  const expression = `desktopBridge.invoke('projects:refresh-git-status', {}).then(() => 'answered')`;
  // While the bridge is missing, the evaluation yields an error object without a value, so this
  // gives undefined and the question is put again until the page has its connection.
  const ask = async () => {
    const { result } = await devTools.send('Runtime.evaluate', { expression, awaitPromise: true });
    return result.value;
  };
  await eventually(ask).toBe('answered');
});

test('data of a newer version stays as it is until the user opens it anyway', async () => {
  const { dataDirectory } = await quitAtOnce(await startApp());
  const file = join(dataDirectory, 'sessions.db');
  const db = new Database(file);
  // The number stands far above what the program's own schema has, so the data looks as if a newer
  // version had written it.
  db.pragma('user_version = 9999');
  db.close();
  // Read after the database is closed, so that the changed version is part of the bytes that have
  // to stay the same.
  const before = readFileSync(file);

  await expect(startApp({ dataDirectory, firstAnswer: 'Quit' })).rejects.toThrow(/Ctrl-C quits it\.\n$/); // and no fault after it
  // Compares each byte, so even a harmless-looking write before the user's answer would be
  // noticed.
  expect(readFileSync(file).equals(before)).toBe(true);
  const app = await startApp({ dataDirectory, firstAnswer: 'Open Anyway' });
  expect(await app.page.title()).toBe('Halvoran');
});

test('a start that cannot write to its data folder says so and fails', async () => {
  const dataDirectory = join(temporaryFolder(), 'a-file/data');
  // The parent of the data folder is an ordinary file, so the folder cannot be made, whatever
  // rights the user running the test has.
  writeFileSync(dirname(dataDirectory), '');
  // The program is run directly and to its end, because the exit status and the error output are
  // what counts here. It is given just the two variables named, so other settings from the
  // surrounding shell cannot change the outcome.
  const { status, stderr } = spawnSync(process.execPath, [join(await builtProgram(), 'main/index.js')], {
    env: { PATH: process.env.PATH, HALVORAN_DIR: dataDirectory },
    encoding: 'utf8',
  });
  expect([status, stderr]).toEqual([1, expect.stringContaining(`the data folder ${dataDirectory}`)]);
});
