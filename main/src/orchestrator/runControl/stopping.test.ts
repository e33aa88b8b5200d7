/*
 * Tries cancel, pause and restart on a run that is busy. `liveRun` occupies the run's queue with a
 * turn that lasts until `letGo` is called, much as an execution holds it to its end. The faked
 * `stopLiveRun` calls `letGo`, so a handler that waited for the queue before it stopped the agent
 * would hang. `calls` keeps the order of the steps, and `row` shows what the handler wrote after
 * the turn was over.
 */
import { expect, test, vi } from 'vitest';
import { eventually, insertRow, insertRun, recordingLogger } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { RunQueueRegistry } from '../runQueueRegistry';
import { cancelAndRestartHandler } from './cancelAndRestartHandler';
import { cancelRunHandler } from './cancelRunHandler';
import { pauseRunHandler } from './pauseRunHandler';

function liveRun(columns: Record<string, unknown> = {}) {
  const { db } = backlog();
  const runId = insertRun(db, columns);
  const calls: string[] = [];
  const call = (name: string) => () => void calls.push(name);
  const runQueues = new RunQueueRegistry();
  let letGo = () => {};
  // The turn hands out its own resolver through `letGo`. Until the queue has started it, `letGo`
  // does nothing.
  const turn = runQueues.getOrCreate(runId).add(() => new Promise<void>((resolve) => (letGo = resolve)));
  const deps = {
    db,
    runQueues,
    logger: recordingLogger(),
    stopLiveRun: vi.fn(async () => {
      // Only now can a write that waits in the queue get its turn.
      calls.push('stop');
      letGo();
    }),
    clearPendingApprovalsForRun: call('approvals'),
    clearPendingQuestionsForRun: call('questions'),
    abortProgrammaticWalk: () => calls.push('walk') > 0,
    deletePendingDraftsForRun: vi.fn(async () => {}),
    markBatchTerminal: vi.fn(),
    startRun: vi.fn(),
  };
  const row = (id = runId) =>
    db.prepare('SELECT * FROM workflow_runs WHERE id = ?').get(id) as Record<string, unknown>;
  // `letGo` is wrapped because the variable gets its real value later; passing it directly could
  // hand out the empty function.
  return { db, runId, deps, calls, row, turn, letGo: () => letGo() };
}

// The handler returns although the turn was still held when it was called, which shows that it
// stops the agent before it waits.
test('a cancel reaches the agent at once, and the run ends when its turn has let go', async () => {
  const { runId, deps, calls, row } = liveRun({ batch_id: 'sprint', worktree_path: '/tree' });
  expect(await cancelRunHandler(runId, deps)).toEqual({ success: true });
  expect(calls).toEqual(['approvals', 'questions', 'stop']);
  // The worktree path stays in the row, so a canceled run still tells where its work lies.
  expect(row()).toMatchObject({ status: 'canceled', outcome: 'canceled', worktree_path: '/tree' });
  expect(deps.markBatchTerminal).toHaveBeenCalledWith('sprint', 'canceled');
  expect(await cancelRunHandler(runId, deps)).toEqual({ noOp: true, reason: 'terminal' });
  expect(await cancelRunHandler('unknown', deps)).toEqual({ noOp: true, reason: 'not_found' });
  // Still the three calls of the first cancel: a refused one does not reach for the agent.
  expect(calls).toHaveLength(3);
});

test.each([
  ['cancel', cancelRunHandler, 'canceled'],
  ['pause', pauseRunHandler, 'paused'],
] as const)('a %s also ends what somebody has set going meanwhile', async (_, handler, status) => {
  const { db, runId, deps, row } = liveRun();
  // Set once the second execution has begun, so it also serves as the answer to whether the run is
  // going on.
  let endAgain: (() => void) | undefined;
  // Plays somebody who starts the run again: it moves the run to `starting` and holds the queue
  // until `endAgain` is called.
  const setGoing = () => {
    db.exec(`UPDATE workflow_runs SET status = 'starting'`);
    return new Promise<void>((resolve) => (endAgain = resolve));
  };
  // The first call frees the old turn and queues `setGoing` ahead of the handler's write, then
  // waits until that has begun. The handler now sees a run going on, queues its write and stops
  // once more. The second call finds `endAgain` set and ends that execution, so the write gets its
  // turn and has to accept `starting`.
  const stopLiveRun = async () => {
    await deps.stopLiveRun();
    endAgain?.();
    if (!endAgain) void deps.runQueues.getOrCreate(runId).add(setGoing);
    await eventually(() => endAgain).toBeDefined();
  };
  const isGoingOn = () => endAgain !== undefined;
  expect(await handler(runId, { ...deps, stopLiveRun, isGoingOn })).toEqual({ success: true });
  expect(row().status).toBe(status);
});

test('an agent that cannot be stopped keeps no run alive, and whoever ends it first decides how', async () => {
  const { runId, deps, row, letGo } = liveRun({ outcome: 'pr_open' });
  // The turn is let go before the error, so the queue is free and the test is about the failed
  // stop alone.
  deps.stopLiveRun.mockImplementation(async () => {
    letGo();
    throw new Error('no such process');
  });
  expect(await cancelRunHandler(runId, deps)).toEqual({ success: true });
  // The outcome `pr_open` was there before the cancel and is kept. The first test, whose run had
  // none, gets `canceled` instead.
  expect(row()).toMatchObject({ status: 'canceled', outcome: 'pr_open' });
  expect(deps.logger.lines).toEqual(['error: [cancelRun] the agent of the run could not be stopped']);

  const other = liveRun();
  // The run completes while it is being stopped, before the queue is free. The write then finds a
  // status it may not leave and answers `race`, and the row stays as the agent left it.
  other.deps.stopLiveRun.mockImplementation(async () => {
    other.db.prepare("UPDATE workflow_runs SET status = 'completed'").run();
    other.letGo();
  });
  expect(await cancelRunHandler(other.runId, other.deps)).toEqual({ noOp: true, reason: 'race' });
  expect(other.row()).toMatchObject({ status: 'completed', outcome: null });
});

test('a pause keeps what the run needs to go on, and ends the walk before its agent', async () => {
  const { runId, deps, calls, row } = liveRun({ current_step_id: 'implement', claude_session_id: 'c' });
  expect(await pauseRunHandler(runId, deps)).toEqual({ success: true });
  expect(calls.indexOf('walk')).toBeLessThan(calls.indexOf('stop'));
  // A paused run is not over: its step and its session are what a later start needs, and it has no
  // end time.
  expect(row()).toMatchObject({
    status: 'paused',
    current_step_id: 'implement',
    claude_session_id: 'c',
    ended_at: null,
  });
  expect(await pauseRunHandler(runId, deps)).toEqual({ noOp: true, reason: 'not_pausable' });
  // This run is live like the others, but its substrate is `interactive`, and that alone rules out
  // a pause.
  const terminal = liveRun({ substrate: 'interactive' });
  expect(await pauseRunHandler(terminal.runId, terminal.deps)).toEqual({ noOp: true, reason: 'not_sdk' });
});

test('a run that begins anew does the same work with the same agents, and knows nothing of its past', async () => {
  // `work` is what the copy must carry over, `past` what it must leave behind. A column moved from
  // one to the other changes what a restart means.
  const work = {
    spec_hash: 'graph',
    tuning_level: 'thorough',
    agent_provider: 'codex',
    agent_runtime: 'codex-sdk',
    execution_model: 'programmatic',
    seed_prompt: 'Sell tea',
    batch_id: 'sprint',
    host_id: null,
  };
  const past = { current_step_id: 'implement', claude_session_id: 'c', error_message: 'stuck' };
  const { db, runId, deps, row } = liveRun({ status: 'stuck', session_id: 's', ...work, ...past });
  // The session points at the old run, so that the test can see it move to the new one.
  insertRow(db, 'sessions', {
    id: 's',
    run_id: runId,
    name: 's',
    initial_prompt: '',
    worktree_name: 's',
    worktree_path: '/s',
  });
  const answer = await cancelAndRestartHandler(runId, deps);
  // A refusal has no `newRunId`, so the check with `in` is needed before the id can be read.
  const newRunId = 'newRunId' in answer ? answer.newRunId : '';
  expect(row()).toMatchObject({ status: 'canceled', outcome: 'canceled' });
  const nothing = { current_step_id: null, claude_session_id: null, error_message: null, outcome: null };
  // The old row had a step, a session id of the agent and an error. None of these is among the
  // copied columns, so they are null in the new row.
  expect(row(newRunId)).toMatchObject({ status: 'queued', session_id: 's', ...work, ...nothing });
  expect(db.prepare('SELECT run_id FROM sessions').pluck().get()).toBe(newRunId);
  expect(deps.deletePendingDraftsForRun).toHaveBeenCalledWith(runId);
  expect(deps.startRun).toHaveBeenCalledWith(newRunId);
  // The new run carries the same `batch_id` and goes on with the sprint. A plain cancel would have
  // closed the batch.
  expect(deps.markBatchTerminal).not.toHaveBeenCalled();
});
