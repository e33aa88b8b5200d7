import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { askGit } from './askGit';
import { linkedWorktrees } from './cutOffWork';
import { gitFoldersAt, gitFoldersOf } from './gitFolders';

/** Whether the repository keeps the records of this worktree. The links between them may still name an earlier place. */
export function isWorktreeOf(repository: string, worktreePath: string): boolean {
  const [records = ''] = gitFoldersAt(worktreePath);
  const shared = gitFoldersOf(repository).at(-1);
  return (
    shared !== undefined &&
    existsSync(join(worktreePath, '.git')) &&
    existsSync(join(shared, 'worktrees', basename(records), 'gitdir'))
  );
}

/**
 * After a repository was moved, lets it and its worktrees find each other again, wherever these are. `follow` tells the
 * place that a path has by now; `known` are worktrees that git may list under a name that no link leads to any more.
 */
export async function relinkWorktrees(
  repository: string,
  known: readonly string[],
  follow: (path: string) => string,
): Promise<void> {
  const places = new Set([...linkedWorktrees(repository), ...known].map(follow));
  await askGit(repository, [
    ...['worktree', 'repair'],
    ...[...places].filter((place) => isWorktreeOf(repository, place)),
  ]);
}
