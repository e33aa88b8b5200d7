/*
 * Drives the question router through its public methods on a migrated database. A test asks, takes
 * the id of the question from the "questionCreated" event, then answers it or ends the agent.
 * Afterwards it compares what has to agree: the status of the run, the rows of questions, the
 * items in the inbox and what the waiting agent was given. An approval router on the same database
 * shows that both kinds of request share one line per run. The last tests cover the recovery at a
 * start and the helpers for attachments and reports.
 */
import type Database from 'better-sqlite3';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { QuestionAnsweredEvent, QuestionPayload } from '../../../shared/types/questions';
import { eventually, insertRow, insertRun, migratedDatabase, recordingLogger } from '../../../test/builders';
import { ApprovalRouter } from './approvalRouter';
import {
  bucketGateAgeSeconds,
  buildSelfHealTags,
  embedAttachmentsIntoAnswer,
  parseGateCreatedAtMs,
  QuestionNotFoundError,
  type QuestionRequest,
  QuestionRouter,
} from './questionRouter';
import { setSeamErrorSink } from './telemetrySink';

let db: Database.Database;
let questions: QuestionRouter;
let approvals: ApprovalRouter;
let runId: string;
let created: QuestionRequest[];
let settled: QuestionAnsweredEvent[];

beforeEach(() => {
  db = migratedDatabase();
  runId = insertRun(db);
  // Both routers get the same database, since that is how they come to share the gates of a run.
  questions = QuestionRouter.initialize(db, recordingLogger());
  approvals = ApprovalRouter.initialize(db, recordingLogger());
  created = [];
  settled = [];
  // requestQuestion does not return the id of the question, so the tests read it from `created`. A
  // question that still waits its turn is not in there yet.
  questions.on('questionCreated', (request) => created.push(request));
  questions.on('questionAnswered', (event) => settled.push(event));
});

const question = (text: string, given: Partial<QuestionPayload> = {}): QuestionPayload => ({
  question: text,
  header: 'Choice',
  multiSelect: false,
  options: [{ label: 'Yes' }, { label: 'No', description: 'not now' }],
  ...given,
});

/**
 * Hands back the promise without awaiting it, next to the spy for the socket, because the two
 * differ: a question that ends unanswered resolves the promise but never calls the socket.
 */
function ask(given: { runId?: string; source?: string; asked?: QuestionPayload[] } = {}) {
  const socketReply = vi.fn();
  const { asked = [question('Go on?')], source } = given;
  const answer = questions.requestQuestion(given.runId ?? runId, 'tool use', asked, socketReply, source);
  return { answer, socketReply };
}

const status = (id = runId) => db.prepare('SELECT status FROM workflow_runs WHERE id = ?').pluck().get(id);
const setStatus = (to: string, id = runId) =>
  db.prepare('UPDATE workflow_runs SET status = ? WHERE id = ?').run(to, id);
const rows = () => db.prepare('SELECT status FROM questions ORDER BY rowid').pluck().all();
const items = () => db.prepare('SELECT title, source, status FROM review_items ORDER BY rowid').all();

test('a question stops its run until a person answers', async () => {
  const asked = [question('Which token?', { isSecret: true }), question('Go on?')];
  const { answer, socketReply } = ask({ asked });
  // Nothing has been awaited yet: with no other request ahead, the question opens and stops the
  // run within the call.
  expect(status()).toBe('awaiting_input');
  expect(created).toMatchObject([{ runId, toolUseId: 'tool use', questions: asked }]);
  expect(questions.getPending()).toEqual(created);
  // Two questions asked together make one item, which takes its title from the first.
  expect(items()).toEqual([{ title: 'Which token?', source: 'question', status: 'pending' }]);

  const given = { answers: { 'Which token?': 'tok-1', 'Go on?': 'Yes' } };
  await questions.respond(created[0]!.id, given);
  expect(await answer).toEqual(given);
  // The agent gets the real token both ways. Only what is stored, the answer and the resolution in
  // the inbox, has '[redacted]' in its place.
  expect(socketReply.mock.calls).toEqual([[given]]);
  expect([status(), questions.getPending(), items()]).toMatchObject([
    'running',
    [],
    [{ status: 'resolved' }],
  ]);
  expect(JSON.parse(db.prepare('SELECT answer_json FROM questions').pluck().get() as string)).toEqual({
    answers: { 'Which token?': '[redacted]', 'Go on?': 'Yes' },
  });
  const told = db.prepare('SELECT resolution FROM review_items').pluck().get();
  expect(told).toBe('answered: Which token? [redacted] · Go on? Yes');
  expect(settled).toEqual([{ questionId: created[0]!.id, runId, status: 'answered' }]);
  // respond takes the question out of the book before it awaits anything, so a second answer finds
  // none, even one that comes while the first is still being carried out.
  await expect(questions.respond(created[0]!.id, given)).rejects.toThrow(QuestionNotFoundError);
});

test.each(['awaiting_review', 'completed', 'paused'])('a run at "%s" cannot ask', async (refusing) => {
  setStatus(refusing);
  // The refusal must leave no row behind, or the question would be listed with nobody waiting for
  // it.
  await expect(ask().answer).rejects.toMatchObject({ name: 'RunNotRunningError' });
  expect(rows()).toEqual([]);
});

// Three agents of one run ask at once. Only lane 1 opens; the tool call and lane 3 stand in line
// behind it, although they go through different routers.
test('the agents of a run ask one after the other, for leave and for answers', async () => {
  const first = ask({ source: 'lane 1' });
  const call = approvals.requestApproval(runId, 'Bash', {}, () => {}, 'lane 2');
  const second = ask({ source: 'lane 3' });
  await questions.respond(created[0]!.id, { answers: { 'Go on?': 'Yes' } });
  expect(await first.answer).toEqual({ answers: { 'Go on?': 'Yes' } });

  // The next in line opens some time after the answer, not within respond, so the test has to
  // poll.
  await eventually(() => approvals.getPending().length).toBe(1);
  // The status tells which kind of request is open: 'awaiting_review' for the tool call,
  // 'awaiting_input' for a question.
  expect([status(), questions.getPending()]).toEqual(['awaiting_review', []]);
  await approvals.respond(approvals.getPending()[0]!.id, { behavior: 'allow' });
  expect(await call).toEqual({ behavior: 'allow' });

  await eventually(() => created.length).toBe(2);
  await questions.respond(created[1]!.id, { answers: {} });
  expect(await second.answer).toEqual({ answers: {} });
});

test('an agent that asks again has given up on its earlier question', async () => {
  const report = vi.fn();
  setSeamErrorSink(report);
  const first = ask({ source: 'chat' });
  // The same source asks again, so this one does not stand in line as another lane would. It opens
  // while the run is still at 'awaiting_input', which is the sign to time out the earlier question
  // in the same transaction.
  const second = ask({ source: 'chat' });
  expect(await first.answer).toEqual({ answers: {} });
  expect(first.socketReply).not.toHaveBeenCalled();
  expect([status(), rows(), items()]).toMatchObject([
    'awaiting_input',
    ['timed_out', 'pending'],
    [{ status: 'dismissed' }, { status: 'pending' }],
  ]);
  // The one earlier question still had its agent connected, hence 'in-memory' and a count of 1. It
  // was asked a moment ago, hence '<60s'.
  const tags = { healSource: 'in-memory', priorGateCount: '1', priorGateAge: '<60s' };
  expect(report.mock.calls).toEqual([[expect.any(String), expect.any(Error), tags]]);
  // The sink outlives the router, so it is taken away before later tests can report to this spy.
  setSeamErrorSink(null);
  await questions.respond(created[1]!.id, { answers: {} });
  expect(await second.answer).toEqual({ answers: {} });
});

describe('when nobody waits any longer', () => {
  test('the end of a run leaves it resting, without the question', async () => {
    // Only the first opens. The second never gets a row or an event, which is why one of each is
    // expected below although both promises resolve.
    const [open, waiting] = [ask(), ask({ source: 'other' })];
    questions.clearPendingForRun(runId);
    for (const { answer, socketReply } of [open, waiting]) {
      expect(await answer).toEqual({ answers: {} });
      expect(socketReply).not.toHaveBeenCalled();
    }
    expect([status(), rows(), items()]).toMatchObject([
      'awaiting_review',
      ['timed_out'],
      [{ status: 'dismissed' }],
    ]);
    expect(settled).toEqual([{ questionId: created[0]!.id, runId, status: 'timed_out' }]);
  });

  test('a question whose agent was not stopped on purpose can still be answered', () => {
    ask();
    questions.clearPendingForRun(runId, { preserveGates: true });
    // Item 0 belongs to the original question and is dismissed. Item 1 is the one written so that
    // an answer can still reach the run.
    expect(items()[1]).toMatchObject({ source: 'ask-user-question-recovery', status: 'pending' });
  });

  test('a question that an agent can no longer hear the answer to is kept once', () => {
    ask({ source: 'lane' });
    // The first round finds the open question and turns it into a recovery item. The second finds
    // no question of this lane any more, but a pending recovery item, and adds nothing.
    for (const _ of [1, 2]) questions.keepLostQuestions(runId, 'lane', []);
    const kept = { source: 'ask-user-question-recovery', status: 'pending' };
    expect([status(), items()]).toMatchObject(['running', [{ status: 'dismissed' }, kept]]);
  });

  test('a canceled run stays canceled', async () => {
    const { answer } = ask();
    // Changed behind the router's back. It moves a run only from 'awaiting_input', so the
    // cancellation stands, and it keeps no question for a run that has ended.
    setStatus('canceled');
    questions.clearPendingForRun(runId, { preserveGates: true });
    expect(await answer).toEqual({ answers: {} });
    expect([status(), items()]).toMatchObject(['canceled', [{ status: 'dismissed' }]]);
  });

  test.each([
    ['a chat', (id: string) => questions.clearPendingForRun(id, { preserveGates: true })],
    [
      'one of two chats',
      (id: string) => questions.clearPendingForSource(id, 'panel', { preserveGates: true }),
    ],
  ])('%s can ask again, and leaves no question behind', (_, end) => {
    // This workflow makes the run a chat. For a chat, preserveGates writes no recovery item, and
    // the run goes back to 'running' instead of resting.
    const chat = insertRun(db, { workflow: '__quick__' });
    ask({ runId: chat, source: 'panel' });
    end(chat);
    expect([status(chat), items()]).toMatchObject(['running', [{ status: 'dismissed' }]]);
  });

  test('the end of one agent leaves the others of its run', async () => {
    const first = ask({ source: 'lane 1' });
    ask({ source: 'lane 2' });
    // Lane 2 is still in line, so its end must not set the run going while the question of lane 1
    // is open. Only the next call does that.
    questions.clearPendingForSource(runId, 'lane 2');
    questions.clearPendingForSource(runId, 'lane 1');
    expect(await first.answer).toEqual({ answers: {} });
    expect([status(), created.length]).toEqual(['running', 1]);
  });
});

test('a start settles what the last process left open', () => {
  // Each entry holds the id, the columns of the run, the status expected after the start and the
  // number of inbox items then open. Only 'flow' gets an item; 'walked' keeps waiting without one.
  const given = [
    ['flow', { status: 'awaiting_input' }, 'awaiting_review', 1],
    ['walked', { status: 'awaiting_input', execution_model: 'programmatic' }, 'awaiting_input', 0],
    ['chat', { status: 'awaiting_input', workflow: '__quick__' }, 'running', 0],
    ['ended', { status: 'failed' }, 'failed', 0],
  ] as const;
  const asked = { tool_use_id: 't', questions_json: JSON.stringify([question('Go on?')]) };
  for (const [id, run] of given) {
    insertRun(db, { id, ...run });
    // Written straight into the table, so that the router knows of no agent behind it, as after a
    // restart.
    insertRow(db, 'questions', { id: `${id} question`, run_id: id, ...asked });
  }
  questions.recoverStaleAwaitingInput();
  const gates = db
    .prepare(`SELECT COUNT(*) FROM review_items WHERE run_id = ? AND status = 'pending'`)
    .pluck();
  expect(given.map(([id]) => [status(id), gates.get(id)])).toEqual(
    given.map(([, , after, open]) => [after, open]),
  );
  // The question of a run that had already failed is timed out too, although the run itself is
  // left alone.
  expect(new Set(rows())).toEqual(new Set(['timed_out']));
});

test('attached files go to the agent in the text of the first answer', () => {
  const plain = { answers: { a: 'Yes' }, attachments: [] };
  // Without files the very same object comes back, not a copy.
  expect(embedAttachmentsIntoAnswer(plain)).toBe(plain);
  const files = { attachments: ['/a.png', '/b.txt'], annotations: { n: 1 } };
  const block =
    '<attachments>\nPlease look at these files which may provide additional instructions or context:\n/a.png\n/b.txt\n</attachments>';
  // Only the first answer gets the block, after a blank line. toStrictEqual also proves that the
  // key `attachments` is gone, not just undefined.
  expect(embedAttachmentsIntoAnswer({ answers: { a: 'Yes', b: 'No' }, ...files })).toStrictEqual({
    answers: { a: `Yes\n\n${block}`, b: 'No' },
    annotations: { n: 1 },
  });
  // With no answer to append to, the block gets a key of its own.
  expect(embedAttachmentsIntoAnswer({ answers: {}, ...files }).answers).toEqual({ __attachments__: block });
});

test('the report on a question that was asked again tells its age in few words', () => {
  // A bound belongs to the upper range, so 60 gives '60-300s' and 540 gives '540-660s'. The
  // exception is 660, which stays below while 660.1 moves on. 1800 itself already counts as
  // '>1800s'.
  const ages = [59, 60, 300, 539.9, 540, 660, 660.1, 1799, 1800].map(bucketGateAgeSeconds);
  expect(ages).toEqual([
    '<60s',
    '60-300s',
    '300-540s',
    '300-540s',
    '540-660s',
    '540-660s',
    '660-1800s',
    '660-1800s',
    '>1800s',
  ]);
  const now = Date.parse('2026-01-01T00:10:00Z');
  // A stored time names no zone and is read as UTC.
  expect(parseGateCreatedAtMs('2026-01-01 00:10:00')).toBe(now);
  expect([7, 'soon', '', null].map(parseGateCreatedAtMs)).toEqual([null, null, null, null]);
  expect(buildSelfHealTags([], 0, now)).toMatchObject({ healSource: 'none', priorGateAge: 'none' });
  expect(buildSelfHealTags(['soon'], 0, now)).toMatchObject({
    healSource: 'orphan-sweep',
    priorGateAge: 'unknown',
  });
  // One of the two earlier questions was still connected, hence 'mixed'. The age is that of the
  // older, 600 seconds, not the one second of the other.
  expect(buildSelfHealTags(['2026-01-01 00:00:00', '2026-01-01 00:09:59'], 1, now)).toMatchObject({
    healSource: 'mixed',
    priorGateAge: '540-660s',
  });
});
