import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { gitIdentityFallbackArgs } from '../../utils/gitIdentity';
import { askAboutFiles, askGit } from './askGit';
import { commitTree, treeOf } from './commitTree';
import { landingFolderPrefix, removeLandingPlace } from './cutOffWork';
import { parseNamesZ } from './gitDiffParsers';
import { MergeConflictError } from './landingErrors';
import { checkedOutBranch, commitOf, isAncestor } from './refs';

const WITHOUT_EDITOR = { GIT_EDITOR: ':', GIT_SEQUENCE_EDITOR: ':' };

/** What the user has set for their own work would move other branches, change messages or run their tools. */
const OUR_WAY = settings({
  'merge.verifySignatures': 'false',
  'rebase.autoStash': 'false',
  'rebase.autoSquash': 'false',
  'rebase.updateRefs': 'false',
  'core.hooksPath': '/dev/null',
});

/** Git then writes no more files than it needs, which say how others are merged. */
const SPARSE = settings({ 'core.sparseCheckout': 'true', 'core.sparseCheckoutCone': 'false' });
const SPARSE_FILES = '.gitattributes\n';

/**
 * Makes the commits up to `head` anew on top of `base`, and answers the last of them. The worktree takes no part: an
 * agent may be at work there, and a rebase that stops would throw its edits away.
 */
export async function replay(
  worktreePath: string,
  head: string,
  base: string,
  target: string,
): Promise<string> {
  if (await isAncestor(worktreePath, base, head)) return head;
  const branch = await checkedOutBranch(worktreePath);
  return inSparseWorktree(worktreePath, head, async (place) => {
    const tree = await joinTrees(place, base, target);
    await askGit(place, [...SPARSE, 'reset', '--hard', head]);
    const replayed = await rebase(place, base);
    if (replayed && (await treeOf(place, replayed)) === tree) return replayed;
    // One by one they lose what a merge among them has changed or settled. So they stay, and one more joins them.
    return commitTree(place, tree, [base, head], `Merge branch '${branch}'`);
  });
}

/** What both hold together, as a tree. */
export async function joinedTree(
  worktreePath: string,
  head: string,
  base: string,
  target: string,
): Promise<string> {
  if (await isAncestor(worktreePath, base, head)) return treeOf(worktreePath, head);
  return inSparseWorktree(worktreePath, head, (place) => joinTrees(place, base, target));
}

async function joinTrees(place: string, base: string, target: string): Promise<string> {
  const merge = ['merge', '--no-ff', '--no-commit', '--allow-unrelated-histories', END_OF_OPTIONS, base];
  try {
    const identity = await gitIdentityFallbackArgs(place);
    await askGit(place, [...identity, ...OUR_WAY, ...SPARSE, ...merge]);
  } catch (error) {
    const files = await listConflictedFiles(place).catch(() => []);
    throw files.length > 0 ? new MergeConflictError(target, files, error) : error;
  }
  return (await askGit(place, ['write-tree'])).trim();
}

/** Undefined when a commit contradicts the new base. */
async function rebase(place: string, base: string): Promise<string | undefined> {
  try {
    const identity = await gitIdentityFallbackArgs(place);
    const command = [...identity, ...OUR_WAY, ...SPARSE, 'rebase', END_OF_OPTIONS, base];
    await askGit(place, command, { env: WITHOUT_EDITOR });
  } catch (error) {
    if ((await listConflictedFiles(place)).length > 0) return undefined;
    throw error;
  }
  return commitOf(place, 'HEAD');
}

/** The files that a merge or rebase in progress could not join. */
export async function listConflictedFiles(worktreePath: string): Promise<string[]> {
  return parseNamesZ(await askAboutFiles(worktreePath, ['diff', '--name-only', '-z', '--diff-filter=U']));
}

/** A worktree without a branch, for as long as `work` takes. */
async function inSparseWorktree<Result>(
  repository: string,
  commit: string,
  work: (place: string) => Promise<Result>,
): Promise<Result> {
  const place = await mkdtemp(join(tmpdir(), landingFolderPrefix()));
  try {
    await askGit(repository, ['worktree', 'add', '--detach', '--no-checkout', END_OF_OPTIONS, place, commit]);
    const answer = await askGit(place, ['rev-parse', '--git-path', 'info/sparse-checkout']);
    const patterns = resolve(place, answer.replace(/\r?\n$/, ''));
    await mkdir(dirname(patterns), { recursive: true });
    await writeFile(patterns, SPARSE_FILES);
    await askGit(place, [...SPARSE, 'read-tree', '-m', '-u', 'HEAD']);
    return await work(place);
  } finally {
    await removeLandingPlace(repository, place).catch(() => {}); // the next start tries again
  }
}

function settings(values: Record<string, string>): string[] {
  return Object.entries(values).flatMap(([name, value]) => ['-c', `${name}=${value}`]);
}
