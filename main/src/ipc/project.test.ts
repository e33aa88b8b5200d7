/*
 * Drives the project request handlers as the page would, against git repositories in temporary
 * folders and a workspace with one project already in it. `projectPage` wires the handlers and
 * returns `ask`, through which a test sends a channel name with its arguments and gets the answer
 * back. Results are then checked on several sides: the answer itself, the rows in the database,
 * the files and branches on disk, and the spies. Steps within a test build on each other, so their
 * order matters. The test of a repository's age calls `isEstablishedRepo` directly and needs no
 * page.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { NewProject } from '../../../shared/types/project';
import { eventually, gitProject, temporaryFolder } from '../../../test/builders';
import { pageRequests } from '../../../test/builders/pageRequests';
import { trackerConnection } from '../../../test/builders/trackerConnection';
import { workspace } from '../../../test/builders/workspace';
import { ArchiveProgressManager } from '../services/archiveProgressManager';
import { LogsManager, ScriptExecutionTracker } from '../services/panels/logPanel';
import { getConnection } from '../services/trackerSync/store';
import { runGit } from '../utils/commandRunner';
import { conversationFolderOf } from '../utils/conversationFolder';
import { registerProjectHandlers } from './project';
import { ESTABLISHED_COMMITS, isEstablishedRepo, RECHECK_MS } from './projects';
import { piFolderOf } from './projects/takeConversationsAlong';

/**
 * The spies are spread after `shop`, both into the handlers and into the result, so they win over
 * members of the same name and a test inspects the very functions that the handlers call.
 */
async function projectPage() {
  const shop = await workspace();
  const { panelManager, pushToPage, logger } = shop;
  const scriptExecutionTracker = new ScriptExecutionTracker();
  const logsManager = new LogsManager({ panelManager, pushToPage, logger, tracker: scriptExecutionTracker });
  // A test can finish while a script that it started still sleeps, so the manager is cleaned up
  // with the test.
  onTestFinished(() => logsManager.cleanup());
  const spies = {
    askAboutTrust: vi.fn(),
    stopSessionAgents: vi.fn(async () => {}),
    killLiveSession: vi.fn(async () => {}),
    cancelHostedRuns: vi.fn(async () => {}),
  };
  const page = pageRequests();
  registerProjectHandlers(page, {
    ...shop,
    ...spies,
    logsManager,
    scriptExecutionTracker,
    archiveProgressManager: new ArchiveProgressManager(logger),
    gitStatusManager: { refreshGitStatusForProject: async () => {} },
  });
  return { ...shop, ...spies, ask: page.ask };
}

test('a folder becomes a project once it is a repository', async () => {
  const { ask, databaseService, askAboutTrust } = await projectPage();
  const path = temporaryFolder();
  // `given` overrides the defaults, so `{}` stands for a plain folder without `initGit`.
  const add = (given: Partial<NewProject>) => ask('projects:create', { name: 'New', path, ...given });

  // The rows follow the order of the checks. A name of one blank is trimmed to nothing and fails
  // the schema. The rows with `initGit: true` show that consent to a new repository does not get
  // past a missing folder, the home folder or the folder above it.
  const refusals: [Partial<NewProject>, string][] = [
    [{ name: ' ' }, 'projects:create: name '],
    [{ path: 'relative' }, 'projects:create: path must be an absolute path'],
    [{ path: join(path, 'gone'), initGit: true }, 'There is no folder at '],
    [{}, 'This folder is not a git repository'],
    [{ path: homedir(), initGit: true }, 'This folder holds all your files'],
    [{ path: dirname(homedir()), initGit: true }, 'This folder holds all your files'],
  ];
  for (const [given, error] of refusals) {
    expect(await add(given)).toMatchObject({ success: false, error: expect.stringContaining(error) });
  }
  // The refusals must come before `beginHistory`, or a refused folder would be left with a
  // repository in it.
  expect(existsSync(join(path, '.git'))).toBe(false);

  for (const file of ['index.html', '.env', 'node_modules/tea/index.js', 'web/.env.local']) {
    mkdirSync(dirname(join(path, file)), { recursive: true });
    writeFileSync(join(path, file), '');
  }
  // The slash at the end is dropped before the path is saved, so the row holds `path` as it was
  // without it.
  const added = await add({ path: `${path}/`, initGit: true, runScript: 'make' });
  expect(added).toMatchObject({ success: true, data: { name: 'New', path, run_script: 'make' } });
  expect(runGit(path, ['ls-tree', '-r', '--name-only', 'HEAD'])).toBe('index.html\n');
  // Once for the one project added; the six refusals return before the question is asked.
  expect(askAboutTrust).toHaveBeenCalledOnce();
  // The link has another text but leads to the same folder. Places are compared after links are
  // resolved, so both ways are recognised as the project “New”.
  const link = join(temporaryFolder(), 'link');
  symlinkSync(path, link);
  for (const way of [path, link]) {
    const error = 'This folder is the project “New” already';
    expect(await add({ path: way })).toEqual({ success: false, error });
  }
  // `web` exists because a file was written into it above. Consent to `initGit` must not put a
  // repository inside another one.
  const part = await add({ path: join(path, 'web'), initGit: true });
  expect(part).toEqual({
    success: false,
    error: `This folder is part of the repository at ${path}. Add that one`,
  });
  // The project that came with the workspace, and “New”.
  expect(databaseService.getAllProjects()).toHaveLength(2);
});

test('a repository is young until it has a history, and then for good established', async () => {
  // The second argument of `isEstablishedRepo` serves as the clock, so no waiting is needed. The
  // first call, at 0, also leaves a “no” behind that the later calls meet.
  const { path, git, commit, write } = await gitProject();
  expect(await isEstablishedRepo(path, 0)).toBe(false);
  // Starting from 1 adds one commit less than `ESTABLISHED_COMMITS`; the history that `gitProject`
  // brings makes up the rest.
  for (let count = 1; count < ESTABLISHED_COMMITS; count += 1) {
    write('log', `${count}`);
    await commit('More');
  }
  // There are enough commits by now, but the earlier “no” holds until `RECHECK_MS` has passed; one
  // millisecond later they are counted anew.
  expect(await isEstablishedRepo(path, RECHECK_MS - 1)).toBe(false);
  expect(await isEstablishedRepo(path, RECHECK_MS)).toBe(true);
  // An orphan branch has no commits yet, so counting again from here would find no history. The
  // “yes” must outlast that, even ten intervals later.
  await git(['checkout', '--quiet', '--orphan', 'empty']);
  expect(await isEstablishedRepo(path, 10 * RECHECK_MS)).toBe(true);
});

test('the page lists, changes and reads projects', async () => {
  const { ask, project, repository, sessionManager } = await projectPage();
  const told = vi.fn();
  sessionManager.on('project:updated', told);
  expect(await ask('projects:get-all')).toMatchObject({
    data: [{ id: project.id, established_repo: false }],
  });

  // The id goes in as text and `active` as a boolean; the row comes back with 0. A key that the
  // table does not know must not make the update fail.
  const changes = { active: false, unknown: 'ignored' };
  expect(await ask('projects:update', String(project.id), changes)).toMatchObject({ data: { active: 0 } });
  expect(told).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id: project.id, active: 0 }));

  // The new branch is checked out nowhere, which is what tells it from `main` in `hasWorktree`.
  await repository.git(['branch', 'later']);
  expect(await ask('projects:list-branches', String(project.id))).toEqual({
    success: true,
    data: [
      { name: 'main', isCurrent: true, hasWorktree: true },
      { name: 'later', isCurrent: false, hasWorktree: false },
    ],
  });
  expect(await ask('projects:list-branches', 99)).toEqual({ success: false, error: 'Project not found' });
  // Detection follows what is checked out: first `later`, then, with a detached HEAD and so no
  // current branch, the answer `main`.
  await repository.git(['checkout', '--quiet', 'later']);
  expect(await ask('projects:detect-branch', repository.path)).toEqual({ success: true, data: 'later' });
  await repository.git(['checkout', '--quiet', '--detach']);
  expect(await ask('projects:detect-branch', repository.path)).toEqual({ success: true, data: 'main' });
});

test('a deleted project takes its worktrees along, and leaves the work in the repository', async () => {
  const page = await projectPage();
  const { ask, project, repository, addSession, databaseService } = page;
  // Three sessions for three outcomes: a branch without work of its own, one with a commit that
  // `main` lacks, and a session that works in the project's checkout and has no worktree to
  // remove.
  const merged = await addSession('merged');
  const unmerged = await addSession('unmerged');
  const inPlace = await addSession('in-place', { inPlace: true });
  // The session in place has this name as well, so a deletion that went by name alone would take a
  // branch that is not its own.
  await repository.git(['branch', 'in-place']); // somebody else's, of the same name
  repository.write('work', 'not on main', unmerged.worktreePath);
  await repository.commit('Work', unmerged.worktreePath);
  // Its row is archived while its worktree is still on disk. Deletion must remove that folder too,
  // though it has no agents left to stop.
  databaseService.archiveSession(merged.id); // its clean-up has failed

  // Agents have to be stopped while their folder still exists. Removing worktrees in the same pass
  // as ending sessions could break this.
  page.stopSessionAgents.mockImplementation(async () => {
    expect(existsSync(unmerged.worktreePath)).toBe(true);
  });
  expect(await ask('projects:delete', project.id)).toEqual({ success: true });
  // Two of the three sessions: the archived one is skipped.
  expect(page.stopSessionAgents).toHaveBeenCalledTimes(2);
  expect(page.cancelHostedRuns.mock.calls).toEqual([[unmerged.id], [inPlace.id]]);
  expect(databaseService.getAllProjects()).toEqual([]);
  expect([merged, unmerged].map(({ worktreePath }) => existsSync(worktreePath))).toEqual([false, false]);
  expect(existsSync(join(repository.path, 'README.md'))).toBe(true);
  // `merged` went with its worktree. `unmerged` stays for its commit, `in-place` because that
  // session had no worktree of its own.
  expect(await repository.branches()).toEqual(['in-place', 'main', 'unmerged']);
  expect(await ask('projects:delete', project.id)).toEqual({ success: false, error: 'Project not found' });
});

test('a project whose folder was moved is found again, with the worktrees in it and beside it', async () => {
  const { ask, project, repository, databaseService, addSession, panelManager } = await projectPage();
  // This worktree lies in the project's folder, at `worktrees/inside`, and moves with it. The
  // uncommitted file shows later that the folder itself was taken over and not made afresh.
  const inside = await addSession('inside');
  repository.write('work', 'uncommitted', inside.worktreePath);
  // A worktree that no session knows. It stays where it is while the repository moves, so its link
  // to the repository has to be mended.
  const beside = join(temporaryFolder(), 'beside');
  await repository.git(['worktree', 'add', '--quiet', beside]);
  // New worktrees now go next to the project's folder, so `along` is outside of it and has to be
  // moved separately.
  databaseService.updateProject(project.id, { worktree_folder: '../trees' });
  const along = await addSession('along');
  const terminal = await panelManager.createPanel({
    ...{ sessionId: inside.id, type: 'terminal' },
    initialState: { cwd: inside.worktreePath },
  });
  const conversationsIn = (path: string) => join(conversationFolderOf(path), 'tea.jsonl');
  const trackerAt = (workspacePath: string) => JSON.stringify({ label: 'Shop', workspacePath });
  const tracker = trackerConnection(
    { db: databaseService.getDb(), projectId: project.id },
    { provider: 'beads', source_json: trackerAt(repository.path) },
  );
  const piConversationsIn = (path: string) => join(piFolderOf(path), 'tea.jsonl');
  const now = join(temporaryFolder(), 'moved');
  const notesOn = (path: string) => join(conversationFolderOf(path), 'memory/MEMORY.md');
  // Some files wait at the new place already. The notes there must survive, while the conversation
  // left over for the worktree must give way to the one that comes along. The last entry names its
  // folder in its text, which has to change too.
  const held = {
    [notesOn(repository.path)]: 'Tea is green',
    [notesOn(now)]: 'Tea is black',
    [conversationsIn(repository.path)]: 'It grows',
    [conversationsIn(inside.worktreePath)]: 'It grows',
    [conversationsIn(join(now, 'worktrees/inside'))]: 'Left from when it was there before',
    [piConversationsIn(inside.worktreePath)]: JSON.stringify({ cwd: inside.worktreePath }),
  };
  for (const [file, text] of Object.entries(held)) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
  // The clone shares the commits but has no worktrees; `other` is a repository with a history of
  // its own.
  const clone = join(temporaryFolder(), 'clone');
  await repository.git(['clone', '--quiet', repository.path, clone]);
  const other = temporaryFolder();
  await repository.git(['init', '--quiet'], other);
  await repository.git(['commit', '--quiet', '--allow-empty', '--message', 'Another'], other);
  const moveTo = (path: string) => ask('projects:update', project.id, { path });

  // The old place still holds the repository, so even a plausible copy is refused.
  expect(await moveTo(clone)).toMatchObject({ error: expect.stringContaining('is still at') });
  renameSync(repository.path, now);
  // The trees keep their position relative to the project, `../trees`, which is how `along` is
  // found again.
  renameSync(dirname(along.worktreePath), join(dirname(now), 'trees'));
  // The old path exists once more, but without a repository, so the project must still count as
  // gone.
  mkdirSync(inside.worktreePath, { recursive: true }); // an agent wrote on
  expect(await ask('projects:get-all')).toMatchObject({ data: [{ is_gone: true }] });
  // Each folder passes the checks before its own: one is missing, one is no repository, one lacks
  // the commits, and one has them but not the worktrees.
  const refusals = {
    [join(now, 'gone')]: 'There is no folder',
    [temporaryFolder()]: 'is no git repository',
    [other]: 'another repository',
    [clone]: 'without the worktrees',
  };
  for (const [path, error] of Object.entries(refusals)) {
    expect(await moveTo(path)).toMatchObject({ success: false, error: expect.stringContaining(error) });
  }

  const moved = { success: true, data: { path: now } };
  // The second request waits for the first, then finds the path recorded already and succeeds
  // without moving anything.
  expect(await Promise.all([moveTo(now), moveTo(now)])).toMatchObject([moved, moved]); // in two windows
  const worktree = databaseService.getSession(inside.id)!.worktree_path;
  expect(worktree).toBe(join(now, 'worktrees/inside'));
  // Git answers with the branch and the stray file, so the worktree is linked to the moved
  // repository.
  expect(await repository.git(['status', '--short', '--branch'], worktree)).toBe('## inside\n?? work');
  expect(await repository.git(['status', '--short', '--branch'], beside)).toBe('## beside');
  const { worktree_path: tree } = databaseService.getSession(along.id)!;
  expect(await repository.git(['status', '--short', '--branch'], tree)).toBe('## along');
  expect(panelManager.getPanel(terminal.id)?.state.customState).toEqual({ cwd: worktree });
  expect(getConnection(databaseService.getDb(), tracker.id)?.source_json).toBe(trackerAt(now));
  expect(readFileSync(notesOn(now), 'utf8')).toBe('Tea is black');
  expect(readFileSync(conversationsIn(now), 'utf8')).toBe('It grows');
  expect(readFileSync(conversationsIn(worktree), 'utf8')).toBe('It grows');
  expect(readFileSync(piConversationsIn(worktree), 'utf8')).toBe(JSON.stringify({ cwd: worktree }));
});

test('the Run button runs the script in the checkout or for a session, and only its own project stops it', async () => {
  const { ask, project, repository, panelManager, addSession } = await projectPage();
  expect(await ask('projects:run-script', project.id)).toEqual({
    success: false,
    error: 'This project has no run script',
  });
  // `pwd` shows the folder that the script was started in, and `sleep` keeps it running for the
  // questions below.
  await ask('projects:update', project.id, { run_script: 'pwd; sleep 60' });
  const started = await ask('projects:run-script', project.id);
  if (!started.success || !started.data) throw new Error('It did not start.');
  const { id } = started.data;
  await eventually(() => panelManager.getPanel(id)?.state.customState.outputBuffer).toEqual([
    `${repository.path}\n`,
  ]);

  // The same script must now print the session's worktree instead of the checkout.
  const { worktreePath, id: sessionId } = await addSession('grow-tea');
  const inSession = await ask('projects:run-script', project.id, sessionId);
  expect(inSession).toMatchObject({ data: { sessionId } });
  await eventually(
    () => panelManager.getPanelsForSession(sessionId).at(-1)?.state.customState.outputBuffer,
  ).toEqual([`${worktreePath}\n`]);
  expect(await ask('projects:run-script', project.id, 'gone')).toMatchObject({ error: 'Session not found' });

  // Stopping on behalf of another project succeeds but leaves the script running, as the next
  // answer shows. Without an id, whichever project's script runs is stopped.
  expect(await ask('projects:stop-script', project.id + 1)).toEqual({ success: true });
  expect(await ask('projects:get-running-script')).toEqual({ success: true, data: project.id });
  expect(await ask('projects:stop-script')).toEqual({ success: true });
  expect(await ask('projects:get-running-script')).toEqual({ success: true, data: null });
});
