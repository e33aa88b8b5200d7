import type { FSWatcher } from 'node:fs';
import { join } from 'node:path';
import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { gitFoldersOf } from '../git';
import { watchFolder } from './watchTree';

/**
 * Hears of staging, commits, merges and switches, none of which needs to change a file of the worktree. Until the
 * returned function is called.
 */
export function watchGitFolder(worktreePath: string, onChange: () => void, logger: LoggerLike): () => void {
  const [folder = worktreePath] = gitFoldersOf(worktreePath);
  const watchers: FSWatcher[] = [];
  try {
    watchers.push(watchFiles(folder, ['index', 'HEAD', 'MERGE_HEAD'], onChange));
    // A commit moves the branch, and only this tells of it here. A new repository has none yet.
    watchers.push(watchFiles(join(folder, 'logs'), ['HEAD'], onChange));
  } catch (error) {
    logger.debug(`[GitFolder] Not all of git is watched in ${worktreePath}`, { error: errorMessage(error) });
  }
  return () => {
    for (const watcher of watchers) watcher.close();
  };
}

/** Git replaces these files, so a watch on one of them would hear of the first change only. */
function watchFiles(folder: string, names: readonly string[], onChange: () => void): FSWatcher {
  return watchFolder(folder, {}, (name) => {
    if (names.includes(name)) onChange();
  });
}
