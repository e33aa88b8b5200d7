import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { LoggerLike } from '../../../shared/types/seams';
import { inBackground } from '../utils/background';
import { askGit } from './git';
import { GitFileWatcher } from './gitFileWatcher';
import { watchFolder } from './watchTree';

const COALESCE_MS = 300;

/** Tells the Diff tab when to look again. */
export class WorktreeChangeNotifier {
  constructor(private readonly logger: LoggerLike = console) {}

  /** Calls `listener` once for each burst of changes, until the returned function is called. */
  subscribe(sessionId: string, worktreePath: string, listener: () => void): () => void {
    let waiting: NodeJS.Timeout | undefined;
    const announce = () => {
      waiting ??= setTimeout(() => {
        waiting = undefined;
        inBackground(`[WorktreeChange] listener of session ${sessionId}`, this.logger, listener);
      }, COALESCE_MS);
    };

    const files = new GitFileWatcher({ mode: 'always', logger: this.logger });
    files.on('needs-refresh', announce);
    files.startWatching(sessionId, worktreePath);
    const undo = [() => clearTimeout(waiting), () => files.stopAll()];

    let isOver = false;
    inBackground(`[WorktreeChange] watching git in ${worktreePath}`, this.logger, async () => {
      const gitFolder = await findGitFolder(worktreePath);
      if (!isOver) undo.push(...watchGitFolder(gitFolder, announce));
    });

    return () => {
      isOver = true;
      for (const step of undo.splice(0).reverse()) step();
    };
  }
}

/** A linked worktree has its own below the main repository. */
async function findGitFolder(worktreePath: string): Promise<string> {
  const answer = await askGit(worktreePath, ['rev-parse', '--git-dir']);
  return resolve(worktreePath, answer.replace(/\r?\n$/, ''));
}

/**
 * Hears of staging, commits, merges and switches. Git replaces these files, so a watch on one of them would hear of the
 * first change only.
 */
function watchGitFolder(gitFolder: string, onChange: () => void): (() => void)[] {
  const watchFiles = (folder: string, names: string[]) => {
    const watcher = watchFolder(folder, {}, (name) => {
      if (names.includes(name)) onChange();
    });
    return () => watcher.close();
  };
  const undo = [watchFiles(gitFolder, ['index', 'HEAD', 'MERGE_HEAD'])];
  const logs = join(gitFolder, 'logs'); // a commit moves the branch, and only this tells of it here
  if (existsSync(logs)) undo.push(watchFiles(logs, ['HEAD']));
  return undo;
}
