import { EventEmitter } from 'node:events';
import type { LoggerLike } from '../../../shared/types/seams';
import { errorMessage } from '../utils/errorMessage';
import { TreeWatch } from './fileWatch';
import { fastCheckWorkingDirectory } from './gitPlumbingCommands';

export interface GitFileWatcherOptions {
  /** "always" counts every change; otherwise git must see one too. */
  mode?: 'always' | 'check';
  logger?: LoggerLike;
}

interface WatchedSession {
  worktreePath: string;
  files: TreeWatch;
  quietTime?: NodeJS.Timeout;
  /** A quiet time has ended since the last check began. */
  isCheckDue: boolean;
  isChecking: boolean;
  /** What the last check found. Unknown counts as changed: the status shown may be an old one. */
  hadChanges: boolean;
}

const DEBOUNCE_MS = 1500;

const IGNORED_FOLDERS = ['.git/', 'node_modules/', '.halvoran/build-slots/'];
const IGNORED_NAMES = /^(\.#.*|#.*#|.*~|.*\.sw[px]|\.DS_Store|Thumbs\.db)$/; // editors and desktops leave these

/** Says which session's git status is out of date, once the files of its worktree have come to rest. */
export class GitFileWatcher extends EventEmitter<{ 'needs-refresh': [sessionId: string] }> {
  private readonly sessions = new Map<string, WatchedSession>();
  private readonly mode: 'always' | 'check';
  private readonly logger: LoggerLike;

  constructor({ mode = 'check', logger = console }: GitFileWatcherOptions = {}) {
    super();
    this.mode = mode;
    this.logger = logger;
  }

  startWatching(sessionId: string, worktreePath: string): void {
    this.stopWatching(sessionId);
    const onChange = (path: string) => this.handleFileChange(sessionId, path);
    const files = new TreeWatch(worktreePath, { onChange, logger: this.logger });
    this.sessions.set(sessionId, {
      worktreePath,
      files,
      isCheckDue: false,
      isChecking: false,
      hadChanges: true,
    });
  }

  stopWatching(sessionId: string): void {
    const session = this.sessions.get(sessionId);
    if (!session) return;
    session.files.stop();
    clearTimeout(session.quietTime);
    this.sessions.delete(sessionId);
    this.logger.debug(`[GitFileWatcher] Stopped watching session ${sessionId}`);
  }

  stopAll(): void {
    for (const sessionId of this.sessions.keys()) this.stopWatching(sessionId);
  }

  getStats(): { totalWatched: number; sessionsNeedingRefresh: number; totalWatchers: number } {
    const sessions = [...this.sessions.values()];
    return {
      totalWatched: sessions.length,
      sessionsNeedingRefresh: sessions.filter(({ quietTime, isCheckDue }) => quietTime || isCheckDue).length,
      totalWatchers: sessions.reduce((total, { files }) => total + files.size, 0),
    };
  }

  /** Whether a change of this file never shows in a git status. */
  shouldIgnoreFile(path: string): boolean {
    const isInFolder = (folder: string) => path.startsWith(folder) || path.includes(`/${folder}`);
    return IGNORED_FOLDERS.some(isInFolder) || IGNORED_NAMES.test(path.slice(path.lastIndexOf('/') + 1));
  }

  private handleFileChange(sessionId: string, path: string): void {
    const session = this.sessions.get(sessionId);
    if (!session || this.shouldIgnoreFile(path)) return;
    clearTimeout(session.quietTime);
    session.quietTime = setTimeout(() => {
      session.quietTime = undefined;
      session.isCheckDue = true;
      if (!session.isChecking) void this.check(sessionId, session);
    }, DEBOUNCE_MS);
  }

  /** Never rejects. Changes that come to rest while it runs get one more round. */
  private async check(sessionId: string, session: WatchedSession): Promise<void> {
    session.isChecking = true;
    while (session.isCheckDue) {
      session.isCheckDue = false;
      const isRefreshNeeded = this.mode === 'always' || (await this.looksDifferent(session));
      if (this.sessions.get(sessionId) !== session) return;
      if (isRefreshNeeded) this.emit('needs-refresh', sessionId);
    }
    session.isChecking = false;
  }

  /** A clean worktree differs only from one that was not: somebody committed or discarded the changes. */
  private async looksDifferent(session: WatchedSession): Promise<boolean> {
    const { hadChanges } = session;
    try {
      session.hadChanges = Object.values(await fastCheckWorkingDirectory(session.worktreePath)).includes(
        true,
      );
      return session.hadChanges || hadChanges;
    } catch (error) {
      this.logger.warn('[GitFileWatcher] Error in checkIfRefreshNeeded:', { error: errorMessage(error) });
      return true;
    }
  }
}
