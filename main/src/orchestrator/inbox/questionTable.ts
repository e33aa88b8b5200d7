/**
 * A question is asked, answered, carried out and told:
 *   - `answerQuestion` belongs into one transaction with all that the answer decides on the board.
 *   - What takes longer, such as a session that it begins, follows. The answer is under way until `closeAnswer`, and the
 *     next start goes on with it.
 *   - Whether its agent has heard it shows in what the agent has said since. If it has not, its next turn begins with
 *     `unheardAnswers`.
 */
import type { QuestionAnswer, QuestionPayload } from '../../../../shared/types/questions';
import { type DecisionPayload, QUESTION_SOURCE } from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import {
  coWriteDecisionReviewItem,
  dismissReviewItemById,
  resolveReviewItemById,
} from '../reviewItemListing';
import type { WaitRow } from './approvalTable';
import { isRejection, REDACTED } from './questionAnswers';

export interface NewQuestion {
  id: string;
  runId: string;
  /** See askers.ts. Null when it is not known, and then everybody in the run may have asked. */
  asker: string | null;
  toolUseId: string;
  questions: QuestionPayload[];
  now: string;
}

const insert = statement<(string | null)[]>(`
  INSERT INTO questions (id, run_id, asker, tool_use_id, questions_json, status, created_at)
  VALUES (?, ?, ?, ?, ?, 'pending', ?)`);

/** With its item in the inbox, whose id it answers. */
export function insertQuestion(db: DatabaseLike, question: NewQuestion): string | null {
  const { id, runId, asker, toolUseId, questions, now } = question;
  insert(db).run(id, runId, asker, toolUseId, JSON.stringify(questions), now);
  const payload: DecisionPayload = { kind: 'decision', gate: 'ask-user-question', questionId: id };
  const title = questions[0]?.question ?? 'The agent has a question';
  const body = describeOptions(questions);
  return coWriteDecisionReviewItem(db, { runId, asker, title, body, source: QUESTION_SOURCE, payload, now });
}

function describeOptions(questions: QuestionPayload[]): string | null {
  const lists = questions.map(({ question, options }, position) => {
    const lines = options.map(
      ({ label, description }) => `- ${label}${description ? `: ${description}` : ''}`,
    );
    return (position === 0 ? lines : [question, '', ...lines]).join('\n');
  });
  return lists.filter((list) => list !== '').join('\n\n') || null;
}

const settle = statement<[Settlement]>(`
  UPDATE questions SET status = :status, answer_json = :answer, answered_at = :at, is_under_way = :status = 'answered',
    step_id = (SELECT current_step_id FROM workflow_runs WHERE id = questions.run_id),
    after_event = (SELECT coalesce(MAX(id), 0) FROM raw_events WHERE run_id = questions.run_id)
  WHERE id = :id AND status = 'pending'`);

interface Settlement {
  id: string;
  status: 'answered' | 'timed_out';
  answer: string | null;
  at: string | null;
}

export interface SettledQuestion {
  /** Null when it was settled in the inbox before. */
  reviewItemId: string | null;
}

/**
 * `answerJson` goes into the database, so it holds no secrets. The answer counts as under way until `closeAnswer`.
 * Null when the question was settled before.
 */
export function answerQuestion(
  db: DatabaseLike,
  { id, runId }: { id: string; runId: string },
  answerJson: string,
  now: string,
): SettledQuestion | null {
  if (settle(db).run({ id, status: 'answered', answer: answerJson, at: now }).changes === 0) return null;
  const itemId = findItem(db, runId, id);
  const resolution = `answered: ${answersInWords(answerJson)}`;
  return { reviewItemId: itemId && resolveReviewItemById(db, itemId, 'user', resolution, now, runId) };
}

/** Its agent has died, and the next one was told the answer. Nobody is asked any more. */
export function insertAnswered(db: DatabaseLike, question: NewQuestion, answerJson: string): void {
  const { id, runId, asker, toolUseId, questions, now } = question;
  insert(db).run(id, runId, asker, toolUseId, JSON.stringify(questions), now);
  settle(db).run({ id, status: 'answered', answer: answerJson, at: now });
}

/** To a single question the answer alone. */
export function answersInWords(answerJson: string): string {
  const given = Object.entries((JSON.parse(answerJson) as QuestionAnswer).answers);
  return given.map((one) => (given.length === 1 ? one[1] : one.join(' '))).join(' · ');
}

const close = statement<[id: string]>('UPDATE questions SET is_under_way = 0 WHERE id = ?');

/** What it decides has been done. */
export function closeAnswer(db: DatabaseLike, questionId: string): void {
  close(db).run(questionId);
}

export interface AnswerUnderWay {
  id: string;
  runId: string;
  /** At which its run stood. */
  stepId: string | null;
  answerJson: string;
  answeredAt: string;
}

export const answersUnderWay = statement<[], AnswerUnderWay>(`
  SELECT id, run_id AS runId, step_id AS stepId, answer_json AS answerJson, answered_at AS answeredAt FROM questions
  WHERE is_under_way = 1 ORDER BY answered_at, id`);

interface Asker {
  runId: string;
  spawnKey: string;
}
const IS_OF_ASKER = 'run_id = @runId AND (asker IS NULL OR asker = @spawnKey)';

const latestWords = (type: string) =>
  `coalesce((SELECT MAX(id) FROM raw_events WHERE event_type = '${type}' AND run_id = @runId), 0)`;
const unheard = statement<[Asker], { answerJson: string }>(`
  SELECT answer_json AS answerJson FROM questions
  WHERE ${IS_OF_ASKER} AND status = 'answered'
    AND after_event >= max(${latestWords('assistant')}, ${latestWords('agent_assistant')})
  ORDER BY answered_at, id`);

/** For an agent that was cut off before it could go on with what a person had answered. Empty for nothing. */
export function unheardAnswers(db: DatabaseLike, { runId, spawnKey }: Asker): string {
  const answers = tellAnswers(unheard(db).all({ runId, spawnKey }));
  return answers && `What you had asked was answered:\n\n${answers}`;
}

const atCurrentStep = statement<[Asker], { answerJson: string }>(`
  SELECT answer_json AS answerJson FROM questions
  WHERE ${IS_OF_ASKER} AND status = 'answered'
    AND step_id = (SELECT current_step_id FROM workflow_runs WHERE id = @runId)
  ORDER BY answered_at, id`);

/** For a step that begins again with a fresh agent, which would ask the same once more. Empty for nothing. */
export function answersAtCurrentStep(db: DatabaseLike, { runId, spawnKey }: Asker): string {
  return tellAnswers(atCurrentStep(db).all({ runId, spawnKey }));
}

const forget = statement<[runId: string, stepIds: string]>(`
  UPDATE questions SET step_id = NULL WHERE run_id = ? AND step_id IN (SELECT value FROM json_each(?))`);

/** The person goes back to these steps, and may want to answer otherwise. */
export function forgetAnswersAtSteps(db: DatabaseLike, runId: string, stepIds: readonly string[]): void {
  forget(db).run(runId, JSON.stringify(stepIds));
}

function tellAnswers(rows: { answerJson: string }[]): string {
  const given = rows.flatMap(({ answerJson }) =>
    Object.entries((JSON.parse(answerJson) as QuestionAnswer).answers),
  );
  // A secret is lost, and the agent has to ask for it again. Of two answers to one question the later counts.
  const known = [...new Map(given)].filter(([, answer]) => answer !== REDACTED);
  return known.map((questionAndAnswer) => questionAndAnswer.join('\n')).join('\n\n');
}

const latestAtSteps = statement<[runId: string], { stepId: string; answerJson: string }>(`
  SELECT step_id AS stepId, answer_json AS answerJson, MAX(answered_at) FROM questions
  WHERE run_id = ? AND status = 'answered' AND step_id IS NOT NULL GROUP BY step_id`);

/** Where an agent leads the run, its gates are questions. These are the steps at which the person has said no. */
export function selectRejectedSteps(db: DatabaseLike, runId: string): string[] {
  return latestAtSteps(db)
    .all(runId)
    .filter(({ answerJson }) => isRejection(JSON.parse(answerJson) as QuestionAnswer))
    .map(({ stepId }) => stepId);
}

/** For a question that nobody waits for any longer. */
export function timeOutQuestion(
  db: DatabaseLike,
  { id, runId }: { id: string; runId: string },
  now: string,
): SettledQuestion | null {
  if (settle(db).run({ id, status: 'timed_out', answer: null, at: null }).changes === 0) return null;
  const itemId = findItem(db, runId, id);
  return {
    reviewItemId: itemId && dismissReviewItemById(db, itemId, 'system', 'no longer asked', now, runId),
  };
}

const itemOfQuestion = statement<[runId: string, questionId: string], { id: string }>(`
  SELECT id FROM review_items
  WHERE run_id = ? AND kind = 'decision' AND status = 'pending' AND source = '${QUESTION_SOURCE}'
    AND CASE WHEN json_valid(payload_json) THEN json_extract(payload_json, '$.questionId') END = ?`);

function findItem(db: DatabaseLike, runId: string, questionId: string): string | null {
  return itemOfQuestion(db).get(runId, questionId)?.id ?? null;
}

export interface PendingQuestionRow {
  id: string;
  run_id: string;
  questions_json: string;
  created_at: string;
}

const pendingOfRun = statement<[runId: string], PendingQuestionRow>(`
  SELECT id, run_id, questions_json, created_at FROM questions
  WHERE status = 'pending' AND run_id = ? ORDER BY created_at, id`);

export function pendingQuestionsOfRun(db: DatabaseLike, runId: string): PendingQuestionRow[] {
  return pendingOfRun(db).all(runId);
}

const answeredOfRun = statement<[runId: string], WaitRow>(`
  SELECT created_at AS since, answered_at AS until FROM questions
  WHERE run_id = ? AND answered_at IS NOT NULL ORDER BY created_at, id`);

export function waitsForAnswer(db: DatabaseLike, runId: string): WaitRow[] {
  return answeredOfRun(db).all(runId);
}
