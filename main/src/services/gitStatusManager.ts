import { setTimeout as wait } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import PQueue from 'p-queue';
import type { GitStatus } from '../../../shared/types/gitDiff';
import type { LoggerLike } from '../../../shared/types/seams';
import type { Session } from '../../../shared/types/session';
import { errorMessage } from '../utils/errorMessage';
import { GitStatusLogger } from './git/gitStatusLogger';
import { readGitStatus } from './git/sessionStatus';
import { perfBump } from './perfTracer';

export interface GitStatusManagerDeps {
  sessionManager: {
    getSession(sessionId: string): Session | undefined;
    getProjectForSession(sessionId: string): { path: string } | undefined;
    getAllSessions(): Promise<Session[]>;
  };
  /** Told of a session whose status is another than before. */
  onStatusChanged?: (sessionId: string, status: GitStatus) => void;
  logger: LoggerLike;
}

export interface CachedGitStatus {
  status: GitStatus;
  /** Milliseconds since the epoch. */
  lastChecked: number;
}

interface PendingRefresh {
  timer: NodeJS.Timeout;
  /** Shared by all who asked since the last refresh. */
  result: Promise<GitStatus | null>;
  settle: (result: GitStatus | null | Promise<GitStatus | null>) => void;
}

interface StatusRead {
  cancellation: AbortController;
  hasStarted: boolean;
  result: Promise<GitStatus | null>;
}

const CACHE_TTL_MS = 5_000;
export const DEBOUNCE_MS = 500;
export const MAX_CONCURRENT_OPERATIONS = 4;
const INITIAL_LOAD_DELAY_MS = 100;

/**
 * Knows the git status of every session. Nothing here runs on a timer of its own: refreshes come from turns that
 * end, files that change and branches that move. A read that fails leaves the last known status.
 */
export class GitStatusManager {
  private readonly cache = new Map<string, CachedGitStatus>();
  private readonly pendingRefreshes = new Map<string, PendingRefresh>();
  /** The latest of each session. One session never has two running. */
  private readonly reads = new Map<string, StatusRead>();
  /** The only place that limits reads. Whoever waited in it for a second turn could wait for ever. */
  private readonly readQueue = new PQueue({ concurrency: MAX_CONCURRENT_OPERATIONS });
  private readonly initialLoads = new Set<string>();
  private isLoadingInitially = false;
  private readonly gitLogger: GitStatusLogger;

  constructor(private readonly deps: GitStatusManagerDeps) {
    this.gitLogger = new GitStatusLogger(deps.logger);
  }

  /** Null when git gave no answer. */
  async getGitStatus(sessionId: string): Promise<GitStatus | null> {
    return this.freshStatus(sessionId) ?? this.read(sessionId);
  }

  /** What is known, without asking git. */
  getCachedStatus(sessionId: string): CachedGitStatus | undefined {
    return this.cache.get(sessionId);
  }

  /** What is known now. The rest follows in the background, a few sessions at a time. */
  queueInitialLoad(sessionId: string): GitStatus | null {
    const fresh = this.freshStatus(sessionId);
    if (fresh) return fresh;
    this.initialLoads.add(sessionId);
    if (!this.isLoadingInitially) void this.processInitialLoads();
    return this.lastStatus(sessionId);
  }

  /** Reads the status once nobody has asked for a while. Everybody who asked meanwhile gets that answer. */
  refreshSessionGitStatus(sessionId: string, _isUserInitiated = false): Promise<GitStatus | null> {
    perfBump('git.status.refresh');
    const earlier = this.pendingRefreshes.get(sessionId);
    if (earlier) {
      clearTimeout(earlier.timer);
      this.gitLogger.logDebounce(sessionId, 'cancelled');
    }
    this.gitLogger.logDebounce(sessionId, 'start');
    const timer = setTimeout(() => this.runPendingRefresh(sessionId), DEBOUNCE_MS);
    const pending = { ...(earlier ?? deferredStatus()), timer };
    this.pendingRefreshes.set(sessionId, pending);
    return pending.result;
  }

  async refreshGitStatusForProject(projectId: number): Promise<void> {
    try {
      const sessions = (await this.liveSessions()).filter((session) => session.projectId === projectId);
      await Promise.all(sessions.map(({ id }) => this.refreshSessionGitStatus(id)));
    } catch (error) {
      this.logError(`Failed to refresh git status for project ${projectId}:`, error);
    }
  }

  async refreshAllSessions(): Promise<void> {
    try {
      const sessions = (await this.liveSessions()).filter(({ worktreePath }) => worktreePath);
      this.gitLogger.logPollStart(sessions.length);
      const answers = await Promise.all(sessions.map(({ id }) => this.refreshSessionGitStatus(id)));
      const successes = answers.filter(Boolean).length;
      this.gitLogger.logPollComplete(successes, answers.length - successes);
    } catch (error) {
      this.logError('Critical error during refresh:', error);
    }
  }

  async updateGitStatusAfterRebase(sessionId: string): Promise<void> {
    await this.refreshSessionGitStatus(sessionId);
  }

  /** Every session of the project now stands differently towards the main branch. */
  updateProjectGitStatusAfterMainUpdate(projectId: number): Promise<void> {
    return this.refreshGitStatusForProject(projectId);
  }

  /** Ends the read in flight and the one to come. Those who wait for them get the last known status. */
  cancelSessionGitStatus(sessionId: string): void {
    this.initialLoads.delete(sessionId);
    this.reads.get(sessionId)?.cancellation.abort();
    this.reads.delete(sessionId);
    const pending = this.pendingRefreshes.get(sessionId);
    if (!pending) return;
    clearTimeout(pending.timer);
    this.pendingRefreshes.delete(sessionId);
    pending.settle(this.lastStatus(sessionId));
  }

  cancelMultipleGitStatus(sessionIds: readonly string[]): void {
    for (const sessionId of sessionIds) this.cancelSessionGitStatus(sessionId);
  }

  /** For a session whose worktree is gone. */
  clearGitStatusCache(sessionId: string): void {
    this.cancelSessionGitStatus(sessionId);
    this.cache.delete(sessionId);
  }

  stopPolling(): void {
    this.gitLogger.logSummary();
    this.initialLoads.clear();
    this.cancelMultipleGitStatus([...this.reads.keys(), ...this.pendingRefreshes.keys()]);
  }

  private runPendingRefresh(sessionId: string): void {
    const pending = this.pendingRefreshes.get(sessionId);
    this.pendingRefreshes.delete(sessionId);
    this.gitLogger.logDebounce(sessionId, 'complete');
    pending?.settle(this.readAnew(sessionId));
  }

  private async processInitialLoads(): Promise<void> {
    this.isLoadingInitially = true;
    while (this.initialLoads.size > 0) {
      const batch = [...this.initialLoads].slice(0, MAX_CONCURRENT_OPERATIONS);
      for (const sessionId of batch) this.initialLoads.delete(sessionId);
      await Promise.all(batch.map((sessionId) => this.read(sessionId)));
      if (this.initialLoads.size > 0) await wait(INITIAL_LOAD_DELAY_MS);
    }
    this.isLoadingInitially = false;
  }

  /** Joins a read that is on its way. */
  private read(sessionId: string): Promise<GitStatus | null> {
    return (this.reads.get(sessionId) ?? this.startRead(sessionId)).result;
  }

  /** The same, but a read that is running may have looked before the latest change, so another one follows it. */
  private readAnew(sessionId: string): Promise<GitStatus | null> {
    const latest = this.reads.get(sessionId);
    return latest?.hasStarted ? this.startRead(sessionId, latest).result : this.read(sessionId);
  }

  private startRead(sessionId: string, earlier?: StatusRead): StatusRead {
    const cancellation = earlier?.cancellation ?? new AbortController();
    const runInTurn = () =>
      this.readQueue.add(() => {
        read.hasStarted = true;
        return this.readAndRemember(sessionId, cancellation.signal);
      });
    const result = Promise.resolve(earlier?.result).then(runInTurn);
    const read: StatusRead = { cancellation, hasStarted: false, result };
    this.reads.set(sessionId, read);
    void result.then(() => {
      if (this.reads.get(sessionId) === read) this.reads.delete(sessionId);
    });
    return read;
  }

  private async readAndRemember(sessionId: string, signal: AbortSignal): Promise<GitStatus | null> {
    try {
      const worktreePath = this.deps.sessionManager.getSession(sessionId)?.worktreePath;
      const project = this.deps.sessionManager.getProjectForSession(sessionId);
      if (signal.aborted || !worktreePath || !project) return null;
      const status = await readGitStatus(worktreePath, project.path, signal);
      if (signal.aborted) return null; // a newer read may have answered already
      this.remember(sessionId, status);
      return status;
    } catch (error) {
      if (!signal.aborted) this.logError(`Error fetching status for session ${sessionId}:`, error);
      return null;
    }
  }

  private remember(sessionId: string, status: GitStatus): void {
    const before = this.lastStatus(sessionId);
    this.cache.set(sessionId, { status, lastChecked: Date.now() });
    if (!isDeepStrictEqual(before, status)) this.deps.onStatusChanged?.(sessionId, status);
  }

  private freshStatus(sessionId: string): GitStatus | null {
    const cached = this.cache.get(sessionId);
    return cached && Date.now() - cached.lastChecked < CACHE_TTL_MS ? cached.status : null;
  }

  private lastStatus(sessionId: string): GitStatus | null {
    return this.cache.get(sessionId)?.status ?? null;
  }

  private async liveSessions(): Promise<Session[]> {
    const sessions = await this.deps.sessionManager.getAllSessions();
    return sessions.filter(({ archived, status }) => !archived && status !== 'error');
  }

  private logError(message: string, error: unknown): void {
    this.deps.logger.error(`[GitStatus] ${message}`, { error: errorMessage(error) });
  }
}

function deferredStatus(): Omit<PendingRefresh, 'timer'> {
  let settle: PendingRefresh['settle'] = () => {};
  const result = new Promise<GitStatus | null>((resolve) => {
    settle = resolve;
  });
  return { result, settle };
}
