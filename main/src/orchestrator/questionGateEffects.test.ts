/*
 * Sends answers through the `QuestionRouter` and reads from the database what they did to the
 * plan, its run, the idea and the design session. Board, routers and idea are set up anew before
 * each test. Most tests then put a run at a gate with `plan` or `designLaunch`, let `answer` ask
 * and reply in one go, and look at single columns with `read`. The step that the run is at decides
 * what an answer means, so tests set it before they ask.
 */
import type Database from 'better-sqlite3';
import { beforeEach, expect, test, vi } from 'vitest';
import { eventually, insertRow, insertRun, recordingLogger } from '../../../test/builders';
import { type Backlog, backlog } from '../../../test/builders/backlog';
import type { DesignSessionLaunchDeps } from './design/designSessionLaunch';
import { selectInbox } from './inbox/inboxList';
import { forgetAnswersAtSteps } from './inbox/questionTable';
import { readStepGrounding } from './programmatic/groundingReaders';
import { isApproveAnswer } from './questionGateEffects';
import { selectPendingQuestions } from './questionListing';
import { QuestionRouter } from './questionRouter';
import { buildAskUserQuestionRecoveryGate, coWriteDecisionReviewItem } from './reviewItemListing';
import { ReviewItemRouter } from './reviewItemRouter';
import { selectRunPhaseState } from './runs/phaseState';
import { buildStepTransitionEvent } from './runs/stepTransitionBridge';
import { TASK_ALL_CHANNEL, taskChangeEvents } from './taskChangeRouter';

let board: Backlog;
let db: Database.Database;
let questions: QuestionRouter;
let ideaId: string;

beforeEach(async () => {
  board = backlog();
  db = board.db;
  ReviewItemRouter.initialize(db);
  questions = QuestionRouter.initialize(db, recordingLogger());
  ideaId = await board.add('idea');
});

/** A run at the gate of its plan, with an epic and a task that carry the idea on. */
async function plan(workflow: string, given: object = {}) {
  // `given` is spread last, so a test can put the run at another step than the gate.
  const runId = insertRun(db, { workflow, current_step_id: 'approve-plan', seed_idea_id: ideaId, ...given });
  const epicId = await board.add('epic', { runId, originatingIdeaId: ideaId });
  const taskId = await board.add('task', { runId, parentEpicId: epicId });
  return { runId, epicId, taskId };
}

/**
 * Names of tables and columns cannot be bound as parameters, so they are put into the text. A
 * missing row reads as undefined and an empty column as null, so `toBeNull` also proves that the
 * row is still there.
 */
const read = (table: string, column: string, id: string) =>
  db.prepare(`SELECT ${column} FROM ${table} WHERE id = ?`).pluck().get(id);

/**
 * Takes the first pending question, so no other may be open when this is called. `whenRead` runs
 * in the callback that the router calls for the asking agent, and its value is returned, which
 * lets a test see the board as it was at that moment.
 */
async function answer(runId: string, text: string, whenRead: () => unknown = () => {}): Promise<unknown> {
  const asked = [{ question: 'Approve?', header: '', multiSelect: false, options: [] }];
  let seen: unknown;
  const reply = questions.requestQuestion(runId, 'tool use', asked, () => {
    seen = whenRead();
  });
  // The reply is awaited only after this, since it cannot come before somebody has answered.
  await questions.respond(questions.getPending()[0]!.id, { answers: { 'Approve?': text } });
  await reply;
  return seen;
}

test('an approved plan stands on the board before its agent reads the answer', async () => {
  const { runId, epicId, taskId } = await plan('planner');
  expect(read('tasks', 'approved_at', taskId)).toBeNull();
  expect(await answer(runId, 'Approve', () => read('tasks', 'approved_at', taskId))).toEqual(
    expect.any(String),
  );
  expect(read('epics', 'approved_at', epicId)).toEqual(expect.any(String));
  expect(read('ideas', 'decomposed_at', ideaId)).toEqual(expect.any(String));
  expect(read('workflow_runs', 'status', runId)).toBe('completed');

  const approvedAt = read('workflow_runs', 'plan_approved_at', runId);
  // The approval has completed the run, so it is set running again before it can ask once more.
  // The second approval must not move the time of the first.
  db.exec(`UPDATE workflow_runs SET status = 'running'`);
  await answer(runId, 'Approve');
  expect(read('workflow_runs', 'plan_approved_at', runId)).toBe(approvedAt);
});

test.each([
  ['Revise', 1],
  ['Reject the second task only', 1],
  ['Reject', 0],
])('after "%s" the drafts left are %i', async (text, left) => {
  const { runId, taskId } = await plan('planner');
  await answer(runId, text);
  // A count of 0 could also mean that the task was approved. The two checks below rule that out,
  // so here it means that the draft was deleted.
  expect(
    db.prepare('SELECT COUNT(*) FROM tasks WHERE id = ? AND approved_at IS NULL').pluck().get(taskId),
  ).toBe(left);
  expect(read('ideas', 'decomposed_at', ideaId)).toBeNull();
  expect(read('workflow_runs', 'plan_approved_at', runId)).toBeNull();
});

// With several questions, the text pairs each one with its answer. In the last row only the colour
// is rejected and the plan is to be revised, so its task stays.
test.each([
  ['Reject', 0],
  ['Approve the plan?\nReject\n\nWhich colour?\nRed', 0],
  ['Approve the plan?\nRevise\n\nWhich colour?\nReject', 1],
])('the question of an agent that has died decides about its plan, too: %j', async (text, left) => {
  const { runId } = await plan('ship');
  // The second question is asked only where the text answers it, so that the item and its answer
  // match.
  const asked = ['Approve the plan?', ...(text.includes('colour') ? ['Which colour?'] : [])];
  const payloads = asked.map((question) => ({ question, header: '', multiSelect: false, options: [] }));
  const item = coWriteDecisionReviewItem(
    db,
    buildAskUserQuestionRecoveryGate(runId, payloads, '2027-01-01'),
  )!;
  await questions.closeRecovered(1, item, text);
  expect(read('review_items', 'status', item)).toBe('resolved');
  expect(db.prepare('SELECT COUNT(*) FROM tasks').pluck().get()).toBe(left);
});

test('a gate reads as rejected until the agent does again what leads there', async () => {
  const { runId } = await plan('planner');
  const last = () => selectRunPhaseState(db, runId).stepStates.at(-1)?.status;
  await answer(runId, 'Reject');
  // The agent reports its step as done whatever the answer was, and that must not cover up the
  // rejection. Only work on an earlier step opens the gate again.
  buildStepTransitionEvent(runId, 'approve-plan', 'done', db);
  expect(last()).toBe('rejected');
  buildStepTransitionEvent(runId, 'epics', 'running', db);
  expect(last()).toBe('pending');
  buildStepTransitionEvent(runId, 'approve-plan', 'running', db);
  await answer(runId, 'Approve');
  // An approval does not close the step by itself. It shows as done once the agent reports it.
  expect(last()).toBe('running');
  buildStepTransitionEvent(runId, 'approve-plan', 'done', db);
  expect(last()).toBe('done');
});

test('a flow that builds its plan goes on, and an idea without epics and tasks stays', async () => {
  const { runId } = await plan('ship');
  // This idea belongs to the run as well, but nothing was derived from it, so the approval must
  // not mark it as decomposed.
  const untouched = await board.add('idea', { runId });
  await answer(runId, 'Approve');
  expect(read('workflow_runs', 'status', runId)).toBe('running');
  expect(read('ideas', 'decomposed_at', ideaId)).toEqual(expect.any(String));
  expect(read('ideas', 'decomposed_at', untouched)).toBeNull();
});

test('a planner with an open decision is not done yet', async () => {
  const { runId } = await plan('planner');
  const guard = {
    op: 'create',
    actor: 'agent:planner',
    kind: 'decision',
    title: 'Too large?',
    blocking: true,
  } as const;
  // Only pending items that block count here. One is enough to keep a planner's run from being
  // completed, although its plan is approved.
  await ReviewItemRouter.getInstance().applyReviewItem(1, { ...guard, runId });
  await answer(runId, 'Approve');
  expect(read('workflow_runs', 'status', runId)).toBe('running');
});

test('a plan is approved as a whole, whenever the program ends', async () => {
  const { runId } = await plan('planner');
  const hidden = db.prepare(
    `SELECT id FROM epics WHERE approved_at IS NULL UNION SELECT id FROM tasks WHERE approved_at IS NULL`,
  );
  const left: unknown[] = [];
  // Runs at each change that is announced. If the epic were announced while its task was still a
  // draft, the id of the task would end up in `left`.
  const look = () => left.push(...hidden.pluck().all());
  taskChangeEvents.on(TASK_ALL_CHANNEL, look);
  await answer(runId, 'Approve');
  // The emitter is shared by the whole module, so a listener left on it would go on to query the
  // database of this test during later ones.
  taskChangeEvents.off(TASK_ALL_CHANNEL, look);
  expect(left).toEqual([]);
});

test.each([
  ['Approve', 1],
  ['Reject', 0],
])('"%s" is no answer yet when the board cannot follow it', async (text, left) => {
  const { runId } = await plan('ship');
  // An approval updates the tasks and a rejection deletes them, so both have to be blocked for
  // either row to fail.
  for (const change of ['UPDATE', 'DELETE'])
    db.exec(
      `CREATE TRIGGER no_${change} BEFORE ${change} ON tasks BEGIN SELECT RAISE(ABORT, 'disk full'); END`,
    );
  const asked = questions.requestQuestion(runId, 'tool use', [], () => {});
  await eventually(() => questions.getPending().length).toBe(1);
  const { id } = questions.getPending()[0]!;
  await expect(questions.respond(id, { answers: { 'Approve?': text } })).rejects.toThrow('disk full');
  // The answer and its effects are one transaction. When the board fails, the question stays open
  // and the run keeps waiting, so the same answer can be given again below.
  expect([read('questions', 'status', id), read('workflow_runs', 'status', runId)]).toEqual([
    'pending',
    'awaiting_input',
  ]);

  db.exec('DROP TRIGGER no_UPDATE; DROP TRIGGER no_DELETE');
  await questions.respond(id, { answers: { 'Approve?': text } });
  await asked;
  expect(db.prepare('SELECT COUNT(*) FROM tasks WHERE approved_at IS NOT NULL').pluck().get()).toBe(left);
});

test.each<[answers: string[], isApproval: boolean]>([
  [[' APPROVE '], true],
  [['Approve → design mode'], true],
  [['Approve, but revise the title'], false],
  [['Approve', 'Reject'], false],
  [['Looks good'], false],
  [[], false],
])('is %j an approval: %s', (texts, isApproval) => {
  // The keys become "0", "1" and so on, which does no harm because only the values are read.
  // Without any answer there is nothing that starts with "approve", so an empty list is no
  // approval.
  expect(isApproveAnswer({ answers: Object.fromEntries(texts.entries()) })).toBe(isApproval);
});

test('whoever does a step again knows what was answered there, until the person goes back to it', async () => {
  const runId = insertRun(db, { current_step_id: 'context' });
  await answer(runId, 'For teams');
  await answer(runId, 'For one person');
  const told = () => readStepGrounding(db, runId, undefined).earlierAnswers;
  // The same question was answered twice at this step, and the later answer replaces the earlier
  // one.
  expect(told()).toBe('Approve?\nFor one person');
  db.exec(`UPDATE workflow_runs SET current_step_id = 'epics'`);
  expect(told()).toBe('');
  forgetAnswersAtSteps(db, runId, ['context']);
  // At "epics" the text was empty merely because the step was another one. Only back at "context"
  // does it show that the answers are forgotten.
  db.exec(`UPDATE workflow_runs SET current_step_id = 'context'`);
  expect(told()).toBe('');
});

test('each lane of a run is told what it has asked itself, and the person which one asks', async () => {
  const { runId, taskId } = await plan('sprint', { current_step_id: 'build' });
  const asked = [{ question: 'Which tea?', header: '', multiSelect: false, options: [] }];
  // The last argument names the lane: the run, then the task, then the call after "#". The task in
  // it is what both lists show to the person, by its ref, and what the answer is later found by.
  const reply = questions.requestQuestion(runId, 'tool use', asked, () => {}, `${runId}:${taskId}#call`);
  await eventually(() => selectPendingQuestions(db)).toHaveLength(1);
  const [question] = selectPendingQuestions(db);
  const [item] = selectInbox(db, { projectId: 1, status: 'pending' });
  const ref = read('tasks', 'ref', taskId);
  expect([question!.task, item!.payload!.task]).toEqual([ref, ref]);
  await questions.respond(question!.id, { answers: { 'Which tea?': 'Green' } });
  await reply;
  const told = (lane: string) => readStepGrounding(db, runId, lane).earlierAnswers;
  expect(['another task', taskId].map(told)).toEqual(['', 'Which tea?\nGreen']);
});

/**
 * Sets the launcher on the router that `questions` holds at the time, so it has to be called again
 * after that router is replaced. How the kickoff ends is left to the caller: it may fail, hang or
 * succeed.
 */
function designLaunch(kickoffDesignPanel: () => Promise<unknown>) {
  const runId = insertRun(db, { workflow: 'planner', current_step_id: 'approve-idea', seed_idea_id: ideaId });
  const deps = {
    validateIdeaLink: vi.fn(() => ({ ok: true }) as const),
    createDesignSession: vi.fn(() => ({ sessionId: 'design', runId: 'chat', worktreePath: '/w' })),
    kickoffDesignPanel: vi.fn(kickoffDesignPanel),
    dismissSession: vi.fn(),
    reportLaunchFailure: vi.fn(),
  } satisfies DesignSessionLaunchDeps;
  questions.setDesignSessionLaunchDeps(deps);
  return { runId, deps };
}

test('a design session that cannot start is taken back and reported', async () => {
  const { runId, deps } = designLaunch(() => Promise.reject(new Error('panel creation failed')));
  await answer(runId, 'Approve → design mode');
  expect(deps.validateIdeaLink).toHaveBeenCalledWith(ideaId, 1, runId);
  expect(deps.createDesignSession).toHaveBeenCalledTimes(1);
  // The kickoff fails after the session was created, so that session has to be dismissed by its
  // id.
  expect(deps.dismissSession).toHaveBeenCalledWith('design');
  const failure = { projectId: 1, ideaId, runId, error: 'panel creation failed' };
  expect(deps.reportLaunchFailure.mock.calls).toEqual([[failure]]);
});

test.each([
  ['before its design session was made', 0],
  ['once its design session was made', 1],
])('an answer that was cut off %s is carried out by the next start, once', async (_, made) => {
  // A kickoff that never settles stands for a process that ended in the middle of the launch. The
  // answer is stored by then, but never carried out to its end, which is also why the call below
  // is not awaited.
  const { runId, deps } = designLaunch(() => new Promise(() => {}));
  void answer(runId, 'Approve → design mode');
  await eventually(() => deps.kickoffDesignPanel.mock.calls.length).toBe(1);
  if (made) {
    const session = { name: 'Idea', worktree_name: 'idea', worktree_path: '/w', initial_prompt: '' };
    // The mock writes no row, so the session is inserted by hand. It is what tells the next start
    // that the launch had got this far.
    insertRow(db, 'sessions', { id: 'design', project_id: 1, design_idea_id: ideaId, ...session });
  }

  // A new router on the same database plays the next start: only what was stored is left.
  questions = QuestionRouter.initialize(db, recordingLogger());
  const next = designLaunch(() => Promise.resolve());
  await questions.carryOutLeftAnswers({ canBeginSessions: false });
  // While sessions cannot begin, the answer must stay in store and not be used up.
  expect(next.deps.createDesignSession).not.toHaveBeenCalled();
  for (let start = 0; start < 2; start++) await questions.carryOutLeftAnswers({ canBeginSessions: true });
  // Without a session, 1 - 0 gives one launch over both starts; with one, 1 - 1 gives none. The
  // second start must find nothing left to do.
  expect(next.deps.createDesignSession).toHaveBeenCalledTimes(1 - made);
});
