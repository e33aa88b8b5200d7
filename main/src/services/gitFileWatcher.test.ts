/*
 * Watches real git projects for real file events, with only setTimeout and clearTimeout faked, so
 * that a quiet time ends when a test says so. The mocked check still asks git, but can hold its
 * answer back, which lets changes arrive while a check is running. `watchedSession` sets up the
 * watcher, and its `write` ties each real event to the fake clock. The last test puts a
 * `WorktreeChangeNotifier` through edits, staging and commits in the same way.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { eventually, gitProject, recordingLogger } from '../../../test/builders';
import { GitFileWatcher } from './gitFileWatcher';
import type * as plumbing from './gitPlumbingCommands';
import { WorktreeChangeNotifier } from './worktreeChangeNotifier';

/** Checks of the worktree wait here while `isHeld`. */
const checks = vi.hoisted(() => ({ isHeld: false, waiting: [] as (() => void)[] }));
vi.mock('./gitPlumbingCommands', async (original) => {
  const real = await original<typeof plumbing>();
  return {
    ...real,
    async fastCheckWorkingDirectory(directory: string) {
      // Git is asked before the wait, so a held check reports the files as they were when it
      // began, not when it is let go.
      const answer = await real.fastCheckWorkingDirectory(directory);
      if (checks.isHeld) await new Promise<void>((resolve) => checks.waiting.push(resolve));
      return answer;
    },
  };
});

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => {
  // Changed in place, since the mock above holds on to this very object.
  Object.assign(checks, { isHeld: false, waiting: [] });
});

async function watchedSession() {
  const project = await gitProject();
  const watcher = new GitFileWatcher({ logger: recordingLogger() });
  const refreshes = vi.fn();
  watcher.on('needs-refresh', refreshes);
  watcher.startWatching('fix', project.path);
  onTestFinished(() => watcher.stopAll());
  // A file written before the watch is up would raise no event, and `write` would wait in vain.
  await eventually(() => watcher.getStats().totalWatchers).toBe(1);
  /** Waits until the watcher has heard of the change, and lets the files rest. */
  const write = async (file: string, text: string) => {
    project.write(file, text);
    // The event arrives in real time. Were the clock moved before it had set its timer, that timer
    // would never run out.
    await eventually(() => watcher.getStats().sessionsNeedingRefresh).toBe(1);
    vi.advanceTimersByTime(1500);
  };
  return { watcher, refreshes, write };
}

test.each([
  ['.halvoran/build-slots/slot-3/out.o', true],
  ['.halvoran/verify-runbook.json', false],
  ['packages/app/node_modules/x.js', true],
  ['src/.#main.ts', true],
  ['src/main.ts~', true],
  ['src/main.ts', false],
])('a change of %s is ignored: %s', (path, isIgnored) => {
  expect(new GitFileWatcher().shouldIgnoreFile(path)).toBe(isIgnored);
});

// A session starts out as changed. The edit gives the first refresh, the return to the committed
// text the second, and the third write finds a clean worktree that was clean before.
test('a session needs a refresh when its files differ, and once more when they no longer do', async () => {
  const { watcher, refreshes, write } = await watchedSession();
  await write('README.md', 'edited');
  await eventually(() => refreshes.mock.calls).toEqual([['fix']]);
  await write('README.md', '# Sample\n');
  await eventually(() => refreshes.mock.calls.length).toBe(2);
  await write('README.md', '# Sample\n');
  await eventually(() => watcher.getStats().sessionsNeedingRefresh).toBe(0);
  expect(refreshes).toHaveBeenCalledTimes(2);
});

test('changes during a check get one more check, unless the session is closed', async () => {
  const { watcher, refreshes, write } = await watchedSession();
  checks.isHeld = true;
  await write('a.txt', 'a');
  await eventually(() => checks.waiting.length).toBe(1);
  await write('b.txt', 'b');
  await write('c.txt', 'c');
  // Both files came to rest during the held check. They only mark another check as due, and two
  // marks make one round.
  expect(checks.waiting).toHaveLength(1);
  // Entries stay in the list once they are let go, so the second check is found at index 1.
  checks.waiting[0]?.();
  await eventually(() => checks.waiting.length).toBe(2);
  expect(refreshes).toHaveBeenCalledTimes(1);

  await write('d.txt', 'd');
  watcher.stopWatching('fix');
  // This check ends after its session was removed, so it must neither report nor start the round
  // that d.txt made due.
  checks.waiting[1]?.();
  await new Promise(setImmediate);
  expect(refreshes).toHaveBeenCalledTimes(1);
  expect(checks.waiting).toHaveLength(2);
});

test('the Diff tab hears of edits, of staging and of commits in a worktree', async () => {
  const project = await gitProject();
  const worktree = `${project.path}-fix`;
  // A linked worktree keeps its index and HEAD in the main repository, so staging and commits
  // change files outside the watched folder.
  await project.git(['worktree', 'add', '--quiet', worktree]);
  const listener = vi.fn();
  const unsubscribe = new WorktreeChangeNotifier(recordingLogger()).subscribe('fix', worktree, listener);
  const letEverythingRest = async () => {
    for (let round = 0; round < 5; round++) {
      await new Promise(setImmediate);
      vi.advanceTimersByTime(2000);
    }
    listener.mockClear();
  };
  /** Repeats the change, since the watches come up in the background. */
  const isHeard = async (change: () => unknown) => {
    await letEverythingRest();
    await eventually(async () => {
      await change();
      vi.advanceTimersByTime(1500);
      return listener.mock.calls.length > 0;
    }).toBe(true);
  };
  // Each repeat writes another number, so that it is a real change.
  let count = 0;
  await isHeard(() => project.write('file.txt', String(count++), worktree));
  await isHeard(() => project.git(['add', '.'], worktree));
  await isHeard(() => project.git(['commit', '--quiet', '--allow-empty', '-m', 'Commit'], worktree));
  // Moves the branch but touches neither the index nor the files, so the moved ref has to be
  // noticed by itself.
  await isHeard(() => project.git(['reset', '--quiet', '--soft', 'main'], worktree));

  await letEverythingRest();
  unsubscribe();
  project.write('file.txt', 'unseen', worktree);
  await new Promise(setImmediate);
  vi.advanceTimersByTime(5000);
  expect(listener).not.toHaveBeenCalled();
  expect(vi.getTimerCount()).toBe(0);
});
