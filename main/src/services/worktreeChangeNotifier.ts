import type { LoggerLike } from '../../../shared/types/seams';
import { inBackground } from '../utils/background';
import { watchGitFolder } from './fileWatch';
import { GitFileWatcher } from './gitFileWatcher';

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
    const stopGitFolder = watchGitFolder(worktreePath, announce, this.logger);

    return () => {
      files.stopAll();
      stopGitFolder();
      clearTimeout(waiting);
    };
  }
}
