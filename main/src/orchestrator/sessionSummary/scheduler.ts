import PQueue from 'p-queue';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { ConversationMessage, DatabaseService, DbSession } from '../../database';
import { errorMessage } from '../../utils/errorMessage';
import { parseTimestamp } from '../../utils/timestamps';
import { FailedAttempts } from './failedAttempts';
import {
  computeWatermarkStop,
  SESSION_SUMMARY_IDLE_MS,
  type SpokenTurn,
  type SummaryShare,
  segmentIntoSittings,
} from './segments';
import type { Summarize } from './summarizer';

/** The end of a turn is written down bit by bit. That much later, a change is somebody's doing. */
const AFTERMATH_MS = 5000;

export interface SessionSummarySchedulerDeps {
  db: Pick<
    DatabaseService,
    'getSession' | 'getSessionSummary' | 'getConversationMessagesAfter' | 'persistSessionSummaryResult'
  >;
  isEnabled: () => boolean;
  summarize: Summarize;
  isTurnInFlight: (sessionId: string) => boolean;
  /** Whether an agent of the session waits for the user's leave or answer. */
  hasOpenGate: (sessionId: string) => boolean;
  /** Brings what was said in the session's terminal among its messages. */
  ingestTranscript: (session: DbSession) => Promise<void>;
  onSummarized?: (sessionId: string) => void;
  now?: () => number;
  logger?: LoggerLike;
}

/** "lazy-catchup": somebody reads the summary, and more has been said since. */
export type SummaryReason = 'idle' | 'lazy-catchup';

export interface SessionSummaryScheduler {
  noteTurnEnd(sessionId: string): void;
  noteTurnStart(sessionId: string): void;
  maybeSummarizeNow(sessionId: string, reason: SummaryReason): void;
  /** No summary is begun after it. */
  dispose(): void;
}

interface Trigger {
  sessionId: string;
  reason: SummaryReason;
  /** When the session's quiet time began. Absent when nobody waited for one. */
  armedAt?: number;
}

/** Has sessions summarized once they have gone quiet, one at a time in the whole process. */
export function makeSessionSummaryScheduler(deps: SessionSummarySchedulerDeps): SessionSummaryScheduler {
  const { db, now = Date.now, logger } = deps;
  const timers = new Map<string, NodeJS.Timeout>();
  /** Sessions whose attempt waits or is under way. */
  const attempted = new Set<string>();
  const failures = new FailedAttempts();
  const queue = new PQueue({ concurrency: 1 });
  let isDisposed = false;

  function noteTurnStart(sessionId: string): void {
    clearTimeout(timers.get(sessionId));
    timers.delete(sessionId);
  }

  function noteTurnEnd(sessionId: string): void {
    noteTurnStart(sessionId);
    if (isDisposed) return;
    const armedAt = now();
    const expire = () => {
      timers.delete(sessionId); // first, as the attempt may arm it again
      fire({ sessionId, reason: 'idle', armedAt });
    };
    timers.set(sessionId, setTimeout(expire, SESSION_SUMMARY_IDLE_MS));
  }

  function fire(trigger: Trigger): void {
    const { sessionId, reason } = trigger;
    if (attempted.has(sessionId)) return;
    attempted.add(sessionId);
    void queue.add(async () => {
      let isMoreLeft = false;
      try {
        isMoreLeft = await attempt(trigger);
      } catch (error) {
        logger?.warn('[sessionSummaryScheduler] attempt failed', {
          sessionId,
          reason,
          error: errorMessage(error),
        });
      } finally {
        attempted.delete(sessionId);
      }
      if (isMoreLeft) fire({ sessionId, reason });
    });
  }

  /** Judges the session as it is now, which may be long after the trigger. True when it takes another call. */
  async function attempt(trigger: Trigger): Promise<boolean> {
    const { sessionId, reason, armedAt } = trigger;
    const session = db.getSession(sessionId);
    if (isDisposed || !deps.isEnabled() || !session || session.archived) return false;
    if (deps.isTurnInFlight(sessionId) || deps.hasOpenGate(sessionId)) return false; // its end arms the timer
    if (armedAt !== undefined && parseTimestamp(session.updated_at).getTime() > armedAt + AFTERMATH_MS) {
      noteTurnEnd(sessionId);
      return false;
    }

    await deps.ingestTranscript(session);
    const earlier = db.getSessionSummary(sessionId);
    const news = db.getConversationMessagesAfter(sessionId, earlier?.last_turn_id ?? 0).map(toSpokenTurn);
    const share = computeWatermarkStop(segmentIntoSittings(news));
    if (isDisposed || !share || !failures.allow(sessionId, share.watermark, now())) return false;
    try {
      await runSummarize(trigger, earlier?.summary ?? '', share);
      failures.forget(sessionId);
      return !share.isComplete;
    } catch (error) {
      const { attemptedWatermark, consecutiveFailures } = failures.add(sessionId, share.watermark, now());
      logger?.warn('[sessionSummaryScheduler] summarize failed', {
        sessionId,
        reason,
        attemptedWatermark,
        consecutiveFailures,
        error: errorMessage(error),
      });
      return false;
    }
  }

  async function runSummarize(
    { sessionId, reason }: Trigger,
    previousSummary: string,
    { billable, watermark }: SummaryShare,
  ): Promise<void> {
    const { summary, historySentences, costUsd, state, waitingOn } = await deps.summarize({
      previousSummary,
      segments: billable,
    });
    // Where more was said since, the verdict is out of date and its question answered.
    const isLastWord = db.getConversationMessagesAfter(sessionId, watermark).length === 0;
    const isStored = db.persistSessionSummaryResult({
      sessionId,
      summary,
      lastTurnId: watermark,
      costUsdDelta: costUsd,
      entries: historySentences,
      ...(isLastWord && { state, waitingOn }),
    });
    if (isStored) deps.onSummarized?.(sessionId);
    else logger?.debug('[sessionSummaryScheduler] session gone before persist', { sessionId, reason });
  }

  return {
    noteTurnEnd,
    noteTurnStart,
    maybeSummarizeNow: (sessionId, reason) => fire({ sessionId, reason }),
    dispose() {
      isDisposed = true;
      for (const sessionId of timers.keys()) noteTurnStart(sessionId);
    },
  };
}

function toSpokenTurn({ id, message_type, content, timestamp }: ConversationMessage): SpokenTurn {
  return { id, role: message_type, content, timestamp };
}
