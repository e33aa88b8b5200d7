import { EventEmitter } from 'node:events';
import type { GitDiffResult } from '../../../shared/types/gitDiff';
import type { LoggerLike } from '../../../shared/types/seams';
import { askGit, emptyTree } from './git';
import type { GitDiffManager } from './gitDiffManager';
import type { SessionManager } from './sessionManager';

type ExecutionEvents = {
  'execution-started': [turn: { sessionId: string; executionSequence: number }];
  'execution-cancelled': [turn: { sessionId: string; executionSequence: number }];
};

interface ExecutionContext {
  sessionId: string;
  worktreePath: string;
  promptMarkerId?: number;
  /** Empty in a repository without commits. */
  beforeCommitHash: string;
  /** Counts the turns of the session, from 1. */
  executionSequence: number;
  prompt: string;
}

/** Stores what each turn of an agent changed in its session's worktree. */
export class ExecutionTracker extends EventEmitter<ExecutionEvents> {
  private readonly activeExecutions = new Map<string, ExecutionContext>();

  constructor(
    private readonly sessionManager: SessionManager,
    private readonly gitDiffManager: GitDiffManager,
    private readonly logger: LoggerLike = console,
  ) {
    super();
  }

  /** A turn that was tracked until now is forgotten without a row. */
  async startExecution(
    sessionId: string,
    worktreePath: string,
    promptMarkerId: number | undefined,
    prompt: string,
  ): Promise<void> {
    this.logger.info(`[ExecutionTracker] Starting execution tracking for session ${sessionId}`);
    try {
      const executionSequence = await this.sessionManager.getNextExecutionSequence(sessionId);
      const beforeCommitHash = await this.gitDiffManager.getCurrentCommitHash(worktreePath);
      this.logger.info(
        `[ExecutionTracker] Starting from commit: ${beforeCommitHash}, sequence: ${executionSequence}`,
      );
      const place = { sessionId, worktreePath, promptMarkerId, prompt };
      this.activeExecutions.set(sessionId, { ...place, beforeCommitHash, executionSequence });
      this.emit('execution-started', { sessionId, executionSequence });
    } catch (error) {
      this.logger.error(`Failed to start execution tracking for session ${sessionId}:`, {
        error: String(error),
      });
      throw error;
    }
  }

  /** Rejects when git cannot tell what changed; the turn then has no row. */
  async endExecution(sessionId: string): Promise<void> {
    const turn = this.activeExecutions.get(sessionId);
    if (!turn) return;
    this.activeExecutions.delete(sessionId); // the next turn may begin while git still works on this one
    const { diff, commitMessage } = await this.captureTurn(turn);
    this.sessionManager.db.createExecutionDiff({
      session_id: sessionId,
      prompt_marker_id: turn.promptMarkerId,
      execution_sequence: turn.executionSequence,
      git_diff: diff.diff,
      files_changed: diff.changedFiles,
      stats_additions: diff.stats.additions,
      stats_deletions: diff.stats.deletions,
      stats_files_changed: diff.stats.filesChanged,
      before_commit_hash: turn.beforeCommitHash,
      after_commit_hash: diff.afterHash,
      commit_message: commitMessage,
    });
  }

  cancelExecution(sessionId: string): void {
    const turn = this.activeExecutions.get(sessionId);
    if (!turn) return;
    this.logger.debug(`Cancelling execution tracking for session ${sessionId}`);
    this.activeExecutions.delete(sessionId);
    this.emit('execution-cancelled', { sessionId, executionSequence: turn.executionSequence });
  }

  isTracking(sessionId: string): boolean {
    return this.activeExecutions.has(sessionId);
  }

  /** Without a commit of its own, a turn shows everything since the last commit, earlier turns included. */
  private async captureTurn({
    worktreePath,
    beforeCommitHash,
  }: ExecutionContext): Promise<{ diff: GitDiffResult; commitMessage?: string }> {
    const head = await this.gitDiffManager.getCurrentCommitHash(worktreePath);
    if (head === beforeCommitHash) {
      return { diff: await this.gitDiffManager.captureWorkingDirectoryDiff(worktreePath) };
    }
    // Git reads a range without a start as HEAD against HEAD, which is nothing.
    const start = beforeCommitHash || (await emptyTree(worktreePath));
    const diff = await this.gitDiffManager.captureCommitDiff(worktreePath, start, head);
    const commitMessage = await askGit(worktreePath, ['log', '-1', '--format=%B', head]);
    return { diff, commitMessage: commitMessage.trim() };
  }
}
