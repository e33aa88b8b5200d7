import { END_OF_OPTIONS, runGitExit } from '../../utils/commandRunner';
import { gitIdentityFallbackArgs } from '../../utils/gitIdentity';
import { parseNamesZ } from '../gitDiffParsers';
import { askGit, withGitEnv } from './askGit';
import { MergeConflictError } from './landingErrors';
import { commitOf, isAncestor } from './refs';

/** Settings of the user by which a rebase would also touch uncommitted work or move other branches. */
const ONLY_THIS_BRANCH = ['rebase.autoStash', 'rebase.autoSquash', 'rebase.updateRefs'].flatMap((setting) => [
  '-c',
  `${setting}=false`,
]);

const WITHOUT_EDITOR = { GIT_EDITOR: ':', GIT_SEQUENCE_EDITOR: ':' };

/** Puts the worktree's branch on top of `base` and answers its new head. On a conflict nothing stays behind. */
export async function replay(
  worktreePath: string,
  head: string,
  base: string,
  target: string,
): Promise<string> {
  if (await isAncestor(worktreePath, base, head)) return head;
  const settings = [...(await gitIdentityFallbackArgs(worktreePath)), ...ONLY_THIS_BRANCH];
  try {
    await askGit(worktreePath, [...settings, 'rebase', END_OF_OPTIONS, base], { env: WITHOUT_EDITOR });
  } catch (error) {
    const files = await listConflictedFiles(worktreePath).catch(() => []);
    await runGitExit(worktreePath, ['rebase', '--abort'], withGitEnv()); // fails when it never began
    throw files.length > 0 ? new MergeConflictError(target, files, error) : error;
  }
  return commitOf(worktreePath, 'HEAD');
}

/** The files that a merge or rebase in progress could not join. */
export async function listConflictedFiles(worktreePath: string): Promise<string[]> {
  return parseNamesZ(await askGit(worktreePath, ['diff', '--name-only', '-z', '--diff-filter=U']));
}
