/**
 * Items behind which an agent waits for something else than a note in the inbox. Settled like the others, they
 * would leave it waiting for good.
 */
import { ASK_USER_QUESTION_RECOVERY_SOURCE, QUESTION_SOURCE } from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { ReviewItemError } from './reviewItemChanges';
import { parsePayload, type ReviewItemRow } from './reviewItemTable';

const openQuestion = statement<[runId: string]>(
  `SELECT 1 FROM questions WHERE run_id = ? AND status = 'pending'`,
);
const openApproval = statement<[approvalId: string]>(
  `SELECT 1 FROM approvals WHERE id = ? AND status = 'pending'`,
);

/**
 * Returns quietly when the item may be settled and throws when it may not, so it has to be called
 * before anything is written.
 */
export function refuseAnsweredElsewhere(db: DatabaseLike, item: ReviewItemRow): void {
  if (item.status !== 'pending') return;
  // The source alone does not refuse: once the run has no pending question, the item can be
  // settled like any other.
  const isOpenQuestion = item.kind === 'decision' && item.source === QUESTION_SOURCE && item.run_id !== null;
  if (isOpenQuestion && openQuestion(db).get(item.run_id!)) {
    throw new ReviewItemError(
      'invalid_status',
      'this decision is an open question — answer it from the session chat; resolving it here would strand the waiting agent',
    );
  }
  // Needs no look into another table. As long as the item itself is pending, its question is taken
  // to be waiting.
  if (item.source === ASK_USER_QUESTION_RECOVERY_SOURCE) {
    throw new ReviewItemError(
      'invalid_status',
      'this question still waits for its answer — give it, and the run goes on with it',
    );
  }
  // Once the approval is decided or timed out, its item passes, as does one whose payload names no
  // approval.
  const approvalId = item.kind === 'permission' ? parsePayload(item.payload_json)?.approvalId : undefined;
  if (typeof approvalId === 'string' && openApproval(db).get(approvalId)) {
    throw new ReviewItemError('invalid_status', 'this tool call still waits — allow or deny it');
  }
}
