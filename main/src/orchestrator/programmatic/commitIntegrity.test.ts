/*
 * Checks what is noticed after a lane: uncommitted changes, commits, and private build output that
 * got into a commit, along with the texts that tell the supervisor. Most tests let real git answer
 * in a project of their own; failing runners stand in where git has to break down. The last tests
 * set up the build folders themselves and look at when lanes get one and when they must do
 * without.
 */
import { mkdir } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { gitProject } from '../../../../test/builders';
import { runGitExit } from '../../utils/commandRunner';
import {
  COMMITTED_BUILD_SLOTS_UNLISTED,
  checkCommittedBuildSlots,
  checkWorktreeBuildSlots,
  commitIntegrityExcerpt,
  committedBuildSlotsExcerpt,
  createLaneProbes,
  parsePorcelainPaths,
} from './commitIntegrity';
import { LaneBuildSlots, verifyLaneBuildSlotsIgnored } from './laneBuildSlots';

test('a lane that commits nothing but leaves changes behind is noticed', async () => {
  const project = await gitProject();
  // Written before the start is read, so it counts as dirty later but not as new.
  project.write('before.txt', 'somebody was here');
  const ours: string[] = [];
  const { readLaneStart, readLaneEnd } = createLaneProbes(project.path, () => ours);
  const lane = { runId: 'r', itemId: 't' };
  const start = await readLaneStart(lane);

  project.write('README.md', 'changed');
  expect((await readLaneEnd({ ...lane, start })).commit).toEqual({
    headAdvanced: false,
    dirty: true,
    dirtyPaths: ['README.md', 'before.txt'],
    newDirtyPaths: ['README.md'],
  });
  // The probes ask for `ours` anew at each lane end, so a commit pushed after the start is still
  // left out. It takes in both files, which is why nothing is dirty any more.
  ours.push(await project.commit('A runbook'));
  expect((await readLaneEnd({ ...lane, start })).commit).toMatchObject({ headAdvanced: false, dirty: false });
  project.write('a.ts', '');
  await project.commit('The work');
  // The range from the start now holds two commits, and the one that is not in `ours` decides.
  expect((await readLaneEnd({ ...lane, start })).commit.headAdvanced).toBe(true);
});

test('paths are read as git prints them', () => {
  // Each path begins at the fourth character, after two status letters and a blank. A rename
  // counts under its new name, and a bare "??" is too short to hold a path.
  expect(parsePorcelainPaths(' M a.ts\nR  old.ts -> new.ts\n?? "b c"\n??\n\n')).toEqual([
    'a.ts',
    'new.ts',
    '"b c"',
  ]);
});

test('build output in a commit is found, also when git can only say that it is there', async () => {
  const project = await gitProject();
  expect(await checkWorktreeBuildSlots(project.path)).toEqual({ kind: 'clean' });
  project.write('.halvoran/build-slots/slot-0/a.o', '');
  await project.commit('Too much');
  const found = { kind: 'leak', paths: ['.halvoran/build-slots/slot-0/a.o'] };
  expect(await checkWorktreeBuildSlots(project.path)).toEqual(found);

  // Only the full listing passes `-r`. The question before it still reaches git and finds the
  // folder, so a failed listing remains a leak with a placeholder for its paths.
  const overflowing = (args: readonly string[]) =>
    args.includes('-r') ? Promise.reject(new Error('maxBuffer')) : runGitExit(project.path, args);
  expect(await checkCommittedBuildSlots(overflowing, () => true)).toEqual({
    kind: 'leak',
    paths: [COMMITTED_BUILD_SLOTS_UNLISTED],
  });
  // Here both tries fail, and only the folder's presence on disk separates "unknown" from "clean".
  const broken = () => Promise.reject(new Error('git died'));
  expect(await checkCommittedBuildSlots(broken, () => true)).toEqual({ kind: 'unknown' });
  expect(await checkCommittedBuildSlots(broken, () => false)).toEqual({ kind: 'clean' });
});

test('the supervisor learns whose changes they may be, and not of thousands of files', () => {
  const paths = Array.from({ length: 45 }, (_, index) => `file-${index + 1}`);
  // At most 40 paths are listed, so 45 leave "5 more"; the excerpt on build slots below stops at
  // 20 and leaves 25.
  const alone = commitIntegrityExcerpt({ headAdvanced: false, dirty: true, dirtyPaths: paths }, false);
  expect(alone).toContain('No other lane was running');
  expect(alone).toMatch(/- file-40\n- … and 5 more$/);
  // Once the new paths are known they replace the full list, so the text ends after file-2.
  const shared = { headAdvanced: false, dirty: true, dirtyPaths: paths, newDirtyPaths: ['file-2'] };
  expect(commitIntegrityExcerpt(shared, true)).toMatch(
    /AMBIGUOUS[^]*appeared while this lane ran:\n- file-2$/,
  );
  expect(committedBuildSlotsExcerpt(paths, false)).toMatch(/- file-20\n- … and 25 more\n[^]*already in HEAD/);
});

/** As a run sets them up, without the lines that git is to ignore when `exclude` is false. */
async function slotsOf(project: Awaited<ReturnType<typeof gitProject>>, exclude = true) {
  const reasons: string[] = [];
  const slots = new LaneBuildSlots(project.path, {
    ensureExcluded: async (_path, lines) => {
      if (exclude) project.write('.git/info/exclude', lines.join('\n'));
      return exclude;
    },
    verifyIgnored: (path, root) => verifyLaneBuildSlotsIgnored(path, root, (args) => runGitExit(path, args)),
    // Slot 9 stands for a folder that cannot be made, while the others are really created.
    mkdirp: (directory) =>
      directory.endsWith('slot-9')
        ? Promise.reject(new Error('disk full'))
        : mkdir(directory, { recursive: true }),
  });
  slots.setUnavailableListener((reason) => void reasons.push(reason));
  return { slots, reasons };
}

test('a lane builds in a folder of its own that git does not see', async () => {
  const project = await gitProject();
  const { slots, reasons } = await slotsOf(project);
  const slot = await slots.resolve(3);
  const directory = `${project.path}/.halvoran/build-slots/slot-3`;
  expect(slot?.env).toEqual({
    HALVORAN_LANE_SCRATCH_DIR: directory,
    CLANG_MODULE_CACHE_PATH: `${directory}/clang-module-cache`,
    SWIFTPM_MODULECACHE_OVERRIDE: `${directory}/clang-module-cache`,
  });
  // Empty output proves that the exclude lines work: otherwise git would report the new file as
  // untracked.
  project.write('.halvoran/build-slots/slot-3/a.o', '');
  expect(await project.git(['status', '--porcelain'])).toBe('');

  // One folder less is no reason to do without the others, and nobody needs to hear of it twice.
  expect(await slots.resolve(9)).toBeUndefined();
  expect(await slots.resolve(9)).toBeUndefined();
  expect(await slots.resolve(0)).toBeDefined();
  expect(reasons).toHaveLength(1);
});

// A `.gitignore` outranks `.git/info/exclude`, so its "!" line undoes the exclusion. Ignore rules
// do not touch tracked files at all; of the five, the reason names three and counts the other 2.
test.each([
  ['takes the folder in again', { '.gitignore': '!/.halvoran/build-slots/\n' }, /ignore rules/],
  [
    'tracks files there',
    Object.fromEntries([1, 2, 3, 4, 5].map((n) => [`.halvoran/build-slots/${n}`, ''])),
    /slots\/1, .*\/3 and 2 more/,
  ],
])('lanes do without when the project %s', async (_, files: Record<string, string>, reason) => {
  const project = await gitProject();
  for (const [file, text] of Object.entries(files)) project.write(file, text);
  await project.commit('Odd things');
  const { slots, reasons } = await slotsOf(project);
  // Doing without is an answer, not an exception; the listener hears why.
  expect(await slots.prepare()).toBe(false);
  expect(reasons[0]).toMatch(reason);
});
