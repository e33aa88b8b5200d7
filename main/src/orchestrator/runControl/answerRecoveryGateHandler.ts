import type { NoOp } from '../../../../shared/types/noOp';
import { ASK_USER_QUESTION_RECOVERY_SOURCE } from '../../../../shared/types/reviews';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { SerialQueues } from '../../utils/serialQueues';
import { readReviewItemRow } from '../inbox/reviewItemTable';
import type { NudgeResult, NudgeRunOptions } from './nudgeRunHandler';

export interface AnswerRecoveryGateDeps {
  db: DatabaseLike;
  nudge: (runId: string, text: string, options: NudgeRunOptions) => Promise<NudgeResult>;
  /** With all that the answer decides. */
  resolveReviewItem: (projectId: number, reviewItemId: string, answerText: string) => Promise<unknown>;
  logger?: LoggerLike;
}

/** Of two answers from two windows, the agent must hear only one. */
const answers = new SerialQueues<string>();

/**
 * Answers a question whose agent has died. The question stays open until the agent, started again, has the answer, so
 * that none is lost.
 */
export function answerRecoveryGateHandler(
  projectId: number,
  reviewItemId: string,
  answerText: string,
  deps: AnswerRecoveryGateDeps,
): Promise<NudgeResult | NoOp<'not_found'>> {
  return answers.runInTurn(reviewItemId, () => answerIfOpen(projectId, reviewItemId, answerText, deps));
}

async function answerIfOpen(
  projectId: number,
  reviewItemId: string,
  answerText: string,
  { db, nudge, resolveReviewItem, logger }: AnswerRecoveryGateDeps,
): Promise<NudgeResult | NoOp<'not_found'>> {
  const item = readReviewItemRow(db, reviewItemId);
  const isOpen =
    item?.project_id === projectId &&
    item.status === 'pending' &&
    item.source === ASK_USER_QUESTION_RECOVERY_SOURCE;
  if (!isOpen || !item.run_id) return { noOp: true, reason: 'not_found' };
  const answer = await nudge(item.run_id, answerText, {
    ignoreBlockingReviewItemId: [reviewItemId],
    deliveredAt: 'turn-start', // the turn may raise a gate of its own
  });
  if ('noOp' in answer) return answer;
  try {
    await resolveReviewItem(projectId, reviewItemId, answerText);
  } catch (error) {
    const context = { reviewItemId, error: errorMessage(error) };
    logger?.error(
      '[answerRecoveryGate] the answer is delivered, but its question could not be closed',
      context,
    );
  }
  return answer;
}
