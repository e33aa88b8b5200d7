/*
 * Puts the handlers that reopen, resume and rewind a run to work on a database and on an executor
 * that only notes its calls. `standing` builds such a run, and `rewinding` adds a workflow of
 * three steps, two step results and lane functions that note their calls too. Each test compares
 * the handler's answer with what the row and the step results hold afterwards, and with the order
 * in which the executor was told things. The executor may hear of it only after the handler has
 * answered, so the successful cases wait with `eventually`.
 */
import { expect, test } from 'vitest';
import { eventually, insertRun, recordingLogger } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { agentStep, lanesStep, workflowOf } from '../../../../test/builders/scriptedWalk';
import { RunQueueRegistry } from '../runQueueRegistry';
import { StepResultStore } from '../runs/stepResultStore';
import { reopenRunHandler } from './reopenRunHandler';
import { resumeRunHandler } from './resumeRunHandler';
import { describeRewind, type RewindRunDeps, rewindRunHandler } from './rewindRunHandler';

/** An executor that writes down what it is told. */
function standing(columns: Record<string, unknown> = {}) {
  const { db } = backlog();
  const told: unknown[][] = [];
  // Drops the run id, so an entry is the name and the remaining arguments: `setStepGuidance(runId,
  // 'build', 'Try again')` is noted as `['guidance', 'build', 'Try again']`.
  const tell =
    (name: string, answer?: unknown) =>
    (_runId: string, ...rest: unknown[]) => {
      told.push([name, ...rest]);
      return answer as never;
    };
  const runExecutor = {
    setPendingNudge: tell('nudge'),
    setPendingResume: tell('resume'),
    setPendingResumeStep: tell('from'),
    setPendingCompletedSteps: tell('completed'),
    setStepGuidance: tell('guidance'),
    // No walk is under way in these tests. The rewinds below accordingly expect `abortedLiveWalk:
    // false` and no `abort` among what was told.
    hasActiveExecution: () => false,
    requestProgrammaticCancel: tell('abort', true),
    execute: tell('execute', Promise.resolve()),
  };
  // The columns of a case come last, so `claude_session_id: null` can take the conversation away
  // again.
  const runId = insertRun(db, { claude_session_id: 'conversation', ...columns });
  const results = new StepResultStore(db);
  // Reads the row anew at each call. Without a WHERE it finds the right run only as long as this
  // database holds no second one.
  const row = () => db.prepare('SELECT * FROM workflow_runs').get() as Record<string, unknown>;
  return {
    db,
    runId,
    told,
    results,
    row,
    runExecutor,
    runQueues: new RunQueueRegistry(),
    logger: recordingLogger(),
  };
}

const WALKED = { execution_model: 'programmatic', current_step_id: 'build' };

test('a failed run goes on in its conversation, or at the step at which it failed', async () => {
  const led = standing({ status: 'failed', error_message: 'no credit', outcome: 'failed' });
  expect(await reopenRunHandler(led.runId, 'Try again', led)).toEqual({ delivered: true });
  expect(led.row()).toMatchObject({ status: 'running', error_message: null, outcome: null });
  await eventually(() => led.told).toEqual([['nudge', 'Try again'], ['execute']]);

  const walked = standing({ status: 'failed', ...WALKED });
  // Only `plan` has a result, so the walk is told to count that step as completed and to begin at
  // `build`, where the row stands. The person's words become guidance for `build` instead of a
  // nudge.
  walked.results.record({ runId: walked.runId, stepId: 'plan', outcome: 'done', attempts: 1 });
  expect(await reopenRunHandler(walked.runId, 'Try again', walked)).toEqual({ delivered: true });
  // The whole list is compared, order included: `execute` has to come last, when everything the
  // walk starts with has been set.
  await eventually(() => walked.told).toEqual([
    ['completed', ['plan']],
    ['from', 'build'],
    ['guidance', 'build', 'Try again'],
    ['execute'],
  ]);
});

test.each([
  ['not_failed', { status: 'running' }],
  ['not_sdk', { status: 'failed', substrate: 'interactive' }],
  ['no_session', { status: 'failed', claude_session_id: null }],
])('a run is not brought back: %s', async (reason, columns) => {
  const run = standing(columns);
  expect(await reopenRunHandler(run.runId, 'Go on', run)).toEqual({ noOp: true, reason });
  // A refusal leaves no trace: the status is the one inserted, and the executor has heard nothing.
  expect([run.row().status, run.told]).toEqual([columns.status, []]);
});

test('a paused run goes on where it stood, and no other does', async () => {
  const run = standing({ status: 'paused' });
  expect(await resumeRunHandler(run.runId, run)).toEqual({ delivered: true });
  // The first call has already moved the row away from `paused`, so the second is refused and
  // `execute` is told once.
  expect(await resumeRunHandler(run.runId, run)).toEqual({ noOp: true, reason: 'not_paused' });
  await eventually(() => run.told).toEqual([['resume'], ['execute']]);
});

/** A run that has failed at the last of its steps, or in its sprint. */
function rewinding(openLanes: number | undefined, columns: Record<string, unknown> = {}) {
  const run = standing({ workflow: 'mine', status: 'failed', ...WALKED, batch_id: 'b', ...columns });
  const steps = [agentStep('plan'), agentStep('build'), agentStep('tidy')];
  // Swaps the middle step for a sprint with the same id. Zero open lanes still means a sprint, one
  // with nothing left to do; only `undefined` leaves the plain agent step.
  if (openLanes !== undefined) steps.splice(1, 1, lanesStep(['code'], { id: 'build' }));
  run.db.prepare('UPDATE workflows SET spec_json = ?').run(JSON.stringify(workflowOf(...steps)));
  // `tidy` gets no result and comes after the current step `build`, which is why going "back" to
  // it is refused below.
  for (const stepId of ['plan', 'build']) {
    run.results.record({ runId: run.runId, stepId, outcome: 'done', attempts: 1 });
  }
  const lanes: string[] = [];
  const deps: RewindRunDeps = {
    ...run,
    stepResults: run.results,
    lanes: {
      countRedispatchableLanes: () => openLanes ?? 0,
      resetFailedLanes: () => lanes.push('reset'),
      // Notes the call and answers 1; the comma discards the new length that `push` returns.
      reopenBatch: () => (lanes.push('reopen'), 1),
    },
    stopLiveRun: async () => {},
    clearPendingApprovalsForRun: () => {},
    clearPendingQuestionsForRun: () => {},
    clearPendingGateItems: () => {},
  };
  const completed = () => run.results.completedStepIds(run.runId);
  return { ...run, lanes, completed, rewind: (stepId: string) => rewindRunHandler(run.runId, stepId, deps) };
}

// Going back to `plan` normally drops the results of `plan` and `build`. With 0 open lanes the
// result of `build` survives and the lanes are not reset; with 2 it goes, and the reset precedes
// the reopening. The batch is reopened even without a sprint step, as the run has a batch id.
test.each([
  ['before a sprint that is done, which stays so', 'plan', 0, ['reopen'], ['build'], true],
  ['before a sprint with work left', 'plan', 2, ['reset', 'reopen'], [], false],
  ['to the sprint itself', 'build', 1, ['reset', 'reopen'], ['plan'], false],
  ['without any sprint in between', 'plan', undefined, ['reopen'], [], false],
])('a run goes back %s', async (_, stepId, openLanes, lanes, completed, fanOutKeptSettled) => {
  const run = rewinding(openLanes);
  expect(await run.rewind(stepId)).toEqual({
    delivered: true,
    stepId,
    abortedLiveWalk: false,
    fanOutKeptSettled,
  });
  expect([run.lanes, run.completed()]).toEqual([lanes, completed]);
  expect(run.row()).toMatchObject({ status: 'starting', current_step_id: stepId });
  await eventually(() => run.told).toEqual([['from', stepId], ['completed', completed], ['execute']]);
});

test('of a resume and a rewind at the same moment one is refused', async () => {
  const run = rewinding(undefined, { status: 'paused' });
  const answers = await Promise.all([run.rewind('plan'), resumeRunHandler(run.runId, run)]);
  expect(answers).toEqual([{ noOp: true, reason: 'race' }, { delivered: true }]);
  // Although the rewind was called first, the resume gets its status written. The loser must not
  // have deleted any step result by then.
  expect([run.row().status, run.completed()]).toEqual(['running', ['plan', 'build']]);
});

// `code` exists only inside the sprint and is no step of the run itself. `build` is refused with 0
// open lanes, whereas the test above goes back to it with 1.
test.each([
  ['not_programmatic', 'plan', 1, { execution_model: 'orchestrated' }],
  ['not_rewindable', 'plan', 1, { status: 'completed' }],
  ['unknown_step', 'code', 1, {}],
  ['target_not_prior', 'tidy', 1, {}],
  ['fanout_settled', 'build', 0, {}],
] as const)('a run stays where it is: %s', async (reason, stepId, openLanes, columns) => {
  const run = rewinding(openLanes, columns);
  const result = await run.rewind(stepId);
  expect(result).toEqual({ noOp: true, reason });
  expect(describeRewind(stepId, result)).not.toContain('refused');
  expect([run.lanes, run.completed(), run.told]).toEqual([[], ['plan', 'build'], []]);
  // A refused run leaves no queue behind in the registry either.
  expect(run.runQueues.has(run.runId)).toBe(false);
});
