import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { LoggerLike } from '../../../../shared/types/seams';
import { inBackground } from '../../utils/background';
import { askGit } from '../git';
import { watchFolder } from './watchTree';

/**
 * Hears of staging, commits, merges and switches, none of which needs to change a file of the worktree. Until the
 * returned function is called.
 */
export function watchGitFolder(worktreePath: string, onChange: () => void, logger: LoggerLike): () => void {
  const undo: (() => void)[] = [];
  let isOver = false;
  inBackground(`[GitFolder] watching git in ${worktreePath}`, logger, async () => {
    const folder = await findGitFolder(worktreePath);
    if (isOver) return;
    undo.push(watchFiles(folder, ['index', 'HEAD', 'MERGE_HEAD'], onChange));
    const logs = join(folder, 'logs'); // a commit moves the branch, and only this tells of it here
    if (existsSync(logs)) undo.push(watchFiles(logs, ['HEAD'], onChange));
  });
  return () => {
    isOver = true;
    for (const step of undo.splice(0)) step();
  };
}

/** A linked worktree has its own below the main repository. */
async function findGitFolder(worktreePath: string): Promise<string> {
  const answer = await askGit(worktreePath, ['rev-parse', '--git-dir']);
  return resolve(worktreePath, answer.replace(/\r?\n$/, ''));
}

/** Git replaces these files, so a watch on one of them would hear of the first change only. */
function watchFiles(folder: string, names: readonly string[], onChange: () => void): () => void {
  const watcher = watchFolder(folder, {}, (name) => {
    if (names.includes(name)) onChange();
  });
  return () => watcher.close();
}
