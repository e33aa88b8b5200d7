/*
 * Checks in the window what becomes of sessions, their tabs and their dialogs when they are cut
 * off, dismissed, closed or left. Apart from the last test, which uses agentAtWork, each one
 * writes a project with a session into a fresh database, closes it and starts the program on the
 * folder that holds it. From there the page is worked by keyboard and mouse, and most results are
 * awaited, since the window follows the program with a delay. Where a test pauses the program or
 * holds up git, it does so to act while a call is still open.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { eventually, gitProject, migratedDatabaseService, projectWithSession } from '../builders';
import { startApp } from '.';
import { agentAtWork } from './agentAtWork';
import { command } from './command';

test('a session that was cut off rests after the start, and shows live how its worktree stands', async () => {
  const { path, write, commit } = await gitProject();
  const records = migratedDatabaseService();
  const { name: file } = records.getDb();
  // The project's own folder serves as the session's worktree, so write and commit below change
  // exactly what the session watches.
  const { session } = projectWithSession(records.getDb(), { path, session: { worktree_path: path } });
  // This is the state that a program leaves behind when it ends in the middle of a turn.
  records.updateSession(session.id, { status: 'running' });
  records.close();

  const app = await startApp({ dataDirectory: dirname(file) });
  // Each report is added to the list and the list is compared as a whole, so a repeated or
  // superfluous report fails the test, not just a wrong last one.
  const states: string[] = [];
  app.rpc.halvoran.gitStatus.onChanged.subscribe(undefined, {
    onData: ({ status }) => void states.push(status.state),
  });
  await app.page.getByText('was cut off').waitFor();
  await eventually(() => states).toEqual(['clean']);
  write('README.md', '# Better\n');
  await eventually(() => states).toEqual(['clean', 'modified']);
  // Watching the files of the worktree would therefore not be enough to get from modified back to
  // clean.
  await commit('Better'); // changes no file
  await eventually(() => states).toEqual(['clean', 'modified', 'clean']);
  // The program has to be gone before the file is read, so that its last writes are in it.
  expect(await app.quit()).toBe(0);

  const db = new Database(file, { readonly: true });
  // The row was written as "running" above, so the program itself has put it to rest.
  expect(db.prepare('SELECT status FROM sessions').pluck().get()).toBe('stopped');
  db.close();
});

test('a session that was dismissed by mistake is open again after Ctrl+Z', async () => {
  const records = migratedDatabaseService();
  const { name: file } = records.getDb();
  const { path } = await gitProject();
  const { session } = projectWithSession(records.getDb(), { path, session: { worktree_path: path } });
  records.close();
  const { page } = await startApp({ dataDirectory: dirname(file) });
  // The name also stands in the navigation; the level picks out the title of the open session.
  const title = page.getByRole('heading', { name: session.name, level: 1 });
  await page.getByRole('navigation', { name: 'Sessions' }).getByText(session.name).click();
  await title.waitFor();
  await command(page, 'Dismiss session');
  // Without this wait the last line could find the title that has not yet gone, and pass with no
  // undo at all.
  await title.waitFor({ state: 'hidden' });
  await page.keyboard.press('Control+z');
  await title.waitFor();
});

test('a dialog that was closed while its call was under way leaves the next one open', async () => {
  const records = migratedDatabaseService();
  const { name: file } = records.getDb();
  const { path } = await gitProject();
  const { session } = projectWithSession(records.getDb(), { path, session: { worktree_path: path } });
  records.close();
  const app = await startApp({ dataDirectory: dirname(file) });
  const { page } = app;
  // The locator stands for whichever rename dialog is open, so it serves for the first and for the
  // second.
  const dialog = page.getByRole('dialog', { name: 'Rename the session' });
  const more = page.getByRole('button', { name: 'More', exact: true });
  const rename = async (name: string) => {
    await more.click();
    await page.getByRole('menuitem', { name: 'Rename' }).click();
    await dialog.getByRole('textbox').fill(name);
  };
  await page.getByRole('navigation', { name: 'Sessions' }).getByText(session.name).click();
  await more.waitFor();
  // While the program is paused, the first rename stays unanswered. That leaves time to close its
  // dialog and open and fill another before the answer arrives.
  app.pause();
  await rename('Tea');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'hidden' });
  await rename('Teas');
  app.goOn();
  // The new title shows that the first answer has reached the page. Before that, an open dialog
  // would prove nothing.
  await page.locator('h1', { hasText: 'Tea' }).waitFor();
  // Reading the field also fails when the dialog has been closed, and the value shows that its
  // text was not replaced either.
  expect(await dialog.getByRole('textbox').inputValue()).toBe('Teas');
});

test('turning to another project leaves its neighbour, and what was open there is found again', async () => {
  const records = migratedDatabaseService();
  const { name: file } = records.getDb();
  const [{ path }, { path: otherPath }] = [await gitProject(), await gitProject()];
  const { project, session } = projectWithSession(records.getDb(), {
    path,
    session: { worktree_path: path },
  });
  records.createProject('Kitchen', otherPath);
  records.close();
  const { page } = await startApp({ dataDirectory: dirname(file) });
  // The button bears the name of the current project, so one has to say where one comes from as
  // well as where one goes.
  const turnTo = async (from: string, to: string) => {
    await page.getByRole('button', { name: from, exact: true }).click();
    await page.getByRole('menuitem', { name: to, exact: true }).click();
  };
  const title = page.getByRole('heading', { name: session.name, level: 1 });
  await page.getByRole('navigation', { name: 'Sessions' }).getByText(session.name).click();
  await title.waitFor();
  await turnTo(project.name, 'Kitchen');
  // The second project has no session, so a title that stayed here would belong to the first.
  await page.getByText('Nothing is open').waitFor();
  await turnTo('Kitchen', project.name);
  await title.waitFor();
});

test('a tab that is closed gives its place to its neighbour, and those of the session itself stay', async () => {
  const records = migratedDatabaseService();
  const { name: file } = records.getDb();
  const { path } = await gitProject();
  const { session } = projectWithSession(records.getDb(), { path, session: { worktree_path: path } });
  records.close();
  const { page } = await startApp({ dataDirectory: dirname(file) });
  await page.getByRole('navigation', { name: 'Sessions' }).getByText(session.name).click();
  const tabs = page.getByRole('tab');
  const open = page.getByRole('tab', { selected: true });
  await eventually(() => tabs.count()).toBe(3); // the chat, the diff, the files
  // Each press opens one terminal, which takes the tabs from three to four and then to five.
  for (const count of [4, 5]) {
    await page.keyboard.press('Control+Shift+Backquote');
    await eventually(() => tabs.count()).toBe(count);
    // Earlier terminals stay in the document, so the visible input is awaited. It shows that the
    // new terminal is ready before the next key is pressed.
    await page.locator('.xterm-helper-textarea').locator('visible=true').waitFor();
  }
  // The chat and the diff are skipped. What remains is the last of the session's own tabs and the
  // two terminals in the order they were opened.
  const [, , files, first, second] = await tabs.allInnerTexts();
  await eventually(() => open.innerText()).toBe(second);
  await page.getByRole('button', { name: `Close “${second}”` }).click();
  await eventually(() => tabs.allInnerTexts()).not.toContain(second);
  // The place goes to the tab on the left: from the second terminal to the first, and after the
  // next closing to the files.
  expect(await open.innerText()).toBe(first);
  await open.press('Delete');
  await eventually(() => tabs.count()).toBe(3);
  expect(await open.innerText()).toBe(files);
  // The key goes to whatever has the focus and not to a named tab. If that is the files tab,
  // nothing may close, and the count stays at three.
  await page.keyboard.press('Delete'); // the focus went along
  expect(await tabs.count()).toBe(3);
  expect(await page.getByRole('button', { name: /^Close “/ }).count()).toBe(0);
});

test('what a session was to begin with is there again when the page ends before an agent has it', async () => {
  const { page, projectPath } = await agentAtWork(() => 'Sown.');
  const hook = join(projectPath, '.git/hooks/post-checkout'); // runs while the session's worktree is made
  // The hook waits for as long as its own file exists, so the session stays half made until the
  // test deletes it. It has to be executable, because git passes over hooks that are not.
  writeFileSync(hook, `#!/bin/sh\nwhile [ -e '${hook}' ]; do sleep 0.1; done\n`, { mode: 0o755 });
  const words = page.getByRole('dialog', { name: 'Start something new' }).getByRole('textbox').first();
  await page.keyboard.press('Control+n');
  await words.fill('Sow the tea');
  await page.keyboard.press('Enter');
  // The closed dialog means that the page has accepted the words. The reload then comes while the
  // worktree is still being made, before an agent could have them.
  await words.waitFor({ state: 'hidden' });
  await page.reload();
  await page.getByRole('button', { name: 'Start something new' }).first().waitFor();
  await page.keyboard.press('Control+n');
  await eventually(() => words.inputValue()).toBe('Sow the tea');
  // Deleting the hook ends its loop, so that git does not go on waiting.
  rmSync(hook);
});
