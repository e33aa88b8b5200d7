/*
 * Sends a person's words to a run by nudge, by an answer to an open question, and by an
 * interruption. `restingRun` builds a run that waits, with a faked executor whose setters and
 * start write to `told`; that list shows what the agent was given before it began and in which
 * status. Gates are real items in the database, so whether one blocks the run is decided by the
 * code under test. Each handler gets the run's queue through `deps`.
 */
import { expect, test, vi } from 'vitest';
import { insertRow, insertRun, recordingLogger } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import {
  buildAskUserQuestionRecoveryGate,
  coWriteDecisionReviewItem,
  dismissReviewItemById,
} from '../reviewItemListing';
import { RunQueueRegistry } from '../runQueueRegistry';
import { StepResultStore } from '../runs/stepResultStore';
import { readRunStatus } from '../runs/transitions';
import { answerRecoveryGateHandler } from './answerRecoveryGateHandler';
import { interruptAndSendHandler } from './interruptAndSendHandler';
import { nudgeRunHandler } from './nudgeRunHandler';

const NOW = '2027-01-01T00:00:00.000Z';

function restingRun(columns: Record<string, unknown> = {}) {
  const { db } = backlog();
  const runId = insertRun(db, { status: 'awaiting_review', claude_session_id: 'c', ...columns });
  const told: string[] = [];
  const runExecutor = {
    setPendingNudge: (_runId: string, text: string) => void told.push(text),
    setPendingResumeStep: (_runId: string, stepId: string) => void told.push(`at ${stepId}`),
    // Guidance for a step and a nudge are logged alike, as the bare text. The tests fix what is
    // said and when, not by which of the two ways.
    setStepGuidance: (_runId: string, _stepId: string, text: string) => void told.push(text),
    setPendingResume: () => void told.push('resume'),
    setPendingCompletedSteps: () => {},
    hasActiveExecution: vi.fn(() => false),
    requestProgrammaticCancel: () => told.push('end the walk') > 0,
    execute: vi.fn(async () => {
      // Reads the status as the execution begins, so `while running` proves that it was written
      // first.
      told.push(`while ${readRunStatus(db, runId)}`);
    }),
  };
  const ask = (source: string) =>
    coWriteDecisionReviewItem(db, { runId, title: source, source, now: NOW }) as string;
  const deps = { db, runQueues: new RunQueueRegistry(), runExecutor, logger: recordingLogger() };
  return { db, runId, deps, told, ask };
}

test('a run that rests hears what a person says, and works on while it is "running"', async () => {
  const { runId, deps, told, ask, db } = restingRun();
  const gate = ask('gate:human-step:plan');
  expect(await nudgeRunHandler(runId, 'Go on', deps)).toEqual({ noOp: true, reason: 'blocked' });
  const options = { ignoreBlockingReviewItemId: [gate] };
  // An open item blocks the nudge unless the caller names it as one to ignore. That is how an
  // answer to an item can get past the item itself.
  expect(await nudgeRunHandler(runId, 'Go on', deps, options)).toEqual({ delivered: true });
  // No wait for the queue is needed here: when the handler has answered, the execution has begun.
  expect(told).toEqual(['Go on', 'while running']);
  // With the gate gone, the active execution is the one reason left to refuse.
  dismissReviewItemById(db, gate, 'user', null, NOW);
  deps.runExecutor.hasActiveExecution.mockReturnValue(true);
  expect(await nudgeRunHandler(runId, 'And now', deps)).toEqual({ noOp: true, reason: 'not_idle' });
});

test('the step that was interrupted begins again with what a person says', async () => {
  const { db, runId, deps, told } = restingRun({
    execution_model: 'programmatic',
    current_step_id: 'implement',
  });
  // The step to resume is set before the words, and both before the start, so the execution finds
  // them waiting.
  expect(await nudgeRunHandler(runId, 'In green', deps)).toEqual({ delivered: true });
  expect(told).toEqual(['at implement', 'In green', 'while running']);
  // Once `implement` has a result it is no longer an interrupted step. The session id `c` in the
  // row does not help: the answer is still `no_session`.
  new StepResultStore(db).record({ runId, stepId: 'implement', outcome: 'done', attempts: 1 });
  expect(await nudgeRunHandler(runId, 'In red', deps)).toEqual({ noOp: true, reason: 'no_session' });
});

// The run has a `claude_session_id` in both rows. It does not count for an agent on another
// runtime, which needs a thread of its own in `agent_invocations`.
test.each([
  ['codex-sdk', undefined, { noOp: true, reason: 'no_session' }],
  ['codex-sdk', 'thread', { delivered: true }],
])('an agent on %s goes on with its own conversation alone (%s)', async (agent_runtime, thread, answer) => {
  const { runId, deps, db } = restingRun({ agent_provider: 'codex', agent_runtime });
  if (thread) {
    const agent = { agent_provider: 'codex', agent_runtime, external_session_id: thread };
    insertRow(db, 'agent_invocations', { agent_invocation_id: 'i', run_id: runId, ...agent });
  }
  expect(await nudgeRunHandler(runId, 'Go on', deps)).toEqual(answer);
});

test('an answer counts once the agent has it, and its question stays open until then', async () => {
  const { db, runId, deps } = restingRun();
  const gate = buildAskUserQuestionRecoveryGate(runId, [], NOW);
  const item = coWriteDecisionReviewItem(db, gate)!;
  // Closes the item for real, so a second answer finds the question settled.
  const resolveReviewItem = vi.fn(async () => dismissReviewItemById(db, item, 'user', null, NOW));
  let begin = () => {};
  // `started` is fulfilled when the faked execution calls `begin`. This is the signal that the
  // agent has the answer, and the question may be closed after it.
  const awaitTurnStart = () => ({
    started: new Promise<void>((resolve) => (begin = resolve)),
    cancel: vi.fn(),
  });
  // The execution begins but does not end. A handler that waited for its end, rather than for its
  // start, would hang here.
  deps.runExecutor.execute.mockImplementation(() => {
    begin();
    return new Promise(() => {}); // its turn raises a gate of its own
  });
  // The real nudge is used, so that the checks for blocking items and for a running execution
  // apply to answers as well.
  const nudge: Parameters<typeof answerRecoveryGateHandler>[3]['nudge'] = (id, text, options) =>
    nudgeRunHandler(id, text, { ...deps, awaitTurnStart }, options);
  const answering = { db, nudge, resolveReviewItem };
  const other = coWriteDecisionReviewItem(db, { runId, title: 'Else', source: 'gate:else', now: NOW })!;
  // The second gate blocks the run, so the answer does not get through and the question must stay
  // open for another try.
  expect(await answerRecoveryGateHandler(1, item, 'Blue', answering)).toMatchObject({ reason: 'blocked' });
  expect(resolveReviewItem).not.toHaveBeenCalled();
  // `other` is open too, but it is not a recovery question, so it cannot be answered this way.
  expect(await answerRecoveryGateHandler(1, other, 'Blue', answering)).toMatchObject({ reason: 'not_found' });
  dismissReviewItemById(db, other, 'user', null, NOW);
  // Two answers to one question at the same time: the first is delivered, and the second finds the
  // question gone. The check at the end shows that the item was resolved once, with the text that
  // won.
  const fromTwoWindows = ['Blue', 'Red'].map((text) => answerRecoveryGateHandler(1, item, text, answering));
  expect(await Promise.all(fromTwoWindows)).toEqual([
    { delivered: true },
    { noOp: true, reason: 'not_found' },
  ]);
  expect(resolveReviewItem.mock.calls).toEqual([[1, item, 'Blue']]);
});

test('an interrupted agent hears the new words next, and the transcript tells why it stopped', async () => {
  const { runId, deps, told } = restingRun();
  const answer = await interruptAndSendHandler(runId, 'Stop, in blue', {
    ...deps,
    listLiveSpawnKeys: () => ['lane-1', 'lane-2'],
    abortRunSpawn: async (key) => void told.push(`abort ${key}`),
    // Writing to the transcript fails here, yet the words must still be delivered: the event is an
    // extra, not a condition.
    injectEvent: () => {
      throw new Error('the disk is full');
    },
  });
  expect(answer).toEqual({ delivered: true });
  // The walk is ended before its two agents, and both are gone before the new words are set and
  // the run starts again.
  expect(told).toEqual(['end the walk', 'abort lane-1', 'abort lane-2', 'Stop, in blue', 'while running']);
});
