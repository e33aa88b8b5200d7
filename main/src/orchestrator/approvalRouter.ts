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
import { isChatRun, moveRun, readRunStatus, resumeFromApproval } from './inbox/gateRunStatus';
import {
  APPROVAL_WAIT_POLL_MS,
  type Gate,
  type RunGates,
  RunNotRunningError,
  runGatesOf,
} from './inbox/runGates';
import { makeLoggerLike } from './loggerLike';
import { coWritePermissionReviewItem, resolvePermissionReviewItem } from './reviewItemListing';
import { emitReviewItemChangedById } from './reviewItemRouter';
import { emitGuarded, emitRunStatusChanged } from './rpc/events';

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

/** A call whose agent waits, from the moment it asks. */
interface Ask extends Gate {
  kind: 'approval';
  request: ApprovalRequest;
  /** Stands before a person, with a row of its own. Until then it waits for its turn. */
  isOpen: boolean;
  release: (decision: ApprovalDecision) => void;
  socketReply: (decision: ApprovalDecision) => void;
}

/**
 * Every tool call that needs a person's leave. While one is open its run stands still, and further ones wait.
 *
 * Emits "approvalCreated" with the request and "approvalDecided" with {approvalId, decision}, each after the
 * commit; a listener may decide at once.
 */
export class ApprovalRouter extends EventEmitter {
  private static instance: ApprovalRouter | undefined;
  private readonly asks = new Map<string, Ask>();
  private readonly gates: RunGates;

  private constructor(
    private readonly db: DatabaseLike,
    private readonly logger: LoggerLike,
  ) {
    super();
    this.setMaxListeners(0);
    this.gates = runGatesOf(db);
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
   * `source` names the agent, so that its end settles only what it asked.
   */
  requestApproval(
    runId: string,
    toolName: string,
    input: Record<string, unknown>,
    socketReply: (decision: ApprovalDecision) => void,
    source?: string,
  ): Promise<ApprovalDecision> {
    return new Promise((release, reject) => {
      const request = { id: randomUUID(), runId, toolName, input, timestamp: Date.now() };
      const ask: Ask = { kind: 'approval', runId, source, request, isOpen: false, release, socketReply };
      this.asks.set(request.id, ask);
      const isWanted = () => this.asks.has(request.id);
      this.gates
        .admit(ask, isWanted, () => this.open(ask))
        .catch((error) => {
          this.asks.delete(request.id);
          reject(error);
        });
    });
  }

  /** A person's decision. A denial refuses the one call; the agent goes on. */
  async respond(approvalId: string, decision: ApprovalDecision): Promise<void> {
    const ask = this.asks.get(approvalId);
    if (!ask?.isOpen) {
      if (this.settleStalePendingApproval(approvalId, decision)) return;
      throw new ApprovalNotFoundError(approvalId);
    }
    // First of all, so that a second answer finds nothing.
    this.asks.delete(approvalId);
    try {
      this.deliver(ask, decision);
    } catch (error) {
      this.asks.set(approvalId, ask); // nothing was written, and the agent still waits
      throw error;
    }
  }

  getPending(): ApprovalRequest[] {
    return [...this.asks.values()].filter(({ isOpen }) => isOpen).map(({ request }) => request);
  }

  getApprovalQueue(runId: string): PQueue {
    return this.gates.queueOf(runId);
  }

  /** The run or its agents have ended. What becomes of its status is the caller's to say, unless it is a chat. */
  clearPendingForRun(runId: string): void {
    const message = 'The run was terminated before anybody decided about this call.';
    const wasStopped = this.endAsks('clearPendingForRun', this.asksOf(runId), message, 'run_terminated');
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
    const asks = this.asksOf(runId, source);
    if (this.endAsks('clearPendingForSource', asks, message, 'invocation_terminated')) this.resume(runId);
  }

  /** Whoever carried the calls is gone, and the agent goes on without an answer. */
  abandonPendingForRun(runId: string, source?: string): void {
    const message = 'The connection that asked for this approval was disconnected.';
    const asks = this.asksOf(runId, source);
    if (this.endAsks('abandonPendingForRun', asks, message, 'disconnected')) this.resume(runId);
  }

  /**
   * The agent has stopped waiting but may ask the same again, so what stands before a person stays there. True
   * when the run stood still for it: the agent goes on, so call `resumeOrphanedRun`.
   */
  orphanPendingForRun(runId: string, source?: string): boolean {
    const asks = this.asksOf(runId, source);
    for (const ask of asks) {
      this.remove(ask);
      if (ask.isOpen) {
        const { id } = ask.request;
        this.attempt('orphanPendingForRun', id, () => setApprovalAwaited(this.db, id, false));
      }
      ask.release({ behavior: 'deny', message: 'The agent stopped waiting for a decision.' });
    }
    return asks.some(({ isOpen }) => isOpen);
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

  private asksOf(runId: string, source?: string): Ask[] {
    const isMeant = (ask: Ask) => ask.runId === runId && (source === undefined || ask.source === source);
    return [...this.asks.values()].filter(isMeant);
  }

  private open(ask: Ask): void {
    const { runId, toolName, input, timestamp } = ask.request;
    const now = new Date(timestamp).toISOString();
    const inputJson = JSON.stringify(input);
    const approval = { id: ask.request.id, runId, toolName, inputJson, now };
    const earlierId = findUnawaitedApproval(this.db, approval);
    const reviewItemId = this.db.transaction(() => {
      moveRun(this.db, runId, 'running', 'awaiting_review', now);
      if (earlierId) {
        setApprovalAwaited(this.db, earlierId, true);
        return null;
      }
      insertApproval(this.db, approval);
      const item = { runId, toolName, input, approvalId: approval.id, source: APPROVAL_SOURCE, now };
      return coWritePermissionReviewItem(this.db, item);
    })();

    if (earlierId) {
      this.asks.delete(approval.id);
      ask.request = { ...ask.request, id: earlierId };
      this.asks.set(earlierId, ask);
    }
    ask.isOpen = true;
    this.gates.opened(ask);
    emitRunStatusChanged(runId, 'awaiting_review');
    if (earlierId) return; // its card is there already
    emitGuarded(this, 'approvalCreated', ask.request);
    if (reviewItemId) emitReviewItemChangedById(this.db, reviewItemId, 'created');
  }

  private deliver(ask: Ask, decision: ApprovalDecision): void {
    const { id, runId } = ask.request;
    const now = new Date().toISOString();
    const { isResumed, delivered, announce } = this.db.transaction(() => {
      const isResumed = resumeFromApproval(this.db, runId, now);
      // An agent whose run has been canceled, or has ended, must not be told to go ahead.
      const isAlive = isResumed || readRunStatus(this.db, runId) === 'running';
      const isAllowed = isAlive && decision.behavior === 'allow';
      const message = 'The run was stopped before this decision reached it.';
      const delivered: ApprovalDecision =
        isAlive || decision.behavior !== 'allow' ? decision : { behavior: 'deny', message };
      return { isResumed, delivered, announce: this.decide(id, isAllowed, 'user', now) };
    })();

    this.gates.closed(ask);
    this.attempt('respond', id, () => ask.socketReply(delivered));
    ask.release(delivered);
    if (isResumed) emitRunStatusChanged(runId, 'running');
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
  private endAsks(operation: string, asks: Ask[], message: string, resolution: string): boolean {
    for (const ask of asks) {
      this.remove(ask);
      const announce = ask.isOpen ? this.reject(operation, ask.request.id, resolution) : undefined;
      ask.release({ behavior: 'deny', message });
      announce?.();
    }
    return asks.some(({ isOpen }) => isOpen);
  }

  private remove(ask: Ask): void {
    this.asks.delete(ask.request.id);
    if (ask.isOpen) this.gates.closed(ask);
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
    const isResumed = this.attempt('resume', runId, () =>
      resumeFromApproval(this.db, runId, new Date().toISOString()),
    );
    if (isResumed) emitRunStatusChanged(runId, 'running');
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
