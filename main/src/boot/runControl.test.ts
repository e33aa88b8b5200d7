/*
 * Tests the cancelling of a session's runs, the seams made for the run executor and the wait for a
 * turn to begin. Runs and backlog entries are real rows in a test database, while cancelling, the
 * sweep of drafts and the recording of steps are replaced by fakes that note their calls. `seams`
 * builds a new set for each test that calls it, so the counts of one test do not reach another.
 */
import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import { eventually, insertRun, migratedDatabaseService, recordingLogger } from '../../../test/builders';
import { backlog } from '../../../test/builders/backlog';
import { createAppServices } from '../ipc/services';
import { runStatusEvents } from '../orchestrator/rpc/events';
import { RunQueueRegistry } from '../orchestrator/runQueueRegistry';
import type { SubstrateDispatchFacade } from '../services/substrateDispatchFacade';
import { composeRunControl } from './runControlComposition';
import { awaitTurnStart, makeRunExecutorSeams } from './runLiveComposition';

test('a session that goes takes its live runs with it, one after the other', async () => {
  const databaseService = migratedDatabaseService();
  const db = databaseService.getDb();
  const logger = recordingLogger();
  const given = { databaseService, logger, runQueues: new RunQueueRegistry(), dispatchFacade: {} as never };
  const services = Object.assign(createAppServices(), given);
  composeRunControl(services);
  const canceled: string[] = [];
  // Replaced after composing, so the code under test has to call `cancel` through the shared
  // object for these calls to be seen.
  Object.assign(services.runControl!, {
    async cancel(runId: string) {
      canceled.push(runId);
      // Noted before it throws, so the test shows both that the first run was tried and that its
      // failure does not keep the second from its turn.
      if (runId === 'first') throw new Error('its agent does not end');
    },
  });
  for (const [id, status] of [
    ['first', 'running'],
    ['ended', 'completed'],
    ['second', 'paused'],
  ] as const) {
    insertRun(db, { id, status, session_id: 's' });
  }
  // Belongs to another session and must stay out of the list.
  insertRun(db, { session_id: 'another' });
  await services.cancelHostedRuns('s');
  // The completed run is left alone, while a paused one counts as live.
  expect(canceled).toEqual(['first', 'second']);
});

function seams() {
  const board = backlog();
  const recordStep = vi.fn();
  const logger = recordingLogger();
  // Rejects every time, so the failure test can show that the status change does not depend on the
  // sweep.
  const deps = {
    db: board.db,
    backlog: { deleteRunCreatedEntities: vi.fn(() => Promise.reject(new Error('locked'))) },
    // A small rule in place of the real one: the current step wins, and only 'planner' has a known
    // beginning.
    resolveRunLevelStepId: (current: string | null, workflow: string) =>
      current ?? (workflow === 'planner' ? 'context' : null),
    recordStep,
    logger,
  };
  return { ...board, ...deps, ...makeRunExecutorSeams(deps) };
}

test('a failed run stays failed, whatever becomes of its drafts', async () => {
  const { db, lifecycleTransitions, logger, backlog: drafts } = seams();
  const told = vi.fn();
  runStatusEvents.on('changed', told);
  const runId = insertRun(db);
  lifecycleTransitions.failed(runId, 'running', 'no credit');
  expect(told).toHaveBeenCalledWith({ runId, status: 'failed' });
  // The sweep runs on after `failed` has returned, so its log line has to be waited for.
  await eventually(() => logger.lines).toEqual(['error: [Main] failed-seam pending-draft sweep rejected']);
  expect(() => lifecycleTransitions.failed('unknown', 'running', 'no credit')).toThrow(
    "not in 'running' state",
  );
  // Just one call: the unknown run threw without a sweep of its own.
  expect(drafts.deleteRunCreatedEntities.mock.calls).toEqual([[1, runId]]);
});

// A missing `stepId` in the last row means that no step may be recorded at all.
test.each([
  ['a fresh run begins at the first step of its flow', 'planner', null, 'context'],
  ['a run that goes on keeps its step', 'planner', 'approve-plan', 'approve-plan'],
  ['a flow without a known beginning has none', 'my own', null, undefined],
])('%s', (_, workflow, current_step_id, stepId) => {
  const { db, stepTransitionEmitter, recordStep } = seams();
  const runId = insertRun(db, { workflow, current_step_id });
  stepTransitionEmitter.emit(runId, 'running');
  expect(recordStep.mock.calls).toEqual(stepId ? [[runId, stepId, 'running']] : []);
});

test('a run reads its seeds from the backlog', async () => {
  const { add, ideaBodyReader } = seams();
  const idea = await add('idea', { title: 'Sell tea', body: 'Green first' });
  const task = await add('task');
  expect(ideaBodyReader.read(idea)).toMatchObject({
    type: 'idea',
    title: 'Sell tea',
    body: 'Green first',
    attachments: [],
  });
  // Ideas answer with a list, here an empty one, but tasks with null; an unknown id gives null in
  // place of the whole seed.
  expect(ideaBodyReader.read(task)?.attachments).toBeNull();
  expect(ideaBodyReader.read('unknown')).toBeNull();
});

test("whoever waits for a run's next turn hears of no other run, and of nothing once it has given up", async () => {
  const facade = new EventEmitter() as unknown as SubstrateDispatchFacade;
  // Two waiters on the same run, so that giving up one is seen to leave the other listening.
  const [wanted, givenUp] = [awaitTurnStart(facade, 'r1'), awaitTurnStart(facade, 'r1')];
  const heard = vi.fn();
  void wanted.started.then(() => heard('wanted'));
  void givenUp.started.then(() => heard('given up'));
  givenUp.cancel();
  // A start, but of another run; the waiter for 'r1' must not take it for its own.
  facade.emit('spawned', { panelId: 'r2', sessionId: 'r2' });
  const output = { panelId: 'r1', sessionId: 'r1', type: 'json', timestamp: new Date() } as const;
  facade.emit('output', { ...output, data: { type: 'session', data: { status: 'error' } } }); // no agent to start
  // Gives the promise callbacks a turn; without it a start heard too early would go unnoticed by
  // the next check.
  await null;
  expect(heard).not.toHaveBeenCalled();
  facade.emit('output', { ...output, data: { type: 'agent_session_info' } }); // all that Codex tells
  await wanted.started;
  expect(heard.mock.calls).toEqual([['wanted']]);
  // Being served and giving up both remove the listeners, so waiting leaves nothing behind on the
  // long-lived facade.
  expect([facade.listenerCount('spawned'), facade.listenerCount('output')]).toEqual([0, 0]);
});
