/*
 * Drives retry, handover and lane rewind for a run whose steps are walked one after another, on
 * the database of a backlog built for each test. The executor and the agents are fakes that append
 * to the shared `calls`, so one list shows in which order a handler reached them. `steppedRun`
 * makes the run and hands back its parts, which `handingOver` widens by what a handover needs. A
 * handler may answer before the work it put into the run's queue is done, so a test waits for the
 * queue to be idle before it reads the last entries of `calls`.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { insertRow, insertRun, recordingLogger } from '../../../../test/builders';
import { type Backlog, backlog } from '../../../../test/builders/backlog';
import { agentStep, gateStep, lanesStep, workflowOf } from '../../../../test/builders/scriptedWalk';
import { HumanStepManager } from '../humanStepManager';
import type { StepOutcome } from '../programmatic';
import { RunQueueRegistry } from '../runQueueRegistry';
import { StepResultStore } from '../runs/stepResultStore';
import { readRunStatus } from '../runs/transitions';
import { SprintLaneStore } from '../sprintLaneStore';
import { createFinalGateHandover } from './finalGateHandover';
import { handoverRunHandler } from './handoverRunHandler';
import { laneRewindHandler } from './laneRewindHandler';
import { retryRunHandler } from './retryRunHandler';

/**
 * The fakes look these up when they are called, not when they are made. So a test can put an empty
 * list in `calls` halfway and go on with the same run.
 */
let board: Backlog;
let lanes: SprintLaneStore;
let gates: HumanStepManager;
let calls: unknown[][];

// The lanes and the gates have to work on the database of this test's board, or the handlers would
// see none of what a test sets up through them.
beforeEach(() => {
  board = backlog();
  lanes = new SprintLaneStore(board.db, { logger: recordingLogger() });
  gates = HumanStepManager.initialize(board.db);
  calls = [];
});

/**
 * Makes a fake that drops the run id and logs the rest under a name: `call('resume at')(runId,
 * 'tidy')` adds `['resume at', 'tidy']`.
 */
const call =
  (name: string) =>
  (_runId: string, ...given: unknown[]) =>
    void calls.push([name, ...given]);

/**
 * The lanes step goes by the id `execute-tasks` in the outcomes below. The three names given to it
 * are steps inside a lane: a rewind can aim at them, a retry of the run cannot.
 */
const GRAPH = workflowOf(
  agentStep('prepare'),
  lanesStep(['implement', 'code-review', 'visual-verify']),
  agentStep('tidy'),
  gateStep('look', { name: 'Look at it' }),
);

/** Its workflow has lost its steps since it began. */
async function steppedRun(outcomes: Record<string, StepOutcome> = {}, columns: Record<string, unknown> = {}) {
  const { db } = board;
  // These two tasks are the lanes that the rewind test calls TASK-001 and TASK-002.
  const { batchId } = lanes.createForRun(1, 'sdk', [await board.add('task'), await board.add('task')]);
  // `columns` is spread last, so a test can replace a default, as the row with `execution_model:
  // 'orchestrated'` does.
  const runId = insertRun(db, {
    workflow: 'mine',
    execution_model: 'programmatic',
    spec_hash: 'graph',
    batch_id: batchId,
    ...columns,
  });
  // The steps are stored under the hash that the run carries. Both must stay `graph`, or the run's
  // own steps could not be found by it.
  const revision = { workflow_id: 'wf-mine', spec_hash: 'graph', spec_json: JSON.stringify(GRAPH) };
  insertRow(db, 'workflow_revisions', revision);
  const results = new StepResultStore(db);
  // A step that a test leaves out gets no result at all, as if the walk had not reached it.
  for (const [stepId, outcome] of Object.entries(outcomes)) {
    results.record({ runId, stepId, outcome, attempts: 1 });
  }
  const runExecutor = {
    hasActiveExecution: vi.fn(() => false),
    // `push` gives back the new length, which is at least 1, so this logs the call and answers
    // true in one expression.
    requestProgrammaticCancel: () => calls.push(['end the walk']) > 0,
    setPendingResumeStep: call('resume at'),
    setPendingCompletedSteps: call('skip'),
    setPendingNudge: call('say'),
    // The status is read at the moment the execution begins. The entry thereby proves that the
    // handler wrote the status before it started the executor.
    execute: async () => void calls.push([`go on while ${readRunStatus(db, runId)}`]),
  };
  const deps = { db, runExecutor, runQueues: new RunQueueRegistry(), logger: recordingLogger() };
  const row = () =>
    db.prepare('SELECT * FROM workflow_runs WHERE id = ?').get(runId) as Record<string, unknown>;
  return { runId, batchId, deps, runExecutor, results, row, db };
}

// Covers both ways to choose the step: without a name the retry takes the one that failed, `tidy`;
// with a name it goes back to that step, even if it was done.
test('a failed run goes on where it failed, and does again what a person names', async () => {
  const failed = { status: 'failed', error_message: 'no credit', ended_at: 'then', outcome: 'failed' };
  const { runId, batchId, deps, results, row } = await steppedRun(
    { prepare: 'done', 'execute-tasks': 'done', tidy: 'failed' },
    failed,
  );
  const reopenBatch = vi.fn();
  const resetFailedLanes = vi.fn();
  const sprint = { ...deps, reopenBatch, resetFailedLanes };
  expect(await retryRunHandler(runId, undefined, sprint)).toEqual({ delivered: true, stepId: 'tidy' });
  // The traces of the failure are gone from the row once the handler has answered, whether or not
  // the queue has run by then.
  expect(row()).toMatchObject({ status: 'starting', error_message: null, ended_at: null, outcome: null });
  // The execution runs in the queue. Without this wait the last entry of `calls` might not be
  // there yet.
  await deps.runQueues.getOrCreate(runId).onIdle();
  const skipped = ['skip', ['prepare', 'execute-tasks']];
  expect(calls).toEqual([['resume at', 'tidy'], skipped, ['go on while starting']]);
  expect(reopenBatch).toHaveBeenCalledWith(batchId);
  // The lanes were done and lie before `tidy`, so they are left alone. Further down, where
  // `execute-tasks` itself is tried again, they are reset.
  expect(resetFailedLanes).not.toHaveBeenCalled();

  calls = [];
  // A run in `awaiting_review` may be retried here because the executor reports nothing active.
  // The table below refuses the same status while an execution is active.
  board.db.prepare(`UPDATE workflow_runs SET status = 'awaiting_review'`).run();
  expect(await retryRunHandler(runId, 'execute-tasks', sprint)).toMatchObject({ delivered: true });
  await deps.runQueues.getOrCreate(runId).onIdle();
  expect(calls.slice(0, 2)).toEqual([
    ['resume at', 'execute-tasks'],
    ['skip', ['prepare']],
  ]);
  // The old result of `execute-tasks` has to go, or a later walk would take the step for done and
  // skip it.
  expect(results.completedStepIds(runId)).toEqual(['prepare']);
  expect(resetFailedLanes).toHaveBeenCalledWith(batchId);
});

// Each row gives the run's columns, the step asked for and the reason expected. In the last row
// the one recorded result is `prepare: done`, so there is no failed step to fall back on.
test.each([
  ['an unknown run', {}, 'tidy', 'not_found'],
  ['a run that an agent leads', { execution_model: 'orchestrated' }, 'tidy', 'not_programmatic'],
  ['a run that waits at a gate', { status: 'awaiting_review' }, 'tidy', 'not_retryable'],
  ['a step of a lane', { status: 'failed' }, 'implement', 'unknown_step'],
  ['a run that names no step', { status: 'failed' }, undefined, 'no_target_step'],
])('%s is not tried again', async (_, columns, stepId, reason) => {
  const { runId, deps, runExecutor, row } = await steppedRun({ prepare: 'done' }, columns);
  // This holds for each row, but it matters for the run at its gate: the test above retries a run
  // in that status while nothing executes.
  runExecutor.hasActiveExecution.mockReturnValue(true);
  const before = row();
  // For `not_found` the real run still exists beside the unknown id, so the checks below also show
  // that it was not touched in its place.
  const asked = reason === 'not_found' ? 'unknown' : runId;
  expect(await retryRunHandler(asked, stepId, deps)).toEqual({ noOp: true, reason });
  expect(row()).toEqual(before);
  expect(calls).toEqual([]);
});

/**
 * Adds to the parts of a run what the handover handler needs. The fakes that clear approvals and
 * questions log nothing, which is why the expected order below does not mention them.
 */
function handingOver({ deps }: Awaited<ReturnType<typeof steppedRun>>) {
  return {
    ...deps,
    stopLiveRun: async () => void calls.push(['stop']),
    clearPendingApprovalsForRun: () => {},
    clearPendingQuestionsForRun: () => {},
    // The gates are cleared by the real manager. Its answer is awaited inside the argument, so the
    // entry is logged after the clearing is done.
    clearPendingGateItems: async (id: string) =>
      void calls.push(['gates', await gates.clearPendingGateItems(id)]),
    disposeMonitor: () => {},
    readWorkflowPrompt: () => 'Do it all.',
  };
}

// `tidy` is skipped and the rest before the gate is done, so `look` alone remains for the agent
// that takes over.
test('words at the last gate make one agent take over, once, with what is left to do', async () => {
  const run = await steppedRun(
    { prepare: 'done', 'execute-tasks': 'done', tidy: 'skipped' },
    { claude_session_id: 'of a step' },
  );
  const { runId, deps, row } = run;
  const said: unknown[] = [];
  const { attempt } = createFinalGateHandover({
    db: deps.db,
    getInjectEvent: () => (event) => said.push(event),
    handover: (id, text, context) => handoverRunHandler(id, text, handingOver(run), context),
  });
  // The gate is not open yet. Null says that the words were not taken up here at all, unlike the
  // refusal that the second caller gets below.
  expect(await attempt(runId, 'Too early')).toBeNull();
  await gates.openHumanGate(runId, 'look', 'Look at it');
  // Both calls start before either has finished. The first one takes the handover; the second is
  // told that its words were not delivered, and they do not reach the transcript either.
  expect(await Promise.all([attempt(runId, 'In green'), attempt(runId, 'In red')])).toEqual([
    { delivered: true, handedOver: true },
    { delivered: false, handedOver: false },
  ]);
  await deps.runQueues.getOrCreate(runId).onIdle();
  expect(said).toMatchObject([{ type: 'user', message: { content: [{ text: 'In green' }] } }]);
  // The order is the point: the walk ends before its agents are stopped and the gates cleared, and
  // only then does the new agent get its words and start, with the run already `running`.
  expect(calls.map(([name]) => name)).toEqual([
    'end the walk',
    'stop',
    'gates',
    'say',
    'go on while running',
  ]);
  // The session belonged to a single step. Were it kept, the new agent could resume that
  // conversation instead of starting its own.
  expect(row()).toMatchObject({ execution_model: 'orchestrated', claude_session_id: null });
  const brief = String(calls.find(([name]) => name === 'say')?.[1]);
  expect(brief).toContain('In green');
  expect(brief).toContain('Do it all.');
  // What follows the heading is the second part of the split. Without the heading `remaining`
  // would be undefined and the next check would fail. `tidy` must be missing there, as a skipped
  // step counts as settled.
  const [, remaining] = brief.split('# Steps that remain');
  expect(remaining).toContain('look — Look at it');
  expect(remaining).not.toContain('tidy');
  // The first handover made the run `orchestrated`, so the handler itself refuses a second one,
  // even when it is called directly.
  expect(await handoverRunHandler(runId, 'Again', handingOver(run))).toMatchObject({
    reason: 'not_programmatic',
  });
});

// With each step done there is no open gate to answer. The last step, `look`, then gives the
// context its id and name, under the kind `drained-rest`.
test('a run that has done all its steps is handed over too, and words are not lost when that fails', async () => {
  const done = { prepare: 'done', 'execute-tasks': 'done', tidy: 'done', look: 'done' } as const;
  const { runId, deps } = await steppedRun(done, { status: 'awaiting_review' });
  const said: string[] = [];
  const handover = vi.fn(async () => ({ noOp: true, reason: 'race' }) as const);
  const getInjectEvent = () => (event: object) => void said.push(JSON.stringify(event));
  const { attempt } = createFinalGateHandover({ db: deps.db, getInjectEvent, handover });
  // `delivered` and `handedOver` differ here: the words did reach the transcript, though no agent
  // took over.
  expect(await attempt(runId, 'One more thing')).toEqual({ delivered: true, handedOver: false });
  const context = { kind: 'drained-rest', stepId: 'look', stepName: 'Look at it' };
  expect(handover).toHaveBeenCalledWith(runId, 'One more thing', context);
  // The words come first, then the warning. The quotation mark in the pattern belongs to the JSON
  // text, so a string in the event has to begin with the warning sign.
  expect(said).toEqual([
    expect.stringContaining('One more thing'),
    expect.stringMatching(/"⚠.*changed state mid-handover/),
  ]);
});

test('one task of a sprint goes back, which its lane hears before its agent ends', async () => {
  const { runId, batchId, deps } = await steppedRun();
  const lane = { runId, batchId, taskId: 'TASK-001' };
  // The lane stands at the second of its three steps: `implement` lies behind it and
  // `visual-verify` ahead. The other lane is finished, which makes it a case for refusal.
  lanes.updateLane({ ...lane, status: 'running', currentStepId: 'code-review' });
  lanes.updateLane({ ...lane, taskId: 'TASK-002', status: 'integrated' });
  const taskId = lanes.resolveTaskId(1, 'TASK-001');
  const rewinding = {
    db: deps.db,
    hasActiveExecution: vi.fn(() => true),
    requestLaneRewind: call('rewind'),
    // The key of a live agent joins run and task, which is how the handler can tell the agent of
    // this lane from others.
    listLiveSpawnKeys: () => [`${runId}:${taskId}`],
    abortLaneSpawn: async (key: string) => void calls.push(['stop', key]),
  };
  const rewind = (ref: string, stepId: string) => laneRewindHandler(runId, ref, stepId, rewinding);
  // In turn: a step still ahead of the lane, a step of the run but not of a lane, a lane already
  // integrated, and a task that the sprint does not have.
  for (const [ref, stepId, reason] of [
    ['TASK-001', 'visual-verify', 'target_not_prior'],
    ['TASK-001', 'tidy', 'unknown_step'],
    ['TASK-002', 'implement', 'integrated'],
    ['TASK-009', 'implement', 'task_not_found'],
  ] as const) {
    expect(await rewind(ref, stepId)).toEqual({ noOp: true, reason });
  }
  expect(calls).toEqual([]);
  expect(await rewind('TASK-001', 'implement')).toEqual({ delivered: true, taskId, stepId: 'implement' });
  // The request comes before the stop. The other way round, the lane would see its agent end
  // without knowing that it has to go back.
  expect(calls).toEqual([
    ['rewind', taskId, 'implement'],
    ['stop', `${runId}:${taskId}`],
  ]);
  // `awaiting-verify` is no step of the graph, yet it counts as later than `visual-verify`, so
  // going back there is allowed.
  lanes.updateLane({ ...lane, currentStepId: 'awaiting-verify' });
  expect(await rewind('TASK-001', 'visual-verify')).toMatchObject({ delivered: true });
  // The walk has to be alive to hear the request. Without an active execution the rewind that
  // worked above is refused.
  rewinding.hasActiveExecution.mockReturnValue(false);
  expect(await rewind('TASK-001', 'implement')).toEqual({ noOp: true, reason: 'not_live' });
});
