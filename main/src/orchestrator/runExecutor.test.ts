/*
 * Drives a RunExecutor through turns and walks and checks what becomes of the run's status, its
 * steps and the words people left for it. All tests but one build their run with driving, over a
 * database and the real transitions, and play the agent through Lanes. There execute gets as far
 * as the spawn before it first yields, so a test can speak for the agent right after the call,
 * then end or fail the turn and await the execution. Walks get a runner of the test's own. The
 * test with the real agent goes through the queue and redrive, because there a second turn has to
 * follow by itself.
 */
import { EventEmitter } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { claudeLane } from '../../../test/agents/claudeLane';
import { eventually, insertRun, recordingLogger } from '../../../test/builders';
import { backlog } from '../../../test/builders/backlog';
import { makeRunExecutorSeams } from '../boot/runLiveComposition';
import type { CliManagerEvents, CliSpawnOptions } from '../services/panels/cli/AbstractCliManager';
import { SubstrateDispatchFacade } from '../services/substrateDispatchFacade';
import type { ProgrammaticRunContext } from './programmatic';
import { RunExecutor, type RunExecutorDeps } from './runExecutor';
import { RunQueueRegistry } from './runQueueRegistry';
import { redrive } from './runs/runQueueDiscipline';
import { readRunStatus } from './runs/transitions';
import { WorkflowRegistry } from './workflowRegistry';

/** Agents whose turns last until the test ends them. */
class Lanes extends EventEmitter<CliManagerEvents> {
  readonly spawns: CliSpawnOptions[] = [];
  /**
   * Both do nothing until an agent is spawned, as there is no promise to settle before that.
   */
  end = () => {};
  fail = (_error: Error) => {};
  spawnCliProcess(options: CliSpawnOptions): Promise<void> {
    this.spawns.push(options);
    // Hands the promise's own functions to the test, so end and fail settle the latest spawn only.
    return new Promise((resolve, reject) => Object.assign(this, { end: resolve, fail: reject }));
  }
  /**
   * Like a killed process: the turn that is under way rejects, and the executor has to tell that
   * from a real failure.
   */
  abort = async () => this.fail(new Error('killed'));
  say = (runId: string) =>
    this.emit('output', {
      panelId: runId,
      sessionId: runId,
      type: 'json',
      data: { type: 'assistant', message: { role: 'assistant', content: [] } },
      timestamp: new Date(),
    });
}

/**
 * The run is 'starting' unless columns say otherwise, and more replaces or adds dependencies. What
 * is not given stays switched off: without a programmaticRunner, for example, even a programmatic
 * run takes the path of a turn.
 */
function driving(columns: Record<string, unknown> = {}, more: Partial<RunExecutorDeps> = {}) {
  const { db, router } = backlog();
  const logger = recordingLogger();
  const lanes = new Lanes();
  const steps: string[] = [];
  const { lifecycleTransitions } = makeRunExecutorSeams({
    db,
    backlog: router,
    resolveRunLevelStepId: () => null,
    recordStep: () => {},
    logger,
  });
  const executor = new RunExecutor({
    spawner: lanes,
    source: lanes as unknown as NonNullable<RunExecutorDeps['source']>,
    registry: new WorkflowRegistry(db, logger),
    publisher: { publish: () => {} },
    promptReader: { read: () => ({ prompt: 'Follow the flow.', systemPromptAppend: 'Report steps.' }) },
    stepEmitter: { emit: (runId, status) => void steps.push(`${status} at ${readRunStatus(db, runId)}`) },
    lifecycleTransitions,
    db,
    logger,
    ...more,
  });
  const runId = insertRun(db, { status: 'starting', ...columns });
  return { db, executor, lanes, logger, runId, steps, status: () => readRunStatus(db, runId) };
}

test('a turn begins, works and rests, whatever is heard of its agent afterwards', async () => {
  const { executor, lanes, runId, status, steps } = driving();
  const execution = executor.execute(runId);
  expect(status()).toBe('starting');
  // The first message of an agent moves its run to running, so the id decides whose status is
  // written.
  lanes.say('another run');
  lanes.say(runId);
  expect(status()).toBe('running');
  expect(lanes.spawns).toMatchObject([
    { panelId: runId, sessionId: runId, prompt: 'Follow the flow.', hidePromptFromTranscript: true },
  ]);
  lanes.end();
  await execution;
  expect(status()).toBe('awaiting_review');
  // The step is announced before the agent has said anything, but its end only after the status is
  // written, so a listener that reads the run finds the outcome.
  expect(steps).toEqual(['running at starting', 'done at awaiting_review']);
  expect(lanes.listenerCount('output')).toBe(0);
});

test('a failed agent leaves the run failed with its own message', async () => {
  // It is running from the start because this agent fails without a word, and only a first message
  // would have moved the run there.
  const { db, executor, lanes, runId, steps } = driving({ status: 'running' });
  const execution = executor.execute(runId);
  lanes.fail(new Error('Credit balance is too low'));
  await expect(execution).rejects.toThrow('Credit balance is too low');
  expect(db.prepare('SELECT status, error_message FROM workflow_runs').get()).toEqual({
    status: 'failed',
    error_message: 'Credit balance is too low',
  });
  expect(steps.at(-1)).toBe('done at failed');
  expect(executor.hasActiveExecution(runId)).toBe(false);
});

test('an agent that dies with a question open leaves the run where the question can be answered', async () => {
  const { executor, lanes, runId, status } = driving({ status: 'running' }, { hasOpenQuestion: () => true });
  const execution = executor.execute(runId);
  lanes.fail(new Error('the connection was lost'));
  // This resolves although the agent failed: with a question open, execute swallows the error and
  // lets the run rest.
  await execution;
  expect(status()).toBe('awaiting_review');
});

test.each([
  ['stops', (executor: RunExecutor, runId: string) => executor.stopRun(runId)],
  ['quits the program under', async (executor: RunExecutor) => executor.pause()],
])('a run that somebody %s has neither failed nor come to rest', async (_, stop) => {
  // An agent that is cut off may still end in order or with an error, and neither may count.
  for (const end of ['end', 'fail'] as const) {
    const { executor, lanes, runId, status, logger } = driving({ status: 'running' });
    executor.queueInput(runId, 'and then?');
    const execution = executor.execute(runId);
    const stopped = stop(executor, runId);
    // After stopRun the turn has already been rejected by abort, so this changes nothing. After
    // pause it is what ends the turn, since pause aborts walks only.
    lanes[end](new Error('killed'));
    await Promise.all([stopped, execution]);
    // The executor leaves the status alone here, because whoever stops a run writes it.
    expect(status()).toBe('running');
    expect(logger.lines).toEqual([]);
    expect(executor.dequeueInput(runId, 'and then?')).toBe(true); // it waits for the next turn
  }
});

test('a run that has been canceled or paused meanwhile is not started', async () => {
  // A paused run stands for the statuses at rest, which execute checks before it composes or
  // spawns anything.
  const { executor, lanes, runId } = driving({ status: 'paused' });
  await executor.execute(runId);
  expect(lanes.spawns).toEqual([]);
});

test('an agent that cannot lead a run fails it before anything starts', async () => {
  const { executor, lanes, runId, status } = driving({
    execution_model: 'programmatic',
    agent_provider: 'omp',
  });
  // The provider is checked first in a turn, before events are followed or a step is announced, so
  // the error meets a run that is still starting.
  await expect(executor.execute(runId)).rejects.toThrow('OMP has no orchestrated integration in this build');
  expect([lanes.spawns, status()]).toEqual([[], 'failed']);
});

test('a terminal rests after each of its turns and goes on when somebody types', async () => {
  const isBusy = vi.fn(() => false);
  const { executor, lanes, runId, status } = driving(
    { substrate: 'interactive' },
    { hasRunningDynamicWorkflow: isBusy },
  );
  const execution = executor.execute(runId);
  const turn = { panelId: runId, sessionId: runId, runId };
  // A start tries both running and resumed. The edge that does not fit the present status throws,
  // and the executor logs that and goes on.
  lanes.emit('turn-start', turn);
  // Only the next question is answered with true. From then on the agent is not busy, so the
  // foreign turn-end below would bring the run to rest if its id were not compared.
  isBusy.mockReturnValueOnce(true);
  lanes.emit('turn-end', turn); // its agent waits for a workflow of its own
  lanes.emit('turn-end', { ...turn, runId: 'another' });
  expect(status()).toBe('running');
  for (const expected of ['awaiting_review', 'running', 'awaiting_review'] as const) {
    lanes.emit(expected === 'running' ? 'turn-start' : 'turn-end', turn);
    expect(status()).toBe(expected);
  }
  // The process ends while its run already rests. The executor tries to write the rest once more,
  // and a refusal must not fail the execution.
  lanes.end();
  await execution;
  expect(lanes.eventNames()).toEqual([]);
});

test('the answer that ends a walk does not set its run going again', async () => {
  const atRest: unknown[] = [];
  const { executor, runId, status } = driving(
    { execution_model: 'programmatic', status: 'running' },
    {
      programmaticRunner: { run: async () => {} },
      // Notes what a listener would find at that moment: the rest is written and the execution is
      // gone, so a new one could begin without meeting the old.
      reconcileAtSettle: (id) => atRest.push([status(), executor.hasActiveExecution(id)]),
    },
  );
  await executor.execute(runId);
  expect(atRest).toEqual([['awaiting_review', false]]);
});

test('a quit ends a walk before the agent of its step does', async () => {
  let signal: AbortSignal | undefined;
  const run = (context: ProgrammaticRunContext) =>
    new Promise<void>((end) => {
      // This runner ends without an error when it is aborted. Only the check for a stopped
      // execution then keeps the run from coming to rest as if the walk were done.
      signal = context.signal;
      signal.addEventListener('abort', () => end());
    });
  const { executor, runId, status } = driving(
    { execution_model: 'programmatic', status: 'running' },
    { programmaticRunner: { run } },
  );
  const execution = executor.execute(runId);
  executor.pause();
  // The abort happens within pause itself, before any agent has had time to end.
  expect(signal?.aborted).toBe(true);
  await execution;
  expect(status()).toBe('running'); // the next start goes on with it
});

test('a walk gets all that steers it, and can be ended', async () => {
  const contexts: ProgrammaticRunContext[] = [];
  const run = (context: ProgrammaticRunContext) =>
    new Promise<void>((_, fail) => {
      contexts.push(context);
      // Unlike the runner above, this one rejects when aborted, and that must not count as a
      // failure either.
      context.signal.addEventListener('abort', () => fail(new Error('aborted')));
    });
  const { executor, lanes, runId, status, steps } = driving(
    { execution_model: 'programmatic', status: 'running' },
    { programmaticRunner: { run } },
  );
  executor.addUserSkip(runId, 'tidy');
  // Where to resume and what is done are staged for one walk and read when it begins, so both have
  // to be set before execute.
  executor.setPendingResumeStep(runId, 'build');
  executor.setPendingCompletedSteps(runId, ['plan']);
  const execution = executor.execute(runId);
  expect(contexts).toMatchObject([{ runId, resumeFromStepId: 'build', completedStepIds: ['plan'] }]);
  executor.setStepGuidance(runId, 'build', 'use the old API');
  // It has to be the same object, not an equal one: guidance given in the middle of a walk reaches
  // the runner only through it.
  expect(contexts[0]?.directives).toBe(executor.peekRunDirectives(runId));
  expect(executor.requestProgrammaticCancel(runId)).toBe(true);
  await execution;
  // No steps are emitted here, since the executor announces them for turns only. The status waits
  // for whoever has canceled.
  expect([status(), lanes.spawns, steps]).toEqual(['running', [], []]);
  expect(executor.requestProgrammaticCancel(runId)).toBe(false);
  // The end of a walk clears what was staged for it but not the directives, which last until they
  // are disposed of.
  expect(executor.peekRunDirectives(runId)?.userSkippedStepIds).toEqual(new Set(['tidy']));
  executor.disposeMonitorResources(runId);
  expect(executor.peekRunDirectives(runId)).toBeUndefined();
});

test('what the supervisor says is in the transcript once, also between walks', () => {
  const published: string[] = [];
  const publisher = { publish: (_: string, { type }: { type: string }) => published.push(type) };
  const { db, executor, runId } = driving({}, { publisher });
  for (const text of ['one', 'two']) {
    // Nothing is being executed here, and the function is asked for anew for each text. Two texts
    // must still give two events and two rows.
    executor.ensureProgInjectEvent(runId)({
      type: 'user',
      message: { role: 'user', content: [{ type: 'text', text }] },
    });
  }
  expect(published).toEqual(['user', 'user']);
  expect(db.prepare('SELECT COUNT(*) AS rows FROM raw_events WHERE run_id = ?').get(runId)).toEqual({
    rows: 2,
  });
});

test('what is said during a turn of the real agent is its next turn', async () => {
  const lane = await claudeLane(
    ({ body }) => `I heard ${JSON.stringify(body.messages?.at(-1)).length} signs`,
  );
  const { db, logger, manager, model, session } = lane;
  mkdirSync(join(session.worktree_path, '.git'));
  const registry = new WorkflowRegistry(db, logger);
  const facade = new SubstrateDispatchFacade({
    managers: [{ lane: 'claude-sdk', manager }],
    registry,
    logger,
  });
  const runQueues = new RunQueueRegistry();
  const published: string[] = [];
  // The type is written out because deliver refers to the executor within its own initializer,
  // where TypeScript may fail to infer it.
  const executor: RunExecutor = new RunExecutor({
    ...{ db, logger, registry },
    spawner: facade,
    source: facade,
    publisher: { publish: (_, { type }) => published.push(type) },
    promptReader: { read: () => ({ prompt: 'Follow the flow.', systemPromptAppend: '' }) },
    lifecycleTransitions: makeRunExecutorSeams({
      ...{ db, logger },
      backlog: { deleteRunCreatedEntities: async () => {} } as never,
      resolveRunLevelStepId: () => null,
      recordStep: () => {},
    }).lifecycleTransitions,
    queuedInputDeliverer: {
      // The redrive is not awaited: deliver runs inside a task of the run's queue, and waiting
      // there for a later task of the same queue would never end.
      deliver: (id, text) =>
        void redrive(id, (staging) => staging.setPendingNudge(id, text), {
          runQueues,
          runExecutor: executor,
          logger,
        }),
    },
  });
  const runId = lane.addRun();
  const first = redrive(runId, () => {}, { runQueues, runExecutor: executor, logger });
  // The turn starts as a task of the queue, so the words below are held back until it is really
  // under way.
  await eventually(() => executor.hasActiveExecution(runId)).toBe(true);
  executor.queueInput(runId, ' And the tests? ');
  executor.queueInput(runId, 'not this');
  executor.queueInput(runId, 'Thank you');
  // The space at the end does not matter: what is kept and what is taken back are matched without
  // the blanks around them.
  expect(executor.dequeueInput(runId, 'not this ')).toBe(true);
  expect(await first).toBe(true);
  // With words waiting, the first turn skips the rest, so the run does not show up for review
  // between the two turns.
  expect(readRunStatus(db, runId)).toBe('running');
  await eventually(() => readRunStatus(db, runId)).toBe('awaiting_review');

  // Both remaining messages arrive as one turn, trimmed and with an empty line between them, after
  // the first prompt in the same conversation.
  const last = JSON.stringify(model.requests.at(-1)?.body.messages);
  expect(last).toMatch(/Follow the flow\..*And the tests\?\\n\\nThank you/);
  const stored = lane.stored(runId).map(({ type }) => type);
  // One result for each turn: the opening one and the one for the two messages together.
  expect(stored.filter((type) => type === 'result')).toHaveLength(2);
  expect(published.filter((type) => type === 'result')).toHaveLength(2);
});

test('what people have said to a run and about its steps outlives the program', () => {
  const { db, executor, logger, runId } = driving({ execution_model: 'programmatic' });
  executor.queueInput(runId, 'And the door');
  executor.setStepGuidance(runId, 'build', 'use the old API');
  executor.addUserSkip(runId, 'build');
  executor.addUserSkip(runId, 'tidy');
  // Taking a skip back has to be stored as well, or tidy would return with the next executor.
  executor.removeUserSkip(runId, 'tidy');

  const registry = new WorkflowRegistry(db, logger);
  // A second executor over the same database stands for the next start. It shares no memory with
  // the first, so what it knows was read from there.
  const next = new RunExecutor({ db, logger, registry, spawner: new Lanes() });
  expect(next.listQueuedInput(runId)).toEqual(['And the door']);
  const { stepGuidance, userSkippedStepIds } = next.getOrCreateRunDirectives(runId);
  expect([...stepGuidance]).toEqual([['build', 'use the old API']]);
  expect([...userSkippedStepIds]).toEqual(['build']);
});
