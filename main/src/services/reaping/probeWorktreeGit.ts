import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { askGit, getRepositoryCheckout, getWorktreeStatus, isPartOfOtherCheckout } from '../git';
import type { WorktreeGit } from './reapManifest';

/** What would be lost with the worktree, as git sees it now. Null where git cannot tell. */
export async function probeWorktreeGit(path: string): Promise<WorktreeGit | null> {
  try {
    if (await isPartOfOtherCheckout(path)) return null; // git would speak of the files around it
    const dirtyFileCount = (await getWorktreeStatus(path)).length;
    return { dirty: dirtyFileCount > 0, dirtyFileCount, aheadOfMain: await countOwnCommits(path) };
  } catch {
    return null; // half removed, or without its repository
  }
}

async function countOwnCommits(path: string): Promise<number | null> {
  const { branch } = await getRepositoryCheckout(path);
  if (!branch) return null;
  const question = ['rev-list', '--count', END_OF_OPTIONS, `refs/heads/${branch}..HEAD`];
  return Number(await askGit(path, question));
}
