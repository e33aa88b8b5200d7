/*
 * Runs the status manager on real projects in which every session has a worktree of its own, with
 * stubs for the session lookups. Timers and the date are faked for all but the last test, so quiet
 * times pass only when a test moves the clock. `watchGit` swaps git for a script that logs each
 * run and can hold or kill it. With that the tests count reads, let reads overlap and make git
 * die, while `changes` records what was announced and in which order.
 */
import { chmodSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GitStatus } from '../../../shared/types/gitDiff';
import type { Session } from '../../../shared/types/session';
import {
  eventually,
  gitProject,
  recordingLogger,
  temporaryFolder,
  useAwkwardGitSettings,
} from '../../../test/builders';
import { DEBOUNCE_MS, GitStatusManager, MAX_CONCURRENT_OPERATIONS } from './gitStatusManager';

useAwkwardGitSettings();

/**
 * The mock reads the path anew at each call, so a test can swap git halfway. It is hoisted because
 * mocks are set up before the rest of the module runs.
 */
const git = vi.hoisted(() => ({ path: 'git' }));
vi.mock('../utils/gitExecutable', () => ({ resolveGitCommand: () => git.path }));

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }));
afterEach(() => {
  // Otherwise the next test would go on running this one's script.
  git.path = 'git';
});

/** Notes every run of git. Runs of one command can be kept from ending, and all of them killed. */
function watchGit() {
  const folder = temporaryFolder();
  const file = (name: string) => join(folder, name);
  // Lets the log be read before git has run at all.
  writeFileSync(file('log'), '');
  // The real git runs first and the hold comes after it, so a held run has already seen the files
  // but has not ended for its caller. `held` contains the name of the command to hold, while
  // `killed` only has to exist. The kill comes before the last log line, so such a run ends by a
  // signal, with neither an "end" nor an exit status.
  writeFileSync(
    file('git'),
    `#!/bin/sh
echo "start $1" >> ${file('log')}
git "$@"
status=$?
if [ "$1" = "$(cat ${file('held')} 2> /dev/null)" ]; then
  echo "held $1" >> ${file('log')}
  while [ -e ${file('held')} ]; do sleep 0.01; done
fi
[ -e ${file('killed')} ] && kill -9 $$
echo "end $1" >> ${file('log')}
exit $status
`,
  );
  chmodSync(file('git'), 0o755);
  git.path = file('git');

  const lines = () => readFileSync(file('log'), 'utf8').trim().split('\n');
  const count = (wanted: string) => lines().filter((line) => line === wanted).length;
  return {
    hold: (command: string) => writeFileSync(file('held'), command),
    // Looks at the last line alone, so the held run must be the latest to have written to the log.
    isHolding: () => eventually(() => lines().at(-1)?.startsWith('held')).toBe(true),
    release: () => rmSync(file('held')),
    killAll: () => writeFileSync(file('killed'), ''),
    runsOf: (command: string) => count(`start ${command}`),
    // Adds up starts and ends and takes the highest sum: start, start, end, start gives 1, 2, 1,
    // 2, so 2. A killed run logs no end and would count as running for good.
    mostAtOnce() {
      let running = 0;
      const change = { start: 1, held: 0, end: -1 } as Record<string, number>;
      return Math.max(...lines().map((line) => (running += change[line.split(' ')[0] ?? ''] ?? 0)));
    },
  };
}

/** Sessions of one project. Each has a worktree of its own. */
async function projectWithSessions(...ids: string[]) {
  const project = await gitProject();
  const sessions: Pick<Session, 'id' | 'projectId' | 'worktreePath' | 'archived' | 'status'>[] = [];
  for (const id of ids) {
    const worktreePath = join(project.path, '..', id);
    await project.git(['worktree', 'add', '--quiet', worktreePath]);
    sessions.push({ id, projectId: 1, worktreePath, archived: false, status: 'ready' });
  }
  const changes: string[] = [];
  const manager = new GitStatusManager({
    sessionManager: {
      // Searches the same objects that the test gets back, so a later change to a session is seen
      // here too.
      getSession: (id) => sessions.find((session) => session.id === id) as Session | undefined,
      getProjectForSession: () => project,
      getAllSessions: async () => sessions as Session[],
    },
    onStatusChanged: (id, status) => void changes.push(`${id} ${status.state}`),
    logger: recordingLogger(),
  });
  return { project, sessions, manager, changes, worktreePath: join(project.path, '..', ids[0] ?? '') };
}

/** Lets the quiet time pass, and answers what the refresh found. */
function afterQuietTime(refresh: Promise<GitStatus | null>) {
  // The refresh was called as the argument, so its timer is already set when the clock moves. The
  // other way round it would wait forever.
  vi.advanceTimersByTime(DEBOUNCE_MS);
  return refresh;
}

test('the status follows the worktree and the main branch', async () => {
  const { project, manager, worktreePath, changes } = await projectWithSessions('fix');
  const status = () => afterQuietTime(manager.refreshSessionGitStatus('fix'));
  expect(await status()).toEqual({
    state: 'clean',
    hasUncommittedChanges: false,
    hasUntrackedFiles: false,
    hasConflicts: false,
    additions: 0,
    deletions: 0,
    filesChanged: 0,
    ahead: 0,
    behind: 0,
  });
  // Nothing changed since the first read, so this one must not be announced. The list at the end
  // has "clean" only once.
  await status();
  project.write('new.txt', 'new', worktreePath);
  expect(await status()).toMatchObject({ state: 'untracked', filesChanged: 0 });
  project.write('README.md', 'edited\n', worktreePath);
  // new.txt is still untracked, but an edit of a tracked file outranks it. Only the edit counts in
  // the numbers.
  expect(await status()).toMatchObject({ state: 'modified', filesChanged: 1, additions: 1 });
  await project.commit('Edit', worktreePath);
  expect(await status()).toMatchObject({ state: 'ahead', ahead: 1 });
  // Written in the main checkout, so the main branch gains a commit that the session's branch
  // lacks.
  project.write('README.md', 'edited here\n');
  await project.commit('Edit here');
  expect(await status()).toMatchObject({ state: 'diverged', ahead: 1, behind: 1 });
  // Both sides changed README.md, so the merge fails and leaves the conflict that the next line
  // expects.
  await project.git(['merge', 'main'], worktreePath).catch(() => {});
  expect(await status()).toMatchObject({ state: 'conflicted', hasConflicts: true });
  const states = ['clean', 'untracked', 'modified', 'ahead', 'diverged', 'conflicted'];
  expect(changes).toEqual(states.map((state) => `fix ${state}`));
});

test('whoever asks at the same time shares one read, and a fresh answer needs none', async () => {
  const { manager } = await projectWithSessions('fix');
  const { runsOf } = watchGit();
  const [first, second] = await Promise.all([manager.getGitStatus('fix'), manager.getGitStatus('fix')]);
  expect(first).toMatchObject({ hasUncommittedChanges: false });
  expect(second).toEqual(first);
  expect(await manager.getGitStatus('fix')).toEqual(first);
  expect(manager.queueInitialLoad('fix')).toEqual(first);
  // Two callers at once, one later and the initial load: four questions, but a single run of git.
  expect(runsOf('status')).toBe(1);
});

test('a burst of refreshes is one, and everybody gets its answer', async () => {
  const { manager } = await projectWithSessions('fix');
  const { runsOf } = watchGit();
  const refreshes = [1, 2, 3].map(() => {
    // Each call comes one millisecond before the wait of the call before it would end. Only if
    // every call starts the wait afresh does one read serve all three.
    vi.advanceTimersByTime(DEBOUNCE_MS - 1);
    return manager.refreshSessionGitStatus('fix');
  });
  vi.advanceTimersByTime(DEBOUNCE_MS);
  const states = (await Promise.all(refreshes)).map((status) => status?.state);
  expect(states).toEqual(['clean', 'clean', 'clean']);
  expect(runsOf('status')).toBe(1);

  const cancelled = manager.refreshSessionGitStatus('fix');
  manager.cancelMultipleGitStatus(['fix']);
  // A cancelled refresh must still settle, or its caller would hang. It gives the status known so
  // far, and the count below shows that git was not asked again.
  expect(await afterQuietTime(cancelled)).toMatchObject({ state: 'clean' });
  expect(runsOf('status')).toBe(1);
});

test('a refresh sees what changed while an earlier read was running', async () => {
  const { project, manager, worktreePath } = await projectWithSessions('fix');
  const { hold, isHolding, release } = watchGit();
  hold('status');
  const earlier = manager.getGitStatus('fix');
  await isHolding();
  // The held run has already read the worktree, so it cannot know of this file. The refresh has to
  // start a read of its own instead of sharing that one.
  project.write('new.txt', 'new', worktreePath);
  const refresh = afterQuietTime(manager.refreshSessionGitStatus('fix'));
  release();
  expect(await earlier).toMatchObject({ state: 'clean' });
  expect(await refresh).toMatchObject({ state: 'untracked' });
});

test('a read that was called off leaves the newer answer alone', async () => {
  const { project, manager, worktreePath, changes } = await projectWithSessions('fix');
  const { hold, isHolding, release } = watchGit();
  hold('status');
  const earlier = manager.getGitStatus('fix');
  await isHolding();
  manager.cancelSessionGitStatus('fix');
  project.write('new.txt', 'new', worktreePath);
  const newer = manager.getGitStatus('fix');
  release();
  // The cancelled read answers null although its git ended well, and only the newer status is
  // announced.
  expect(await Promise.all([earlier, newer])).toEqual([
    null,
    expect.objectContaining({ state: 'untracked' }),
  ]);
  expect(changes).toEqual(['fix untracked']);
});

test('a git that dies leaves the last known status', async () => {
  const { project, manager, worktreePath } = await projectWithSessions('fix');
  project.write('new.txt', 'new', worktreePath);
  const known = await manager.getGitStatus('fix');
  watchGit().killAll();
  // Null tells the caller that nothing was learned, while the cache keeps the last good status.
  // Only clearing it, as below, forgets that.
  expect(await afterQuietTime(manager.refreshSessionGitStatus('fix'))).toBeNull();
  expect(manager.getCachedStatus('fix')?.status).toEqual(known);
  manager.clearGitStatusCache('fix');
  expect(manager.getCachedStatus('fix')).toBeUndefined();
});

test('many sessions load a few at a time, and those at rest for good are left out', async () => {
  // This test does not move the clock, so any timer in the loading has to run by itself.
  vi.useRealTimers();
  const ids = ['a', 'b', 'c', 'd', 'e', 'f', 'archived', 'failed'];
  const { sessions, manager } = await projectWithSessions(...ids);
  // The manager is handed these very objects, so both sessions are out of the running before the
  // first load.
  Object.assign(sessions[6]!, { archived: true });
  Object.assign(sessions[7]!, { status: 'error' });
  const { mostAtOnce, runsOf } = watchGit();
  await manager.refreshGitStatusForProject(1);
  const live = ids.slice(0, 6);
  expect(ids.filter((id) => manager.getCachedStatus(id))).toEqual(live);
  expect(mostAtOnce()).toBeLessThanOrEqual(MAX_CONCURRENT_OPERATIONS);

  for (const id of live) {
    manager.clearGitStatusCache(id);
    // Nothing is cached any more, so the answer is null at once and the load follows in the
    // background.
    expect(manager.queueInitialLoad(id)).toBeNull();
  }
  await eventually(() => live.filter((id) => manager.getCachedStatus(id))).toEqual(live);
  // Six live sessions were read twice, once for the project and once after clearing. A read of the
  // archived or the failed one would make it more.
  expect(runsOf('status')).toBe(12);
  manager.stopPolling();
});
