/*
 * Puts the quick git questions to real repositories and checks their three ways to end: an answer,
 * a neutral value when git refuses or the folder is missing, and a rejection when git did not
 * finish. `CLEAN` and `NOTHING` are both the neutral values and the base of the other
 * expectations. `questions` gathers the three that run in the background, so that the failure
 * tests can treat them alike.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { gitProject, temporaryFolder, useAwkwardGitSettings } from '../../../test/builders';
import {
  fastCheckWorkingDirectory,
  fastGetAheadBehind,
  fastGetDiffStats,
  GitOperationalError,
  getCurrentBranch,
  isPathModified,
  isRebasing,
} from './gitPlumbingCommands';

useAwkwardGitSettings();

const CLEAN = { hasModified: false, hasStaged: false, hasUntracked: false, hasConflicts: false };
const NOTHING = { additions: 0, deletions: 0, filesChanged: 0 };

let warn: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  // Keeps the output quiet and records the calls, which the last test counts.
  warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

test('the state of the files follows the user', async () => {
  const project = await gitProject();
  project.write('three.txt', 'a\nb\nc\n');
  // The NUL byte makes git treat the file as binary.
  project.write('picture.png', '\0old');
  await project.commit('More files');
  const state = () => fastCheckWorkingDirectory(project.path);
  expect(await state()).toEqual(CLEAN);
  expect(await fastGetDiffStats(project.path)).toEqual(NOTHING);
  expect(isPathModified(project.path, 'three.txt')).toBe(false);

  project.write('three.txt', 'x\ny\n');
  project.write('picture.png', '\0new');
  expect(await state()).toEqual({ ...CLEAN, hasModified: true });
  // three.txt loses a, b and c and gains x and y. The binary picture has no line counts, but is
  // still the second file.
  expect(await fastGetDiffStats(project.path)).toEqual({ additions: 2, deletions: 3, filesChanged: 2 });
  expect(isPathModified(project.path, 'three.txt')).toBe(true);

  // A rename has two paths in one entry of the status, and this one has a space as well. Neither
  // may be taken for a further entry.
  await project.git(['mv', 'README.md', 'READ ME.md']);
  await project.git(['add', '.']);
  expect(await state()).toEqual({ ...CLEAN, hasStaged: true });
  // The numbers compare the files with the index, so once everything is staged nothing is left.
  expect(await fastGetDiffStats(project.path)).toEqual(NOTHING);
  project.write('new/file.txt', 'new');
  expect(await state()).toEqual({ ...CLEAN, hasStaged: true, hasUntracked: true });
});

test('commits are counted from where two branches parted', async () => {
  const project = await gitProject();
  await project.git(['checkout', '--quiet', '-b', 'fix']);
  project.write('README.md', 'fixed');
  await project.commit('Fix');
  expect(await fastGetAheadBehind(project.path, 'main')).toEqual({ ahead: 1, behind: 0 });
  // `git branch` refuses a name with a leading dash, so the ref is written directly. Asking for it
  // shows that a branch name is not read as an option.
  await project.git(['update-ref', 'refs/heads/--foo', 'main']);
  await project.git(['checkout', '--quiet', 'main']);
  for (const text of ['one', 'two']) {
    project.write('README.md', text);
    await project.commit(text);
  }
  // Git prints the base's side first, here 1 and 2, so the first number is `behind` and the second
  // `ahead`.
  expect(await fastGetAheadBehind(project.path, 'fix')).toEqual({ ahead: 2, behind: 1 });
  expect(await fastGetAheadBehind(project.path, '--foo')).toEqual({ ahead: 2, behind: 0 });
  expect(await fastGetAheadBehind(project.path, 'nowhere')).toEqual({ ahead: 0, behind: 0 });

  // Both branches rewrote README.md, so the rebase stops halfway with a conflict and a detached
  // HEAD, which the next three lines need.
  await project.git(['rebase', 'fix']).catch(() => {});
  expect(await fastCheckWorkingDirectory(project.path)).toEqual({ ...CLEAN, hasConflicts: true });
  expect(isRebasing(project.path)).toBe(true);
  expect(getCurrentBranch(project.path)).toBe(await project.git(['rev-parse', '--short', 'HEAD']));
});

const questions = [
  fastCheckWorkingDirectory,
  fastGetDiffStats,
  (cwd: string, options?: object) => fastGetAheadBehind(cwd, 'main', options),
];

test('a git that did not finish is never a clean answer', async () => {
  const project = await gitProject();
  project.write('README.md', 'edited');
  const fifo = join(temporaryFolder(), 'fifo');
  execFileSync('mkfifo', [fifo]);
  const stuck = { GIT_TRACE: fifo }; // git waits for a reader
  for (const ask of questions) {
    // Calling it off is the caller's own doing, so that error comes through as it is and not as a
    // `GitOperationalError`.
    await expect(ask(project.path, { signal: AbortSignal.abort() })).rejects.toThrow(/abort/);
    await expect(ask(project.path, { timeout: 50, env: stuck })).rejects.toThrow(GitOperationalError);
    // One byte is too little for any of the answers. The edit of README.md matters here, as a
    // clean worktree would print nothing for two of them.
    await expect(ask(project.path, { maxBuffer: 1 })).rejects.toThrow(GitOperationalError);
  }
});

test('a folder that is gone, or no repository, has nothing to report', async () => {
  const folder = temporaryFolder();
  const gone = join(folder, 'gone');
  for (const directory of [folder, gone]) {
    expect(await Promise.all(questions.map((ask) => ask(directory)))).toEqual([
      CLEAN,
      NOTHING,
      { ahead: 0, behind: 0 },
    ]);
    expect(getCurrentBranch(directory)).toBeNull();
    expect(isRebasing(directory)).toBe(false);
  }
  // Asked only of the missing folder: in the other one git would refuse, and every failure there
  // counts as modified.
  expect(isPathModified(gone, 'a')).toBe(false);
  // Three questions and the three blocking calls warn once each, all about the missing folder. The
  // one without a repository gives no warning.
  expect(warn.mock.calls).toEqual(Array(6).fill([`[GitPlumbing] Directory does not exist: ${gone}`]));
});
