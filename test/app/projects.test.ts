/*
 * Runs the built program against real git repositories in temporary folders and checks what it
 * tells about projects and sessions. Two ways lead in: the bridge on the page's `window`, called
 * inside `page.evaluate`, and the `rpc` client. Where a test needs data from before the start, it
 * writes it through its own database service, closes that, and hands the folder of the database
 * file to `startApp`, so that the program opens the same records. What the program does in its own
 * time is polled with `eventually` or awaited as text on the page.
 */
import { existsSync, readFileSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually, gitProject, migratedDatabaseService } from '../builders';
import { workspace } from '../builders/workspace';
import { startApp } from '.';

test('a repository becomes a project, and shows its branches', async () => {
  const { path, git } = await gitProject();
  await git(['branch', 'later']);
  const { page } = await startApp();
  const seen = await page.evaluate(async (folder) => {
    const { projects } = window.desktopApi;
    // Comes before the valid call, so that `getAll` below also proves that a refused path leaves
    // no record: the list must hold exactly one project.
    const refused = await projects.create({ name: 'Shop', path: `${folder}/gone` });
    const added = await projects.create({ name: 'Shop', path: folder });
    // Falls back to 0 if the project was not added, so the script still runs to its end and the
    // comparison below shows the whole answer instead of a thrown error.
    const id = (added.success && added.data?.id) || 0;
    return {
      refused,
      branches: await projects.listBranches(id),
      all: await projects.getAll(),
      expanded: await window.desktopApi.uiState.getExpanded(),
    };
  }, path);
  expect(seen).toMatchObject({
    refused: { success: false, error: `There is no folder at ${path}/gone` },
    branches: { data: [{ name: 'main', isCurrent: true }, { name: 'later' }] },
    all: { data: [{ name: 'Shop', path, established_repo: false }] },
    expanded: { data: { expandedProjects: [] } },
  });
});

test("a session's work is read, committed and landed, and then the session goes", async () => {
  const { repository, databaseService, addSession } = await workspace();
  const { id: sessionId, worktreePath } = await addSession('fix-login');
  // The path is taken from the open database, and the connection is closed before the program
  // starts on the same file.
  const dataDirectory = dirname(databaseService.getDb().name);
  databaseService.close();
  const { rpc, page } = await startApp({ dataDirectory });
  const { sessionGit, sessions, workspaceFiles } = rpc.halvoran;

  const changes: unknown[] = [];
  const watch = sessionGit.onWorktreeChanged.subscribe(
    { sessionId },
    { onData: (event) => changes.push(event) },
  );
  // The file is written anew at each attempt, as a single write could come before the watch has
  // begun. The time in its text makes each version differ from the last. Attempts lie two seconds
  // apart because writing more often would keep the files from resting, and then no event would
  // come.
  await expect
    .poll(
      () => {
        repository.write('src/login.ts', `// ${Date.now()}\n`, worktreePath);
        return changes;
      },
      { interval: 2000, timeout: 15_000 }, // the watch waits until the files rest
    )
    .toContainEqual({ sessionId });
  watch.unsubscribe();

  // The file is found before it is committed, so the search covers untracked files as well.
  expect(await workspaceFiles.search.query({ sessionId, query: 'login' })).toMatchObject({
    files: [{ path: 'src/login.ts' }],
  });
  // A directory that climbs out of the worktree has to be refused as a failure, not merely
  // answered with no matches.
  expect(
    await workspaceFiles.search.query({ sessionId, query: 'passwd', directory: '../../../../etc' }),
  ).toMatchObject({
    success: false,
    files: [],
  });
  // One addition, however often the poll above rewrote the file: each write replaced its single
  // line.
  expect(await sessionGit.getCombinedDiff.query({ sessionId })).toMatchObject({
    data: { changedFiles: ['src/login.ts'], stats: { additions: 1 } },
  });
  const commitMessage = 'Fix the login';
  // Landing is refused while `src/login.ts` is uncommitted. The same call succeeds after the
  // commit below, so the open work is what made the difference.
  expect(await sessionGit.squashAndRebaseToMain.mutate({ sessionId, commitMessage })).toMatchObject({
    success: false,
  });
  expect(await sessionGit.commit.mutate({ sessionId, commitMessage: 'wip' })).toEqual({ success: true });
  expect(await sessionGit.squashAndRebaseToMain.mutate({ sessionId, commitMessage })).toEqual({
    success: true,
  });
  // The message `wip` is absent: the session's commit was squashed into one that bears the
  // landing's message, on top of the first commit. The file is then read from the main checkout,
  // which shows that its working files moved along with the branch.
  expect(await repository.git(['log', '--format=%s'])).toBe('Fix the login\nFirst commit');
  expect(readFileSync(join(repository.path, 'src/login.ts'), 'utf8')).toMatch(/^\/\/ /);

  const dismiss = (id: string) => page.evaluate((given) => window.desktopApi.sessions.delete(given), id);
  expect(await dismiss('gone')).toEqual({ success: false, error: 'Session not found' });
  expect(await dismiss(sessionId)).toEqual({ success: true });
  expect(await sessions.getAll.query()).toEqual({ success: true, data: [] });
  // Polled, since the folder may still be there for a moment after the deletion has been answered.
  await eventually(() => existsSync(worktreePath)).toBe(false);
});

test('the question whether to trust a repository has all keys while it stands there', async () => {
  const { path, write } = await gitProject();
  // These settings would let the agent run `rm` commands unasked, which gives the program
  // something to ask about.
  write('.claude/settings.json', '{"permissions": {"allow": ["Bash(rm:*)"]}}');
  const records = migratedDatabaseService();
  const { id: projectId } = records.createProject('Shop', path);
  records.close();
  const { page } = await startApp({ dataDirectory: dirname(records.getDb().name) });
  // The promise resolves while the question is still open, otherwise this line would wait for an
  // answer that is given further down.
  await page.evaluate((id) => window.desktopApi.sessions.createQuick({ projectId: id }), projectId);
  await page.getByText('Trust the agent settings of "Shop"?').waitFor();
  await page.keyboard.press('Control+k');
  // `count` reads the page at once and does not wait. The same shortcut is pressed again at the
  // end, where the search does open, so its absence here is due to the question.
  expect(await page.getByLabel('Find anything').count()).toBe(0);
  await page.keyboard.press('t'); // as in "Trust"
  await page.keyboard.press('Enter');
  // Yields `false` if the call failed and `undefined` if there is no project, so the poll goes on
  // in both cases.
  const trust = async () => {
    const all = await page.evaluate(() => window.desktopApi.projects.getAll());
    return all.success && all.data?.[0]?.permission_trust;
  };
  await eventually(trust).toBe('trusted');
  await page.keyboard.press('Control+k');
  await page.getByLabel('Find anything').first().waitFor();
});

test('a project whose folder is gone says so until it is back or found elsewhere, and each time again', async () => {
  const { path } = await gitProject();
  const records = migratedDatabaseService();
  records.createProject('Shop', path);
  const dataDirectory = dirname(records.getDb().name);
  records.close();
  // Moved before the start, so the program meets the missing folder when it first loads its
  // projects.
  renameSync(path, `${path}-moved`);
  const { page } = await startApp({ dataDirectory });
  const ask = page.getByRole('article').getByText('Its repository is no longer there');
  await ask.waitFor();
  const lookAgain = page.getByRole('button', { name: 'Look again' });
  // The first look happens while the folder is still away and must say so. The second, after the
  // move back, must take the notice down.
  await lookAgain.click();
  await page.getByText('There is still no repository at this place.').waitFor();
  renameSync(`${path}-moved`, path);
  await lookAgain.click();
  await ask.waitFor({ state: 'hidden' });

  renameSync(path, `${path}-moved`);
  await page.evaluate(() => window.dispatchEvent(new Event('focus'))); // back from another window
  await ask.waitFor();
  await page.getByRole('button', { name: 'Choose its folder' }).click();
  await page.getByLabel('Path').fill(`${path}-moved`);
  await page.getByRole('button', { name: 'Choose this folder' }).click();
  // A list of one shows that the known project got the new path, and that no second project was
  // made for it.
  await eventually(() => page.evaluate(() => window.desktopApi.projects.getAll())).toMatchObject({
    data: [{ path: `${path}-moved`, is_gone: false }],
  });
  await ask.waitFor({ state: 'hidden' });
});
