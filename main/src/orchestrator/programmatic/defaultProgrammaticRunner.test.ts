/*
 * Runs whole workflows through the runner on a test database and checks which agents are called,
 * with what prompts, and what the tables hold afterwards. Each test sets up a run with `runOf`,
 * writes rows where it needs an earlier state such as a cut-off lane or an answered gate, and then
 * calls `run`. Agents are replaced by a callback whose calls are collected in `spawns`, and the
 * gate by a fixed answer. The run's row is loaded when `run` is called, so what a test writes to
 * it beforehand counts.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import type { WorkflowDefinition } from '../../../../shared/types/workflows';
import { insertRow, insertRun, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { agentStep, gateStep, lanesStep, workflowOf } from '../../../../test/builders/scriptedWalk';
import type { CliSpawnOptions } from '../../services/panels/cli/cliContract';
import { SprintLaneStore } from '../sprintLaneStore';
import type { ProgrammaticRunContext } from './controllerTypes';
import { DefaultProgrammaticRunner, type DefaultProgrammaticRunnerDeps } from './defaultProgrammaticRunner';
import { createSprintFanOutDriver } from './sprintFanOutDriver';

type Spawn = (options: CliSpawnOptions) => unknown;

/** A stored run of the workflow, and the runner with agents that do as `spawn` says. */
function runOf(
  definition: WorkflowDefinition | null,
  spawn: Spawn = () => {},
  more: Partial<DefaultProgrammaticRunnerDeps> = {},
) {
  const board = backlog();
  const { db } = board;
  const logger = recordingLogger();
  const lanes = new SprintLaneStore(db, { logger });
  const runId = insertRun(db, {
    workflow: 'custom',
    execution_model: 'programmatic',
    worktree_path: '/work/tree',
  });
  // Without a definition the stored spec is an empty object, which has no steps and makes `run`
  // throw.
  const specJson = definition ? JSON.stringify(definition) : '{}';
  db.prepare(`UPDATE workflows SET spec_json = ? WHERE id = 'wf-custom'`).run(specJson);

  const spawns: CliSpawnOptions[] = [];
  const runner = new DefaultProgrammaticRunner({
    db,
    logger,
    spawner: {
      // The call is recorded before `spawn` acts, so an agent that fails still shows up in
      // `spawns`. Awaiting `spawn` turns its rejected promise into a failed agent call.
      spawnCliProcess: async (options) => {
        spawns.push(options);
        await spawn(options);
        return { resultText: null };
      },
    },
    reporter: { report: () => {} },
    gate: { resolve: async () => 'approve' },
    // The driver shares the lane store with the tests, so they can read from `lanes` what a walk
    // has done.
    fanOutDriverFactory: ({ batchId }) => createSprintFanOutDriver({ db, lanes, logger }, batchId),
    seedTasksProvider: (batchId) => `${lanes.listLaneTaskIds(batchId).length} tasks`,
    ...more,
  });
  const run = (ctx: Partial<ProgrammaticRunContext> = {}) => {
    // Read anew at each call, so a column set after `runOf`, such as `session_id`, is in the row
    // that the runner gets.
    const row = db.prepare('SELECT * FROM workflow_runs WHERE id = ?').get(runId) as WorkflowRunRow;
    const workflow = { name: 'custom', spec_json: specJson } as ProgrammaticRunContext['workflow'];
    // The values in `ctx` are spread last and win, as when a test passes a signal that is already
    // aborted.
    return runner.run({
      ...{ runId, panelId: runId, sessionId: runId, worktreePath: '/work/tree', run: row, workflow },
      agentPermissionMode: 'auto',
      signal: new AbortController().signal,
      injectEvent: () => {},
      ...ctx,
    });
  };
  return { board, db, lanes, logger, runId, spawns, run };
}

test('a sprint that a step begins is worked on by the next, task by task', async () => {
  const definition = workflowOf(agentStep('materialize-batch'), lanesStep(['implement', 'check']));
  // Filled in only after `runOf`, because the tasks need its board. The callback reads it when the
  // first agent is spawned, which is later still.
  let taskIds: string[] = [];
  const sprint = runOf(definition, ({ agentInvocationStepId }) => {
    if (agentInvocationStepId !== 'materialize-batch') return;
    // The batch is tied to the run in the middle of the walk, when the host has long been made.
    // The lanes step finds it only because the runner looks the id up again.
    const { batchId } = sprint.lanes.createForRun(1, 'sdk', taskIds);
    sprint.db.prepare('UPDATE workflow_runs SET batch_id = ? WHERE id = ?').run(batchId, sprint.runId);
  });
  taskIds = [await sprint.board.add('task'), await sprint.board.add('task')];
  // The second task waits for the first, which fixes the order of the spawns: both steps of the
  // first lane, then both of the second.
  insertRow(sprint.db, 'task_dependencies', { task_id: taskIds[1], depends_on_task_id: taskIds[0] });
  await sprint.run();

  const [first, second] = taskIds.map((id) => `${sprint.runId}:${id}`);
  expect(
    sprint.spawns.map(({ spawnKey, agentInvocationStepId }) => [spawnKey, agentInvocationStepId]),
  ).toEqual([
    [undefined, 'materialize-batch'],
    [first, 'implement'],
    [first, 'check'],
    [second, 'implement'],
    [second, 'check'],
  ]);
  // The first prompt is built while the run has no batch, so it lacks the task scope; the four
  // after it have it.
  expect(sprint.spawns.map(({ prompt }) => prompt.includes('2 tasks'))).toEqual([
    false,
    true,
    true,
    true,
    true,
  ]);
  expect(sprint.spawns[1]?.prompt).toContain(sprint.board.item(taskIds[0]!).ref);
  const { batch_id: batchId } = sprint.db
    .prepare('SELECT batch_id FROM workflow_runs WHERE id = ?')
    .get(sprint.runId) as {
    batch_id: string;
  };
  expect(
    sprint.lanes.listLanes(batchId).map(({ status, currentStepId }) => `${status} ${currentStepId}`),
  ).toEqual(['integrated check', 'integrated check']);
});

test('only a failed walk fails the run', async () => {
  // The agent fails and the gate answers 'reject', so the walk ends as failed and the error names
  // the step.
  const failing = runOf(workflowOf(agentStep('a')), () => Promise.reject(new Error('boom')), {
    gate: { resolve: async () => 'reject' },
  });
  await expect(failing.run()).rejects.toThrow(
    `DefaultProgrammaticRunner: run ${failing.runId} failed at step 'a'`,
  );
  // Work turned down at a human gate ends the walk without failing it, so `run` resolves. The same
  // holds for the walk below whose signal is aborted from the start.
  const rejected = runOf(workflowOf(gateStep('g')), undefined, { gate: { resolve: async () => 'reject' } });
  await rejected.run();
  await runOf(workflowOf(agentStep('a'))).run({ signal: AbortSignal.abort() });
  await expect(runOf(null).run()).rejects.toThrow('The workflow "custom" has no steps');
});

test('old questions are void when a walk goes on at an agent, and stand at a gate', async () => {
  const cleared: string[] = [];
  const definition = workflowOf(agentStep('a'), gateStep('g'), agentStep('b'));
  const clearPendingGateItems = (runId: string) => void cleared.push(runId);
  const { run, runId, spawns } = runOf(definition, undefined, { clearPendingGateItems });
  // The question at 'g' must survive, because the gate takes it up again. It is approved, and 'b'
  // runs.
  await run({ resumeFromStepId: 'g', completedStepIds: ['a'] });
  expect(cleared).toEqual([]);
  // This walk starts at an agent, so the questions are cleared once. Neither walk spawns 'a', as
  // both start after it.
  await run({ resumeFromStepId: 'b', completedStepIds: ['a', 'g'] });
  expect(cleared).toEqual([runId]);
  expect(spawns.map(({ agentInvocationStepId }) => agentInvocationStepId)).toEqual(['b', 'b']);
});

test('agents read what the run has decided so far', async () => {
  const { db, run, runId, spawns } = runOf(workflowOf(agentStep('context'), agentStep('epics')));
  db.prepare(`UPDATE workflow_runs SET seed_prompt = 'a time sheet' WHERE id = ?`).run(runId);
  insertRow(db, 'artifacts', {
    id: 'brief',
    run_id: runId,
    atype: 'project-brief',
    label: 'Brief',
    payload_json: '{"markdown":"for small shops"}',
  });
  await run();
  // Both steps need both texts, the prompt of the run before the brief; `[^]*` also matches across
  // line breaks.
  for (const { prompt } of spawns) expect(prompt).toMatch(/a time sheet[^]*for small shops/);
});

test('a revision that was cut off is still asked for, until the gate is passed', async () => {
  const definition = workflowOf(agentStep('make'), gateStep('look', { loopback: 'make' }), agentStep('tidy'));
  const { db, run, runId, spawns } = runOf(definition);
  // An answered gate that asked for changes, as it stands when the walk stopped before 'make' was
  // done again.
  insertRow(db, 'review_items', {
    ...{ id: 'gate', project_id: 1, run_id: runId, kind: 'decision', title: 'Look', status: 'resolved' },
    ...{ source: 'gate:human-step:look', resolution: 'revise: use tabs' },
  });
  await run({ resumeFromStepId: 'make', completedStepIds: [] });
  // 'make' gets the request. Then the gate approves, which settles it, so 'tidy' is not told to
  // use tabs.
  expect(spawns.map(({ prompt }) => prompt.includes('use tabs'))).toEqual([true, false]);
});

test('no agent works where another one has deleted the worktree', async () => {
  const worktree = temporaryFolder();
  writeFileSync(join(worktree, '.git'), 'gitdir: elsewhere');
  // The agent of 'a' removes the `.git` file, so the check before 'b' no longer finds a worktree.
  const { db, run, runId, spawns } = runOf(workflowOf(agentStep('a'), agentStep('b')), () =>
    rmSync(join(worktree, '.git')),
  );
  const names = { name: 's', initial_prompt: '', worktree_name: 'tea' };
  // The worktree is checked through the run's session, and not at all for a run without one. So
  // the session must be set on the run before `run` loads the row.
  insertRow(db, 'sessions', { id: 's', ...names, worktree_path: worktree });
  db.prepare(`UPDATE workflow_runs SET session_id = 's' WHERE id = ?`).run(runId);
  await run({ worktreePath: worktree });
  expect(spawns.map(({ agentInvocationStepId }) => agentInvocationStepId)).toEqual(['a']);
});

test('a lane that a restart cut off goes on with its step, and finished ones stay finished', async () => {
  const { board, db, lanes, logger, runId, run, spawns } = runOf(
    workflowOf(lanesStep(['implement', 'code-review'])),
  );
  const tasks = await Promise.all(['a', 'b', 'c', 'd'].map(() => board.add('task')));
  const [cut, done, failed, waiting] = tasks as [string, string, string, string];
  const { batchId } = lanes.createForRun(1, 'sdk', tasks);
  db.prepare('UPDATE workflow_runs SET batch_id = ? WHERE id = ?').run(batchId, runId);
  // The task it depends on has failed, so this lane ends as blocked without a spawn.
  insertRow(db, 'task_dependencies', { task_id: waiting, depends_on_task_id: failed });
  lanes.updateLane({
    ...{ runId, batchId, taskId: cut },
    ...{ status: 'running', currentStepId: 'code-review', attempt: 2 },
  });
  lanes.updateLane({ runId, batchId, taskId: done, status: 'integrated' });
  lanes.updateLane({ runId, batchId, taskId: failed, status: 'failed' });
  await run();
  const turns = spawns.map(({ spawnKey, agentInvocationStepId }) => [spawnKey, agentInvocationStepId]);
  // 'implement' is not repeated for the lane that was cut off, and the other three lanes get no
  // agent.
  expect(turns).toEqual([[`${runId}:${cut}`, 'code-review']]);
  const states = lanes.listLanes(batchId).map(({ status, attempts }) => `${status} ${attempts}`);
  expect(states).toEqual(['integrated 2', 'integrated 0', 'failed 0', 'blocked 0']);

  // This lane was integrated without a step, so null afterwards shows that 'gone', which is not in
  // `allowedStepIds`, was not stored.
  const driver = createSprintFanOutDriver({ db, lanes, logger }, batchId);
  driver.driveLane({ runId, itemId: done, currentStepId: 'gone', allowedStepIds: ['implement'] });
  expect(lanes.readLane(batchId, done)?.currentStepId).toBeNull();
});

test('a lane that was cut off while it mended its work still knows what was wrong', async () => {
  const { board, db, lanes, runId, run, spawns } = runOf(workflowOf(lanesStep(['implement', 'code-review'])));
  const taskId = await board.add('task');
  const { batchId } = lanes.createForRun(1, 'sdk', [taskId]);
  db.prepare('UPDATE workflow_runs SET batch_id = ? WHERE id = ?').run(batchId, runId);
  // The two keys of `speaker` tie an event to its step and its lane; the spawn key is the run's
  // id, a colon and the task's id.
  const store = (event_type: string, step: string, more: object) => {
    const speaker = { halvoran_step_id: step, halvoran_spawn_key: `${runId}:${taskId}` };
    const payload_json = JSON.stringify({ ...speaker, ...more });
    insertRow(db, 'raw_events', { run_id: runId, event_type, payload_json });
  };
  // The order of the inserts matters: the review ends with a blocking result, then 'implement'
  // starts and leaves no result.
  store('system', 'code-review', { subtype: 'init' });
  store('result', 'code-review', { result: '## Blocking\n\nThe tea is cold.\n\nREVIEW: BLOCKING' });
  store('system', 'implement', { subtype: 'init' });
  const place = { runId, batchId, taskId, currentStepId: 'implement' };
  lanes.updateLane({ ...place, status: 'running', attempt: 2 });
  await run();
  // 'implement' resumes with the text of the review; the spawn after it no longer carries that
  // text.
  expect(spawns.map(({ prompt }) => prompt.includes('The tea is cold.'))).toEqual([true, false]);
});
