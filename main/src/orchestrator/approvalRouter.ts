import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type PQueue from 'p-queue';
import { APPROVAL_SOURCE } from '../../../shared/types/reviews';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { errorMessage } from '../utils/errorMessage';
import { recoverApprovals } from './inbox/approvalRecovery';
import {
  decideApproval,
  findUnawaitedApproval,
  insertApproval,
  pendingApprovalsOfRun,
  setApprovalAwaited,
} from './inbox/approvalTable';
import { type Ask, AskBook } from './inbox/askBook';
import { askerOf } from './inbox/askers';
import { isChatRun, resumeFromApproval } from './inbox/gateRunStatus';
import { APPROVAL_WAIT_POLL_MS, type RunGates, RunNotRunningError, runGatesOf } from './inbox/runGates';
import { makeLoggerLike } from './loggerLike';
import { coWritePermissionReviewItem, resolvePermissionReviewItem } from './reviewItemListing';
import { emitReviewItemChangedById } from './reviewItemRouter';
import { emitGuarded } from './rpc/events';
import { announceRun, moveRun, readRunStatus } from './runs/transitions';

export { APPROVAL_WAIT_POLL_MS, RunNotRunningError };

/** A tool call that waits for a person, whatever agent makes it. */
export interface ApprovalRequest {
  id: string;
  runId: string;
  toolName: string;
  input: Record<string, unknown>;
  /** Milliseconds since 1970. */
  timestamp: number;
}

export interface ApprovalDecision {
  behavior: 'allow' | 'deny';
  /** What the agent reads of a denial. */
  message?: string;
  /** The tool runs with this instead of what the agent wanted. */
  updatedInput?: Record<string, unknown>;
}

export interface ApprovalDecidedEvent {
  approvalId: string;
  decision: 'approved' | 'rejected';
}

export class ApprovalNotFoundError extends Error {
  override readonly name = 'ApprovalNotFoundError';
  readonly code = 'not_found';

  constructor(approvalId: string) {
    super(`No pending approval found with id ${approvalId}`);
  }
}

type ApprovalAsk = Ask<ApprovalRequest, ApprovalDecision>;

/**
 * Every tool call that needs a person's leave. While one is open its run stands still, and further ones wait.
 *
 * Emits "approvalCreated" with the request and "approvalDecided" with {approvalId, decision}, each after the
 * commit; a listener may decide at once.
 */
export class ApprovalRouter extends EventEmitter {
  private static instance: ApprovalRouter | undefined;
  private readonly gates: RunGates;
  private readonly asks: AskBook<ApprovalRequest, ApprovalDecision>;
  private isPaused = false;

  private constructor(
    private readonly db: DatabaseLike,
    private readonly logger: LoggerLike,
  ) {
    super();
    this.setMaxListeners(0);
    this.gates = runGatesOf(db);
    this.asks = new AskBook('approval', this.gates);
  }

  static initialize(db: DatabaseLike, logger: LoggerLike = makeLoggerLike()): ApprovalRouter {
    ApprovalRouter.instance = new ApprovalRouter(db, logger);
    return ApprovalRouter.instance;
  }

  static getInstance(): ApprovalRouter {
    if (ApprovalRouter.instance) return ApprovalRouter.instance;
    throw new Error('ApprovalRouter has not been initialized. Start-up does so once the run queues exist.');
  }

  /**
   * Waits for a person's decision, however long it takes. `socketReply` gets it too, but only a person's.
   * `source` names the agent, so that its end settles only what it asked. `mayPass` is asked again when the call has
   * its turn: the person may have allowed such calls meanwhile.
   */
  requestApproval(
    runId: string,
    toolName: string,
    input: Record<string, unknown>,
    socketReply: (decision: ApprovalDecision) => void,
    source?: string,
    mayPass: () => boolean = () => false,
  ): Promise<ApprovalDecision> {
    const request = { id: randomUUID(), runId, toolName, input, timestamp: Date.now() };
    const settle = (): ApprovalDecision | undefined =>
      readRunStatus(this.db, runId) === 'running' && mayPass() ? { behavior: 'allow' } : undefined;
    return this.asks.enter(request, socketReply, source, (ask) => this.open(ask), settle);
  }

  /** A person's decision. A denial refuses the one call; the agent goes on. */
  async respond(approvalId: string, decision: ApprovalDecision): Promise<void> {
    const ask = this.asks.findOpen(approvalId);
    if (ask) this.deliver(ask, decision);
    else if (!this.settleStalePendingApproval(approvalId, decision))
      throw new ApprovalNotFoundError(approvalId);
  }

  /** For a quit: whoever stops waiting from now on was cut off, and what is open stays so for the next start. */
  pause(): void {
    this.isPaused = true;
  }

  getPending(): ApprovalRequest[] {
    return this.asks.openRequests();
  }

  getApprovalQueue(runId: string): PQueue {
    return this.gates.queueOf(runId);
  }

  /** The run or its agents have ended. What becomes of its status is the caller's to say, unless it is a chat. */
  clearPendingForRun(runId: string): void {
    const message = 'The run was terminated before anybody decided about this call.';
    const wasStopped = this.endAsks('clearPendingForRun', this.asks.of(runId), message, 'run_terminated');
    if (this.isPaused) return;
    this.attempt('clearPendingForRun', runId, () => {
      const leftBehind = pendingApprovalsOfRun(this.db, runId);
      for (const { id } of leftBehind) this.reject('clearPendingForRun', id, 'run_terminated')?.();
      // Nobody else would let the chat go on, and its next call would wait behind a gate that is gone.
      if ((wasStopped || leftBehind.some(({ awaited }) => awaited)) && isChatRun(this.db, runId))
        this.resume(runId);
    });
  }

  /** One agent of the run has ended; the others go on. */
  clearPendingForSource(runId: string, source: string): void {
    const message = 'Agent invocation ended before approval could be processed';
    const asks = this.asks.of(runId, source);
    if (this.endAsks('clearPendingForSource', asks, message, 'invocation_terminated')) this.resume(runId);
  }

  /** Whoever carried the calls is gone, and the agent goes on without an answer. */
  abandonPendingForRun(runId: string, source?: string): void {
    const message = 'The connection that asked for this approval was disconnected.';
    const asks = this.asks.of(runId, source);
    if (this.endAsks('abandonPendingForRun', asks, message, 'disconnected')) this.resume(runId);
  }

  /**
   * The agent has stopped waiting but may ask the same again, so what stands before a person stays there. True
   * when the run stood still for it: the agent goes on, so call `resumeOrphanedRun`.
   */
  orphanPendingForRun(runId: string, source?: string): boolean {
    const asks = this.asks.of(runId, source);
    for (const ask of asks) {
      this.asks.remove(ask);
      if (ask.isOpen && !this.isPaused) {
        const { id } = ask.request;
        this.attempt('orphanPendingForRun', id, () => setApprovalAwaited(this.db, id, false));
      }
      ask.release({ behavior: 'deny', message: 'The agent stopped waiting for a decision.' });
    }
    return !this.isPaused && asks.some(({ isOpen }) => isOpen);
  }

  /** An agent of the run is gone, so nobody comes back to what it has stopped waiting for. */
  withdrawOrphans(runId: string): void {
    if (this.isPaused) return;
    this.attempt('withdrawOrphans', runId, () => {
      for (const { id, awaited } of pendingApprovalsOfRun(this.db, runId)) {
        if (!awaited) this.reject('withdrawOrphans', id, 'invocation_terminated')?.();
      }
    });
  }

  resumeOrphanedRun(runId: string): void {
    this.resume(runId);
  }

  /**
   * At start-up: nobody waits any longer for what the last process left open. Answers how many runs have failed
   * over it. Announces nothing, since nothing is shown yet.
   */
  recoverStaleAwaitingReview(): number {
    return recoverApprovals(this.db);
  }

  /** Answers how to bring it before a person, unless its card is there already. */
  private open(ask: ApprovalAsk): () => void {
    const { runId, toolName, input, timestamp } = ask.request;
    const now = new Date(timestamp).toISOString();
    const approval = { id: ask.request.id, runId, toolName, inputJson: JSON.stringify(input), now };
    const earlierId = findUnawaitedApproval(this.db, approval);
    const { parked, reviewItemId } = this.db.transaction(() => {
      const parked = moveRun(this.db, runId, { from: 'running', to: 'awaiting_review' });
      if (earlierId) {
        setApprovalAwaited(this.db, earlierId, true);
        return { parked, reviewItemId: null };
      }
      insertApproval(this.db, approval);
      const asker = askerOf(ask.source);
      const item = { runId, asker, toolName, input, approvalId: approval.id, source: APPROVAL_SOURCE, now };
      return { parked, reviewItemId: coWritePermissionReviewItem(this.db, item) };
    })();
    if (earlierId) ask.request = { ...ask.request, id: earlierId };
    return () => {
      announceRun(this.db, parked);
      if (!earlierId) emitGuarded(this, 'approvalCreated', ask.request);
      if (reviewItemId) emitReviewItemChangedById(this.db, reviewItemId, 'created');
    };
  }

  private deliver(ask: ApprovalAsk, decision: ApprovalDecision): void {
    const { id, runId } = ask.request;
    const now = new Date().toISOString();
    const { resumed, delivered, announce } = this.db.transaction(() => {
      const resumed = resumeFromApproval(this.db, runId);
      // An agent whose run has been canceled, or has ended, must not be told to go ahead.
      const isAlive = resumed !== null || readRunStatus(this.db, runId) === 'running';
      const isAllowed = isAlive && decision.behavior === 'allow';
      const message = 'The run was stopped before this decision reached it.';
      const delivered: ApprovalDecision =
        isAlive || decision.behavior !== 'allow' ? decision : { behavior: 'deny', message };
      return { resumed, delivered, announce: this.decide(id, isAllowed, 'user', now) };
    })();

    this.asks.remove(ask); // so that a second answer finds nothing
    this.attempt('respond', id, () => ask.socketReply(delivered));
    ask.release(delivered);
    announceRun(this.db, resumed);
    announce?.();
  }

  /** For an approval that no call waits for any longer: the row is settled, and its run left alone. */
  private settleStalePendingApproval(approvalId: string, decision: ApprovalDecision): boolean {
    try {
      const now = new Date().toISOString();
      const isAllowed = decision.behavior === 'allow';
      const announce = this.db.transaction(() => this.decide(approvalId, isAllowed, 'user', now))();
      announce?.();
      return announce !== undefined;
    } catch (error) {
      this.logger.warn(
        `[ApprovalRouter] settleStalePendingApproval: DB update failed for ${approvalId}: ${errorMessage(error)}`,
      );
      return false;
    }
  }

  /** Denies them in the system's name. True when one of them was what the run stood still for. */
  private endAsks(operation: string, asks: ApprovalAsk[], message: string, resolution: string): boolean {
    for (const ask of asks) {
      this.asks.remove(ask);
      const isSettled = ask.isOpen && !this.isPaused;
      const announce = isSettled ? this.reject(operation, ask.request.id, resolution) : undefined;
      ask.release({ behavior: 'deny', message });
      announce?.();
    }
    return !this.isPaused && asks.some(({ isOpen }) => isOpen);
  }

  private reject(operation: string, approvalId: string, resolution: string): (() => void) | undefined {
    const now = new Date().toISOString();
    return this.attempt(operation, approvalId, () =>
      this.db.transaction(() => this.decide(approvalId, false, 'system', now, resolution))(),
    );
  }

  /** Belongs into a transaction. Answers how to announce it, or nothing when it was settled before. */
  private decide(
    approvalId: string,
    isAllowed: boolean,
    decidedBy: 'user' | 'system',
    now: string,
    resolution?: string,
  ): (() => void) | undefined {
    const decision = isAllowed ? 'approved' : 'rejected';
    if (!decideApproval(this.db, approvalId, decision, decidedBy, now)) return undefined;
    const item = resolvePermissionReviewItem(this.db, approvalId, decidedBy, resolution ?? decision, now);
    return () => {
      emitGuarded(this, 'approvalDecided', { approvalId, decision } satisfies ApprovalDecidedEvent);
      if (item) emitReviewItemChangedById(this.db, item, 'resolved');
    };
  }

  /** Unless another call or question is open, for which it stands still as well. */
  private resume(runId: string): void {
    if (this.gates.openGatesOf(runId).length > 0) return;
    announceRun(
      this.db,
      this.attempt('resume', runId, () => resumeFromApproval(this.db, runId)),
    );
  }

  /** What fails here must not leave an agent waiting. */
  private attempt<Result>(operation: string, id: string, work: () => Result): Result | undefined {
    try {
      return work();
    } catch (error) {
      this.logger.warn(`[ApprovalRouter] ${operation} failed for ${id}: ${errorMessage(error)}`);
      return undefined;
    }
  }
}
