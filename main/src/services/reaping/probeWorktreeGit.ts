import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { askGit, getWorktreeStatus, listWorktrees } from '../git';
import type { WorktreeGit } from './reapManifest';

/** What would be lost with the worktree, as git sees it now. Null where git cannot tell. */
export async function probeWorktreeGit(path: string): Promise<WorktreeGit | null> {
  try {
    const dirtyFileCount = (await getWorktreeStatus(path)).length;
    return { dirty: dirtyFileCount > 0, dirtyFileCount, aheadOfMain: await countOwnCommits(path) };
  } catch {
    return null; // half removed, or without its repository
  }
}

async function countOwnCommits(path: string): Promise<number | null> {
  const [checkout] = await listWorktrees(path); // the first is the repository's own
  if (!checkout?.branch) return null;
  const question = ['rev-list', '--count', END_OF_OPTIONS, `refs/heads/${checkout.branch}..HEAD`];
  return Number(await askGit(path, question));
}
