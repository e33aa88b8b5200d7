/*
 * Runs workflows through the program's rpc while a function written in each test plays the model.
 * A test hands that function to agentAtWork, makes a session with newSession, starts a run and
 * then polls with eventually, because a start returns before the run has come to rest. Variables
 * such as hasCredit, isAtWork and turns are shared between the function and the test body, so the
 * test can steer the model or see how far it has got. After restart the old client belongs to a
 * program that has ended, so those tests go on with the client that restart returns.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { answersToolCall } from '../model/scriptedModel';
import { agentAtWork } from './agentAtWork';

/**
 * The callback runs inside the page, where variables of this file do not exist, so the project's
 * id has to be passed as an argument. A session that could not be made gives an empty id instead
 * of an error, so the failure shows up later, in the call that uses the id.
 */
const newSession = (page: Page, projectId: number) =>
  page.evaluate(async (project) => {
    const { createQuick } = window.desktopApi.sessions;
    const session = await createQuick({ projectId: project, branchName: 'plan', substrate: 'sdk' });
    return (session.success && session.data?.sessionId) || '';
  }, projectId);

test('a person starts a workflow again after it has failed, and follows its steps', {
  timeout: 180_000,
}, async () => {
  const reportStep = (step_id: string, status: string) =>
    ({ type: 'tool', name: 'mcp__halvoran__halvoran_report_step', input: { step_id, status } }) as const;
  const refusal = { status: 400, type: 'invalid_request_error', message: 'Your credit balance is too low' };
  let hasCredit = false;
  const { page, rpc, projectId } = await agentAtWork((request) => {
    // The order of the cases matters. Until there is credit, each request is refused; after that,
    // a request that brings back tool results gets plain text, which ends the turn. Without that
    // second case the model would ask for the same two reports again and again.
    if (!hasCredit) return { error: refusal };
    if (answersToolCall(request)) return 'The plan stands.';
    return [reportStep('interview', 'done'), reportStep('approve-brief', 'running')];
  });
  const sessionId = await newSession(page, projectId);
  // Neither the start nor the restart below names an execution model, so the default has to be in
  // place before them.
  await rpc.config.update.mutate({ defaultExecutionModel: 'orchestrated' });
  const workflows = await rpc.workflows.list.query({ projectId });
  // Puts the reason behind the status, as in "failed: Credit balance is too low". A run without a
  // reason gives the bare status, so the later comparison with "awaiting_review" also shows that
  // no error is left on the run.
  const outcomeOf = async (runId: string) => {
    const { status, error_message: reason } = await rpc.runs.get.query({ runId });
    return reason ? `${status}: ${reason}` : status;
  };

  const first = await rpc.runs.start.mutate({
    workflowId: workflows.find(({ name }) => name === 'launch')?.id ?? '',
    projectId,
    sessionId,
    seedPrompt: 'A shop for tea',
  });
  // This is the branch name that newSession chose, so the run works in the given session and not
  // on a branch of its own.
  expect(first.branchName).toBe('plan');
  // The expected reason is not the refusal word for word: the model says "Your credit balance is
  // too low", the run says "Credit balance is too low".
  await eventually(() => outcomeOf(first.runId)).toBe('failed: Credit balance is too low');

  // The model function reads this variable at each request, so it has to change before the restart
  // sends the next one, and after the first run has failed.
  hasCredit = true;
  const again = await rpc.runs.restart.mutate({ runId: first.runId });
  // A restart may also answer that there was nothing to do. Throwing here puts its reason into the
  // test report, and lets the compiler accept runId below.
  if ('noOp' in again) throw new Error(again.reason);
  const { runId } = again;
  await eventually(() => outcomeOf(runId)).toBe('awaiting_review');
  // The one message asked for has to hold the closing words, which the model says only after its
  // tool calls.
  const [said] = await rpc.runs.getMessages.query({ runId, limit: 1 });
  expect(JSON.stringify(said?.segments)).toContain('The plan stands.');
  const { stepStates } = await rpc.runs.getPhaseState.query({ runId });
  // The model reported the second step merely as running, yet it counts as done once the run
  // rests. The third was not reported at all and is still pending.
  expect(stepStates.slice(0, 3).map(({ status }) => status)).toEqual(['done', 'done', 'pending']);
  // A restart adds a run beside the failed one and does not reuse it, hence two.
  expect(await rpc.runs.list.query({ projectId })).toHaveLength(2);

  expect(await rpc.runs.queueInput.mutate({ runId, text: 'Does it?' })).toEqual({ delivered: true });
  await eventually(() => outcomeOf(runId)).toBe('awaiting_review');
  const conversation = await rpc.runs.getMessages.query({ runId });
  // One text was queued, so one message of the user is expected; a text that was stored twice
  // would fail here.
  expect(conversation.map(({ role }) => role).filter((role) => role === 'user')).toHaveLength(1);
});

test('the end of a run is told to a person who is elsewhere, and its session has what it cost', {
  timeout: 180_000,
}, async () => {
  // The answer costs the same each time, so 700 and 40 in the statistics below mean that one
  // request was counted. Two would give 1400 and 80.
  const { page, rpc, projectId } = await agentAtWork(() => ({
    blocks: [{ type: 'text', text: 'The plan stands.' }],
    usage: { input: 700, output: 40 },
  }));
  // This has to happen before the run starts, or its end could come while the real Notification
  // and the real focus are still in place.
  await page.evaluate(() => {
    const told: string[] = [];
    // An ordinary function, because an arrow function cannot be called with new.
    const Notification = function (title: string, { body }: { body: string }) {
      told.push(`${title}: ${body}`);
    };
    // Each evaluate has its own scope, so the list hangs on window for the later calls to find it.
    Object.assign(window, { told, Notification });
    document.hasFocus = () => false;
  });
  const sessionId = await newSession(page, projectId);
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const choices = { workflowId, projectId, sessionId, executionModel: 'orchestrated' } as const;
  await rpc.runs.start.mutate(choices);
  const told = () => page.evaluate(() => (window as unknown as { told: string[] }).told);
  // The whole list is compared, so a second notice would fail as well. The title before the colon
  // is left open.
  await eventually(told).toEqual([expect.stringMatching(/: The run is finished\.$/)]);
  const statistics = await rpc.sessions.getStatistics.query({ sessionId });
  expect(statistics).toMatchObject({ data: { tokens: { input: 700, output: 40 } } });
  expect(await rpc.health.mcpServer.query()).toEqual({ status: 'running', restartAttempts: 0 });
});

test('a run that a quit has cut off goes on with the next start', { timeout: 180_000 }, async () => {
  let isAtWork = false;
  const { page, rpc, projectId, restart } = await agentAtWork(({ body }) => {
    // This phrase is in the conversation only when the run is taken up again, which tells that
    // request from the first one.
    if (JSON.stringify(body.messages).includes('was interrupted')) return 'Done after all.';
    isAtWork = true;
    // The answer is held back for a minute, far longer than the test needs to quit, so the program
    // ends in the middle of a request.
    return { delayMs: 60_000 };
  });
  const sessionId = await newSession(page, projectId);
  await rpc.config.update.mutate({ defaultExecutionModel: 'orchestrated' });
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const { runId } = await rpc.runs.start.mutate({ workflowId, projectId, sessionId });
  // The client is a parameter because the same question goes to the program before the quit and to
  // the one after it.
  const statusOf = async (program: typeof rpc) => (await program.runs.get.query({ runId })).status;
  // The model must have received the request before the quit; otherwise the run might be cut off
  // before its agent had begun.
  await eventually(() => isAtWork).toBe(true);
  expect(await statusOf(rpc)).toBe('running');

  // Nothing here starts the run again. The same runId is looked up afterwards, so the new program
  // has to resume it by itself.
  const next = await restart();
  await eventually(() => statusOf(next)).toBe('awaiting_review');
  expect(JSON.stringify(await next.runs.getMessages.query({ runId }))).toContain('Done after all.');
});

test('a run that waits at a gate when the program quits still waits there afterwards', {
  timeout: 180_000,
}, async () => {
  const { page, rpc, projectId, restart } = await agentAtWork(() => 'The plan stands.');
  const sessionId = await newSession(page, projectId);
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const { runId } = await rpc.runs.start.mutate({ workflowId, projectId, sessionId });
  // The query narrows by status alone, so the items that hold up a run are picked out here.
  const gatesOf = async (program: typeof rpc) => {
    const items = await program.reviewItems.list.query({ projectId, status: 'pending' });
    return items.filter(({ blocking }) => blocking);
  };
  await eventually(() => gatesOf(rpc)).toHaveLength(1);

  const next = await restart();
  const stateOf = async () => (await next.runs.getPhaseState.query({ runId })).currentStepId;
  // The gate is read again from the new program, which shows that it was stored and not just held
  // in memory.
  const [gate] = await gatesOf(next);
  expect([gate?.source, await stateOf()]).toEqual(['gate:human-step:approve-idea', 'approve-idea']);
  await next.reviewItems.resolve.mutate({ projectId, reviewItemId: gate?.id ?? '', outcome: 'approve' });
  await eventually(stateOf).not.toBe('approve-idea');
});

test('a run in a terminal rests after its turn, and hears what is said to it', {
  timeout: 180_000,
}, async () => {
  let turns = 0;
  // Counting makes each answer differ ("Turn 1", "Turn 2"), so a new turn is sure to change the
  // transcript.
  const { page, rpc, projectId } = await agentAtWork(() => `Turn ${++turns}`);
  const sessionId = await newSession(page, projectId);
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const choices = { substrate: 'interactive', executionModel: 'orchestrated' } as const;
  const { runId } = await rpc.runs.start.mutate({ workflowId, projectId, sessionId, ...choices });
  const transcript = async () => JSON.stringify(await rpc.runs.getMessages.query({ runId }));
  const status = async () => (await rpc.runs.get.query({ runId })).status;
  await eventually(status).toBe('awaiting_review');
  const before = await transcript();
  expect(await rpc.runs.queueInput.mutate({ runId, text: 'And now?' })).toEqual({ delivered: true });
  // The status is still "awaiting_review" from the first turn, so waiting for it alone could
  // succeed at once. The changed transcript comes first, then the new rest.
  await eventually(transcript).not.toBe(before);
  await eventually(status).toBe('awaiting_review');
});

test('what an agent has asked when the program quits can still be answered', {
  timeout: 180_000,
}, async () => {
  const options = ['Green', 'Red'].map((label) => ({ label, description: label }));
  const question = { question: 'Which colour?', header: 'Colour', multiSelect: false, options };
  const ask = { type: 'tool', name: 'AskUserQuestion', input: { questions: [question] } } as const;
  // The same question is asked for as long as the conversation lacks the answer, and the answer's
  // words are what ends it.
  const { page, rpc, projectId, restart } = await agentAtWork(({ body }) =>
    JSON.stringify(body.messages).includes('Make it green') ? 'Green it is.' : [ask],
  );
  const sessionId = await newSession(page, projectId);
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const choices = { workflowId, projectId, sessionId, executionModel: 'orchestrated' } as const;
  const { runId } = await rpc.runs.start.mutate(choices);
  await eventually(async () => (await rpc.runs.get.query({ runId })).status).toBe('awaiting_input');

  const { reviewItems, runs } = await restart();
  const open = await reviewItems.list.query({ projectId, status: 'pending' });
  // The open question has become a review item that carries the run's id. The full list is
  // compared, so nothing else may be pending.
  expect(open.map(({ title, run_id }) => [title, run_id])).toEqual([
    ['Unanswered question: Which colour?', runId],
  ]);
  const reviewItemId = open[0]?.id ?? '';
  // The answer is given to the review item and not to the run, and it is free text: neither option
  // reads "Make it green".
  await runs.answerRecoveryGate.mutate({ projectId, reviewItemId, answerText: 'Make it green' });
  const transcript = async () => JSON.stringify(await runs.getMessages.query({ runId }));
  await eventually(transcript).toContain('Green it is.');
});
