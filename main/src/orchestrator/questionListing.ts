/** Open questions as their cards show them. */
import type { Question, QuestionCreatedEvent } from '../../../shared/types/questions';
import type { DatabaseLike } from '../../../shared/types/seams';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { statement } from '../database/statement';
import { errorMessage } from '../utils/errorMessage';
import { taskOfAsker } from './inbox/askers';
import { parseQuestions } from './inbox/questionRecovery';
import type { QuestionRequest } from './questionRouter';
import { selectRunWorkflowName } from './workflowStore';

/**
 * A row as the query returns it: questions_json is still text, and created_at still has the form
 * in which the database keeps it.
 */
interface QuestionRow {
  id: string;
  run_id: string;
  asker: string | null;
  workflow_name: string;
  tool_use_id: string;
  questions_json: string;
  created_at: string;
}

/**
 * The inner joins leave out a question whose run or workflow is gone, while
 * buildQuestionCreatedEvent still makes a record for it, with an empty name. The id settles the
 * order of questions with an equal created_at, so that the list does not change between two reads.
 */
const pendingQuestions = statement<[], QuestionRow>(`
  SELECT questions.id, questions.run_id, questions.asker, workflows.name AS workflow_name, questions.tool_use_id,
    questions.questions_json, questions.created_at
  FROM questions
    JOIN workflow_runs runs ON runs.id = questions.run_id
    JOIN workflows ON workflows.id = runs.workflow_id
  WHERE questions.status = 'pending'
  ORDER BY questions.created_at, questions.id`);

/** Of all projects, oldest first. */
export function selectPendingQuestions(db: DatabaseLike): Question[] {
  return pendingQuestions(db)
    .all()
    .map((row) => {
      // Gives nothing for text that does not parse, such as '['. The row is then listed with an
      // empty array.
      const questions = parseQuestions(row.questions_json);
      // Its agent waits, so the card must be there even without its text.
      if (!questions)
        console.warn(`[questionListing] Failed to parse questions_json for question id=${row.id}`);
      // The fixed status and the nulls hold because the query lets only pending rows through.
      return {
        id: row.id,
        runId: row.run_id,
        task: taskOfAsker(db, row.run_id, row.asker),
        workflowName: row.workflow_name,
        toolUseId: row.tool_use_id,
        questions: questions ?? [],
        status: 'pending',
        createdAt: parseTimestamp(row.created_at).toISOString(),
        answeredAt: null,
        answerJson: null,
      };
    });
}

/** Never throws: the agent waits, and the card must come. */
export function buildQuestionCreatedEvent(request: QuestionRequest, db: DatabaseLike): QuestionCreatedEvent {
  // The router writes created_at from this same timestamp, so the event and the list show the same
  // createdAt. The name of the workflow is not part of the request and has to be looked up.
  const { id, runId, toolUseId, questions, timestamp } = request;
  return {
    question: {
      id,
      runId,
      workflowName: findWorkflowName(db, runId),
      toolUseId,
      questions,
      status: 'pending',
      createdAt: new Date(timestamp).toISOString(),
      answeredAt: null,
      answerJson: null,
    },
  };
}

/**
 * A run without a workflow row and a lookup that throws end alike: a warning and an empty name.
 */
function findWorkflowName(db: DatabaseLike, runId: string): string {
  try {
    const name = selectRunWorkflowName(db, runId);
    if (name !== undefined) return name;
    console.warn(`[questionCreatedBridge] No workflow row found for runId=${runId}`);
  } catch (error) {
    console.warn(
      `[questionCreatedBridge] workflowName lookup threw for runId=${runId}: ${errorMessage(error)}`,
    );
  }
  return '';
}
