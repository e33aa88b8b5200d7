/*
 * Sends what a person has answered to the main process, one function for each kind of reply. Most
 * are a single call, but an agent's question may have several parts that are answered one at a
 * time. Those gather in a map shared by the whole module, and go out together once the last part
 * is there.
 */
import type { Question } from '../../../../shared/types/questions';
import type { ReviewItem } from '../../../../shared/types/reviews';
import { mainProcess } from '../../data/mainProcess';
import { orRefuse } from '../../runs/runActions';
import type { Settlement } from './gateAsk';
import type { Decision } from './permissionAsk';

export const decideToolCall = (approvalId: string, decision: Decision): Promise<unknown> =>
  mainProcess.approvals.respond.mutate({ approvalId, decision });

/** It then reads, and changes its own files, without asking. */
export const askLess = (sessionId: string): Promise<unknown> =>
  mainProcess.sessions.updateAgentPermissionMode.mutate({ sessionId, mode: 'acceptEdits' });

/**
 * A step to go back to rewinds the run instead of resolving the item. It is taken out of the
 * settlement first, so resolve does not receive it.
 */
export const settleItem = (
  { id: reviewItemId, project_id: projectId, run_id: runId }: ReviewItem,
  { backTo: stepId, ...settlement }: Settlement,
): Promise<unknown> =>
  stepId && runId
    ? orRefuse(mainProcess.runs.rewind.mutate({ runId, stepId }))
    : mainProcess.reviewItems.resolve.mutate({ ...settlement, projectId, reviewItemId, surface: 'queue' });

const ofItem = ({ id: reviewItemId, project_id: projectId }: ReviewItem) => ({ projectId, reviewItemId });

export const planAlone = (item: ReviewItem): Promise<unknown> =>
  mainProcess.runs.separatePlannerForIdea.mutate(ofItem(item));

export const putIdeaBack = (item: ReviewItem): Promise<unknown> =>
  mainProcess.runs.returnIdeaToBacklog.mutate(ofItem(item));

/** What was answered of calls that ask several things: the agent gets all answers together. */
const begun = new Map<string, Record<string, string>>();

export const answerQuestion = (question: Question, asked: string, answer: string): Promise<void> =>
  answerTogether(question, asked, answer, (answers) =>
    mainProcess.questions.answer.mutate({ questionId: question.id, answer: { answers } }),
  );

/** The agent that has asked is gone, and a new one goes on with the answer. */
export const answerForNextAgent =
  (item: ReviewItem) =>
  (question: Question, asked: string, answer: string): Promise<void> =>
    answerTogether(question, asked, answer, (answers) => {
      const all = Object.entries(answers);
      // A lone answer goes bare, as “Red”. Of several, each stands under its question: “Which
      // colour?”, “Red”, an empty line, “Which size?”, “Big”.
      const answerText = all.length === 1 ? answer : all.map((one) => one.join('\n')).join('\n\n');
      return orRefuse(mainProcess.runs.answerRecoveryGate.mutate({ ...ofItem(item), answerText }));
    });

async function answerTogether(
  question: Question,
  asked: string,
  answer: string,
  send: (answers: Record<string, string>) => Promise<unknown>,
): Promise<void> {
  // Answers go by the text of their question, so answering the same one again replaces the earlier
  // text.
  const answers = { ...begun.get(question.id), [asked]: answer };
  // Of two questions, the first answer is only kept here, and the second finds nothing missing and
  // goes on to send both.
  if (question.questions.some((one) => !(one.question in answers))) {
    begun.set(question.id, answers);
    return;
  }
  await send(answers);
  // This comes after the sending: if that fails, the earlier answers are still kept and only the
  // last has to be given again.
  begun.delete(question.id);
}
