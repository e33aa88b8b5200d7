/**
 * What a lane leaves behind, whatever its agents say. All lanes of a sprint share one folder, so changes that nobody
 * committed may be another lane's, and only the supervisor can tell; private build output in a commit is never right.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type ExitResult, runGitExit } from '../../utils/commandRunner';
import type { Environment } from '../../utils/spawnMarker';
import type { BuildSlotTreeReading, CommitIntegrityReading, FanOutDriver } from './controllerTypes';
import { LANE_BUILD_SLOTS_DIR } from './laneBuildSlots';

/** Runs git in one worktree. Rejects only when git does not end by itself, or prints more than can be kept. */
export type GitRunner = (args: readonly string[]) => Promise<ExitResult>;

const MAX_LISTED_PATHS = 40;
const MAX_LISTED_SLOT_PATHS = 20;

/** Stands for files that git knows of but could not list. */
export const COMMITTED_BUILD_SLOTS_UNLISTED = `${LANE_BUILD_SLOTS_DIR}/ (its files could not be listed)`;

/**
 * `bootstrapCommits` are those that we made ourselves meanwhile, which are no lane's work. `readingEnv` keeps git from
 * starting programs that a repository in the worktree names.
 */
export function createLaneProbes(
  worktreePath: string,
  bootstrapCommits: () => readonly string[],
  readingEnv?: (directory: string) => Environment,
): Required<Pick<FanOutDriver, 'readLaneStart' | 'readLaneEnd'>> {
  const git = gitIn(worktreePath, readingEnv);
  return {
    readLaneStart: async () => ({ head: await readHead(git), dirtyPaths: await readDirtyPaths(git) }),
    readLaneEnd: async ({ start }) => {
      const dirtyPaths = (await readDirtyPaths(git)) ?? [];
      const before = start.dirtyPaths && new Set(start.dirtyPaths);
      const commit: CommitIntegrityReading = {
        headAdvanced: await hasAdvanced(git, start.head, new Set(bootstrapCommits())),
        dirty: dirtyPaths.length > 0,
        dirtyPaths,
        ...(before && { newDirtyPaths: dirtyPaths.filter((path) => !before.has(path)) }),
      };
      return { commit, buildSlots: await checkWorktreeBuildSlots(worktreePath) };
    },
  };
}

function gitIn(worktreePath: string, readingEnv?: (directory: string) => Environment): GitRunner {
  // Lanes commit meanwhile, and a read that takes the index lock would make them fail.
  const reading = ['-c', 'core.fsmonitor=false']; // a program that the repository names
  return async (args) => {
    const env = { GIT_OPTIONAL_LOCKS: '0', ...readingEnv?.(worktreePath) };
    return runGitExit(worktreePath, [...reading, ...args], { env });
  };
}

async function answerOf(git: GitRunner, args: readonly string[]): Promise<string | null> {
  const { exitCode, stdout } = await git(args).catch(() => ({ exitCode: -1, stdout: '' }));
  return exitCode === 0 ? stdout : null;
}

async function readHead(git: GitRunner): Promise<string | null> {
  return (await answerOf(git, ['rev-parse', 'HEAD']))?.trim() || null;
}

async function readDirtyPaths(git: GitRunner): Promise<string[] | null> {
  const status = await answerOf(git, ['status', '--porcelain', '--untracked-files=normal']);
  return status === null ? null : parsePorcelainPaths(status);
}

/** True also when git cannot say: a lane is not asked about work that may well be committed. */
async function hasAdvanced(git: GitRunner, start: string | null, ours: Set<string>): Promise<boolean> {
  const commits = start && (await answerOf(git, ['rev-list', `${start}..HEAD`]));
  if (typeof commits !== 'string') return true;
  return commits.split('\n').some((commit) => commit && !ours.has(commit));
}

/** The first line may begin with a blank, so nobody may trim the text before. Quoted paths stay quoted. */
export function parsePorcelainPaths(porcelain: string): string[] {
  return porcelain.split('\n').flatMap((line) => {
    if (line.length < 4 || !line.trim()) return [];
    const [path = '', renamedTo] = line.slice(3).split(' -> ');
    return [renamedTo ?? path];
  });
}

export function commitIntegrityExcerpt(
  { dirtyPaths, newDirtyPaths }: CommitIntegrityReading,
  sharedWorktree: boolean,
): string {
  const paths = newDirtyPaths ?? dirtyPaths;
  const heading = newDirtyPaths
    ? 'Uncommitted paths that appeared while this lane ran:'
    : 'Uncommitted paths:';
  return [
    'Every inner step of this lane returned ok, but the lane made NO git commit (HEAD did not move since the lane started) and the worktree has uncommitted changes.',
    sharedWorktree
      ? "OWNERSHIP IS AMBIGUOUS: other lanes of this sprint were running in the SAME worktree while this lane ran, so these changes may be a sibling lane's in-progress work rather than this lane's."
      : 'No other lane was running in this worktree while this lane ran, so these changes were most likely left by this lane.',
    ...(paths.length > 0 ? ['', heading, ...listed(paths, MAX_LISTED_PATHS)] : []),
  ].join('\n');
}

function listed(paths: readonly string[], most: number): string[] {
  const lines = paths.slice(0, most).map((path) => `- ${path}`);
  return paths.length > most ? [...lines, `- … and ${paths.length - most} more`] : lines;
}

export function checkWorktreeBuildSlots(worktreePath: string): Promise<BuildSlotTreeReading> {
  return checkCommittedBuildSlots(gitIn(worktreePath), (path) => existsSync(join(worktreePath, path)));
}

/** Where no lane has ever built, there is nothing to find, even if git does not say so. */
export async function checkCommittedBuildSlots(
  git: GitRunner,
  exists: (relativePath: string) => boolean,
): Promise<BuildSlotTreeReading> {
  let reading = await readBuildSlotTree(git);
  if (reading.kind === 'unknown') reading = await readBuildSlotTree(git);
  return reading.kind === 'unknown' && !exists(LANE_BUILD_SLOTS_DIR) ? { kind: 'clean' } : reading;
}

/** Asks first whether there is anything: a list of all build output can be longer than we can take. */
export async function readBuildSlotTree(git: GitRunner): Promise<BuildSlotTreeReading> {
  const top = await answerOf(git, ['ls-tree', '--name-only', 'HEAD', '--', LANE_BUILD_SLOTS_DIR]);
  if (top === null) return { kind: 'unknown' };
  if (!top.trim()) return { kind: 'clean' };
  const list = await answerOf(git, ['ls-tree', '-r', '--name-only', 'HEAD', '--', LANE_BUILD_SLOTS_DIR]);
  const paths = (list ?? '').split('\n').filter(Boolean);
  return { kind: 'leak', paths: paths.length > 0 ? paths : [COMMITTED_BUILD_SLOTS_UNLISTED] };
}

const LIST = `git ls-tree -r --name-only HEAD -- ${LANE_BUILD_SLOTS_DIR}`;
const UNTRACK = `git rm -r --cached -- ${LANE_BUILD_SLOTS_DIR}`;
const WHAT_IT_IS = `\`${LANE_BUILD_SLOTS_DIR}/\` holds the sprint lanes' private build output and caches (DerivedData, module caches, …). It must NEVER be committed,`;
const HOW_TO_ANSWER =
  'THIS IS NOT AN UNCOMMITTED-CHANGES QUESTION, AND "accept" IS NOT AN OPTION: an accept verdict fails the lane. Use "retry" (a rescue re-runs the lane and the check runs again when it ends — include the check above in the guidance, and the fix if needed), or "give_up".';

export function committedBuildSlotsExcerpt(paths: readonly string[], overlapped: boolean): string {
  return [
    `Every inner step of this lane returned ok, but the committed tree at the lane-end HEAD carries files under \`${LANE_BUILD_SLOTS_DIR}/\`:`,
    ...listed(paths, MAX_LISTED_SLOT_PATHS),
    '',
    overlapped
      ? 'This lane shared the SAME worktree with other lanes, so this lane or a sibling lane may have committed them.'
      : 'While this lane ran, no other lane was running in this worktree: this lane committed them, or they were already in HEAD when it started.',
    `${WHAT_IT_IS} and a lane cannot integrate while it is.`,
    `FIX: \`${UNTRACK}\`, then commit (the files stay on disk). CHECK: \`${LIST}\` must print nothing.`,
    '',
    HOW_TO_ANSWER,
  ].join('\n');
}

export function unverifiedBuildSlotsExcerpt(): string {
  return [
    `Every inner step of this lane returned ok, but git could not verify whether lane build output under \`${LANE_BUILD_SLOTS_DIR}/\` is committed at the lane-end HEAD (the check failed twice), and that directory exists on disk, so sprint lanes have been building there and something may have leaked into a commit.`,
    '',
    `${WHAT_IT_IS} and a lane cannot integrate until the check can confirm it is not.`,
    `TO CHECK: \`${LIST}\` must print nothing. If it lists files, FIX: \`${UNTRACK}\`, then commit (the files stay on disk).`,
    '',
    HOW_TO_ANSWER,
  ].join('\n');
}
