import { randomBytes } from 'node:crypto';
import {
  DESIGN_BATCH_INFLIGHT_STATUSES,
  type FeedbackBatch,
  type FeedbackBatchStatus,
} from '../../../../shared/types/feedback';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { SerialQueues } from '../../utils/serialQueues';
import type { ArtifactRouter } from '../artifactRouter';
import { findBatch } from '../feedback/batchTable';
import type { TransitionBatch } from '../feedback/feedbackOps';
import type { FeedbackRouter } from '../feedbackRouter';
import { findDesignedIdea } from './designSession';
import { buildDesignRevisionPrompt, type SentComment } from './revisionTurn';

/** One that throws says nothing, and blocks nothing. */
export interface DesignOutboxGuards {
  isSessionAlive: (sessionId: string) => boolean;
  isIdeaLinkValid: (sessionId: string) => boolean;
  hasPrototypeArtifact: (runId: string) => boolean | Promise<boolean>;
}

/** A person reads these. */
export const DESIGN_OUTBOX_BLOCKED_REASONS = {
  noSessionBinding: 'These comments belong to no design session.',
  sessionClosed: 'The design session is closed.',
  ideaLinkBroken: 'The idea of this session is gone, or can no longer be designed.',
  prototypeMissing: 'There is no prototype yet to comment on.',
} as const;

export interface DesignFeedbackOutboxDeps {
  db: DatabaseLike;
  feedbackRouter: FeedbackRouter;
  artifacts: Pick<ArtifactRouter, 'findCurrentPrototype'>;
  /**
   * Resolves once the agent of the session has the turn, or once it waits for the end of another one. Takes the place
   * of an earlier one of the batch that still waits.
   */
  dispatchTurn: (turn: { sessionId: string; prompt: string; batchId: string }) => Promise<void>;
  guards?: Partial<DesignOutboxGuards>;
  logger: LoggerLike;
}

/**
 * Brings comments on a prototype to the session that designs it. What has been tried is written down before, and only
 * the agent's own word ends it, so a start delivers again whatever was under way.
 */
export class DesignFeedbackOutbox {
  private readonly guards: DesignOutboxGuards;
  private readonly queues = new SerialQueues<string>();
  /** A batch is delivered once in each run of the program. */
  private readonly taken = new Set<string>();

  constructor(private readonly deps: DesignFeedbackOutboxDeps) {
    this.guards = { ...makeDefaultGuards(deps.db, deps.artifacts), ...deps.guards };
  }

  /** True when the agent has the comments. Never rejects. */
  async drive(batchId: string, origin: string): Promise<boolean> {
    const { db, logger } = this.deps;
    if (this.taken.has(batchId)) return false;
    this.taken.add(batchId);
    try {
      const sessionId = findBatch(db, batchId)?.sessionId ?? '';
      if (await this.queues.of(sessionId).add(() => this.deliver(batchId))) return true;
    } catch (error) {
      const context = { batchId, origin, error: errorMessage(error) };
      logger.warn('[designFeedbackOutbox] the comments stay where they are', context);
    }
    this.taken.delete(batchId);
    return false;
  }

  /** Once at the start. Answers how many batches were delivered. */
  async recoverOnBoot(): Promise<number> {
    const { db, logger } = this.deps;
    let count = 0;
    try {
      for (const { id } of inFlightBatches(db).all()) {
        if (await this.drive(id, 'recoverOnBoot')) count += 1;
      }
    } catch (error) {
      const context = { error: errorMessage(error) };
      logger.error('[designFeedbackOutbox] boot recovery scan failed', context);
    }
    if (count > 0) {
      logger.info('[designFeedbackOutbox] re-delivered in-flight design feedback at boot', { count });
    }
    return count;
  }

  /** Why the batch cannot be delivered, or null. */
  async evaluateGuards({ sessionId, runId }: FeedbackBatch): Promise<string | null> {
    const { isSessionAlive, isIdeaLinkValid, hasPrototypeArtifact } = this.guards;
    if (!sessionId) return DESIGN_OUTBOX_BLOCKED_REASONS.noSessionBinding;
    if (!isSessionAlive(sessionId)) return DESIGN_OUTBOX_BLOCKED_REASONS.sessionClosed;
    if (!isIdeaLinkValid(sessionId)) return DESIGN_OUTBOX_BLOCKED_REASONS.ideaLinkBroken;
    return (await hasPrototypeArtifact(runId)) ? null : DESIGN_OUTBOX_BLOCKED_REASONS.prototypeMissing;
  }

  private async deliver(batchId: string): Promise<boolean> {
    const { db, feedbackRouter, dispatchTurn } = this.deps;
    const batch = findBatch(db, batchId);
    if (!batch || !isInFlight(batch.status)) return false;
    const reason = await this.evaluateGuards(batch);
    if (reason !== null) {
      await this.block(batch, reason);
      return false;
    }
    const attemptId = `fba_${randomBytes(10).toString('hex')}`;
    await feedbackRouter.recordDispatchAttempt({ batchId, attemptId });
    const prompt = buildDesignRevisionPrompt(batchId, attemptId, commentsOf(db).all(batchId));
    try {
      await dispatchTurn({ sessionId: batch.sessionId ?? '', prompt, batchId });
    } catch (error) {
      await this.safeTransition(batchId, 'dispatching', 'failed', { error: errorMessage(error) });
      return false;
    }
    await this.safeTransition(batchId, 'dispatching', 'dispatched');
    return true;
  }

  private async block({ id: batchId, status }: FeedbackBatch, reason: string): Promise<void> {
    const context = { batchId, status, reason };
    this.deps.logger.info('[designFeedbackOutbox] blocking batch — a lifecycle guard failed', context);
    await this.safeTransition(batchId, status, 'blocked', { blockedReason: reason });
  }

  /** The agent may have said already that it is done, and then that counts. */
  private async safeTransition(
    batchId: string,
    from: FeedbackBatchStatus,
    to: FeedbackBatchStatus,
    extra: Pick<TransitionBatch, 'blockedReason' | 'error'> = {},
  ): Promise<void> {
    const { feedbackRouter, logger } = this.deps;
    try {
      await feedbackRouter.transitionBatch({ batchId, from, to, now: new Date().toISOString(), ...extra });
    } catch (error) {
      const context = { batchId, from, to, error: errorMessage(error) };
      const message = '[designFeedbackOutbox] transition did not apply (batch moved underneath us)';
      logger.debug(message, context);
    }
  }
}

function isInFlight(status: FeedbackBatchStatus): boolean {
  return (DESIGN_BATCH_INFLIGHT_STATUSES as readonly string[]).includes(status);
}

// Spelled out, or the index on exactly these would not be used.
const inFlightBatches = statement<[], { id: string }>(`
  SELECT id FROM feedback_batches
  WHERE status IN (${DESIGN_BATCH_INFLIGHT_STATUSES.map((status) => `'${status}'`).join(', ')})
    AND session_id IS NOT NULL
  ORDER BY created_at, rowid`);

const commentsOf = statement<[batchId: string], SentComment>(`
  SELECT anchor_json AS anchorJson, body FROM feedback_comments WHERE batch_id = ? ORDER BY created_at, rowid`);

const liveSession = statement<[sessionId: string], unknown>(
  'SELECT 1 FROM sessions WHERE id = ? AND COALESCE(archived, 0) = 0',
);

export function makeDefaultGuards(
  db: DatabaseLike,
  artifacts: Pick<ArtifactRouter, 'findCurrentPrototype'>,
): DesignOutboxGuards {
  return {
    isSessionAlive: (sessionId) => liveSession(db).get(sessionId) !== undefined,
    isIdeaLinkValid: (sessionId) => findDesignedIdea(db, sessionId) !== undefined,
    async hasPrototypeArtifact(runId) {
      // One without a payload only stands for a page that is still to come.
      return Boolean((await artifacts.findCurrentPrototype([runId]))?.payloadJson);
    },
  };
}
