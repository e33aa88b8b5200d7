import type { QuestionPayload } from '../../../../shared/types/questions';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { statement } from '../../database/statement';
import { buildAskUserQuestionRecoveryGate, coWriteDecisionReviewItem } from '../reviewItemListing';
import { announceRun, moveRun, type RunMove } from '../runs/transitions';
import { pendingQuestionsOfRun, timeOutQuestion } from './questionTable';

interface AskingRun {
  id: string;
  workflow: string | null;
  execution_model: 'orchestrated' | 'programmatic';
}

const askingRuns = statement<[], AskingRun>(`
  SELECT runs.id, workflows.name AS workflow, runs.execution_model
  FROM workflow_runs runs LEFT JOIN workflows ON workflows.id = runs.workflow_id
  WHERE runs.status = 'awaiting_input' OR runs.id IN (SELECT run_id FROM questions WHERE status = 'pending')`);

/**
 * Settles the questions that the last process left open. A programmatic run is walked again from the same step
 * and asks again; a chat goes on with its next message; any other run keeps the question, and its answer takes
 * the run further.
 */
export function recoverQuestions(db: DatabaseLike): void {
  const now = new Date().toISOString();
  const moves: (RunMove | null)[] = [];
  db.transaction(() => {
    for (const { id: runId, workflow, execution_model } of askingRuns(db).all()) {
      const open = pendingQuestionsOfRun(db, runId);
      for (const { id } of open) timeOutQuestion(db, { id, runId }, now);
      if (execution_model === 'programmatic') continue;
      const isChat = workflow === QUICK_WORKFLOW_NAME;
      const move = moveRun(db, runId, { from: 'awaiting_input', to: isChat ? 'running' : 'awaiting_review' });
      moves.push(move);
      if (move && !isChat && open.length > 0) {
        const questions = open.flatMap(({ questions_json }) => parseQuestions(questions_json) ?? []);
        coWriteDecisionReviewItem(db, buildAskUserQuestionRecoveryGate(runId, questions, now));
      }
    }
  })();
  for (const move of moves) announceRun(db, move);
}

/** Undefined when the stored text is no list. */
export function parseQuestions(questionsJson: string): QuestionPayload[] | undefined {
  const questions = parsedJson(questionsJson);
  return Array.isArray(questions) ? questions : undefined;
}
