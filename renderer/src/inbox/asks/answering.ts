import type { Question } from '../../../../shared/types/questions';
import type { ReviewItem } from '../../../../shared/types/reviews';
import { mainProcess } from '../../data/mainProcess';
import type { Settlement } from './gateAsk';
import type { Decision } from './permissionAsk';

export const decideToolCall = (approvalId: string, decision: Decision): Promise<unknown> =>
  mainProcess.approvals.respond.mutate({ approvalId, decision });

/** It then reads, and changes its own files, without asking. */
export const askLess = (sessionId: string): Promise<unknown> =>
  mainProcess.sessions.updateAgentPermissionMode.mutate({ sessionId, mode: 'acceptEdits' });

export const settleItem = (item: ReviewItem, settlement: Settlement): Promise<unknown> =>
  mainProcess.reviewItems.resolve.mutate({
    ...settlement,
    projectId: item.project_id,
    reviewItemId: item.id,
    surface: 'queue',
  });

/** What was answered of calls that ask several things: the agent gets all answers together. */
const begun = new Map<string, Record<string, string>>();

export async function answerQuestion(question: Question, asked: string, answer: string): Promise<void> {
  const answers = { ...begun.get(question.id), [asked]: answer };
  if (question.questions.some((one) => !(one.question in answers))) {
    begun.set(question.id, answers);
    return;
  }
  await mainProcess.questions.answer.mutate({ questionId: question.id, answer: { answers } });
  begun.delete(question.id);
}
