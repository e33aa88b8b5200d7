import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import type { SprintLaneChangedEvent } from '../../../shared/types/sprintBatch';
import { insertRow, insertRun, recordingLogger } from '../../../test/builders';
import { type Backlog, backlog } from '../../../test/builders/backlog';
import { SprintLaneStore, sprintLaneChannel, sprintLaneEvents } from './sprintLaneStore';

let board: Backlog;
let store: SprintLaneStore;
let runId: string;
beforeEach(() => {
  board = backlog();
  store = new SprintLaneStore(board.db, { logger: recordingLogger() });
});

/** A sprint on new tasks, with its run. */
async function sprint(count: number, run: Record<string, unknown> = {}) {
  const tasks = await Promise.all(Array.from({ length: count }, () => board.add('task')));
  const { batchId } = store.createForRun(1, 'sdk', tasks);
  runId = insertRun(board.db, { batch_id: batchId, ...run });
  return { batchId, tasks: tasks as [string, string, string], on: { runId, batchId } };
}

function listen(): SprintLaneChangedEvent[] {
  const heard: SprintLaneChangedEvent[] = [];
  const keep = (event: SprintLaneChangedEvent) => void heard.push(event);
  sprintLaneEvents.on(sprintLaneChannel(runId), keep);
  onTestFinished(() => void sprintLaneEvents.off(sprintLaneChannel(runId), keep));
  return heard;
}

describe('who may go into a sprint', () => {
  const set = (task: string, columns: string) =>
    board.db.prepare(`UPDATE tasks SET ${columns} WHERE id = ?`).run(task);
  const inAnotherSprint = (task: string) => {
    const { batchId } = store.createForRun(1, 'sdk', [task]);
    insertRun(board.db, { batch_id: batchId, status: 'awaiting_review' });
  };
  const seedOfExperiment = (task: string) => {
    insertRow(board.db, 'experiments', { id: 'exp', workflow_id: 'wf' });
    const seed = { experiment_id: 'exp', arm: 'A', original_task_id: task, clone_task_id: 'clone' };
    insertRow(board.db, 'experiment_seed_tasks', seed);
  };

  test.each<[string, (task: string) => unknown, boolean, string?]>([
    ['a ready task', () => {}, true],
    ['an archived one', (task) => set(task, `archived_at = 'now'`), false],
    ['a draft', (task) => set(task, 'approved_at = NULL'), false],
    ['one that is still an idea', (task) => set(task, `stage_id = '${board.stage(1)}'`), false],
    ['a finished one', (task) => set(task, `stage_id = '${board.stage(9)}'`), false],
    ['one for a person', (task) => set(task, `executor = 'human'`), false, 'findHumanTaskIds'],
    ['one with a live run', (task) => insertRun(board.db, { task_id: task }), false, 'findActiveRunTaskIds'],
    ['one of another sprint', inAnotherSprint, false, 'findActiveRunTaskIds'],
    ['the seed of an experiment', seedOfExperiment, false, 'findLiveExperimentSeedTaskIds'],
    [
      'a copy in an experiment',
      (task) => set(task, `experiment_id = 'exp'`),
      true,
      'findExperimentTaggedTaskIds',
    ],
  ])('%s', async (_, make, isEligible, reason) => {
    const [task, other] = [await board.add('task'), await board.add('task')];
    make(task);
    expect(store.filterEligibleTaskIds(1, [other, task, task])).toEqual(isEligible ? [other, task] : [other]);
    const reasons = [
      'findHumanTaskIds',
      'findActiveRunTaskIds',
      'findLiveExperimentSeedTaskIds',
      'findExperimentTaggedTaskIds',
    ] as const;
    const given = reasons.filter((name) => store[name](1, [other, task]).includes(task));
    expect(given).toEqual(reason ? [reason] : []);
  });

  test('a sprint on nothing is refused and leaves no trace', () => {
    expect(() => store.createForRun(1, 'sdk', ['TASK-099'])).toThrow(
      expect.objectContaining({ code: 'not_eligible' }),
    );
    expect(board.db.prepare('SELECT COUNT(*) FROM sprint_batches').pluck().get()).toBe(0);
  });
});

test('each driver of a lane writes only what it names, and everybody hears of it', async () => {
  const { batchId, tasks, on } = await sprint(2);
  const heard = listen();
  store.updateLane({ ...on, taskId: 'TASK-001', status: 'running', currentStepId: 'implement', attempt: 2 });
  const lane = store.updateLane({ ...on, taskId: tasks[0], currentStepId: 'awaiting-verify' });
  expect(lane).toMatchObject({
    taskId: tasks[0],
    ref: 'TASK-001',
    title: 'A new task',
    status: 'running',
    currentStepId: 'awaiting-verify',
    attempts: 2,
  });
  expect(heard.map(({ lane }) => lane?.currentStepId)).toEqual(['implement', 'awaiting-verify']);
  expect(store.listLanes(batchId)).toEqual([lane, expect.objectContaining({ status: 'queued' })]);

  const custom = { ...on, taskId: tasks[0], allowedStepIds: ['design', 'build'] };
  expect(store.updateLane({ ...custom, currentStepId: 'build' }).currentStepId).toBe('build');
  for (const currentStepId of ['deploy', ''])
    expect(() => store.updateLane({ ...custom, currentStepId })).toThrow(
      expect.objectContaining({ code: 'bad_request' }),
    );
  expect(() => store.updateLane({ ...on, taskId: 'TASK-009' })).toThrow(
    expect.objectContaining({ code: 'not_found' }),
  );
  expect(heard).toHaveLength(3);
});

test('a lane waits for its prerequisites in the sprint until they are integrated', async () => {
  const { batchId, tasks, on } = await sprint(2);
  const outside = await board.add('task');
  for (const dependsOnTaskId of [tasks[0], outside])
    await board.router.applyChange(1, { actor: 'user', taskId: tasks[1], dependsOnTaskId });
  const blockedBy = () => store.readLane(batchId, tasks[1])?.blockedByRefs;
  store.updateLane({ ...on, taskId: tasks[0], status: 'failed' });
  expect(blockedBy()).toEqual(['TASK-001']);
  store.updateLane({ ...on, taskId: tasks[0], status: 'integrated' });
  expect(blockedBy()).toEqual([]);
  expect(store.countRedispatchableLanes(batchId)).toBe(1);
});

test('a lane shows the verdict on its own work, and whether it has moved on since', async () => {
  const { batchId, on } = await sprint(12);
  const request = (id: string, key: string | null, given: object) =>
    insertRow(board.db, 'verification_requests', {
      id,
      run_id: runId,
      project_id: 1,
      verify_type: 'web',
      deliverable_json: '{}',
      enqueue_key: key && `${runId}:${key}`,
      ...given,
    });
  const seen = { status: 'failed', failure_class: 'visual', error_message: 'A grey box' };
  request('1', 'TASK-001:1', { ...seen, enqueued_at: '2026-01-01T00:00:00.900Z' });
  request('7', 'TASK-001:1', { status: 'skipped', enqueued_at: '2026-01-01T00:00:00.100Z' });
  request('2', 'TASK-001:1:bootstrap:1', { status: 'passed' });
  request('3', null, { status: 'passed', setup_proof: 1, deliverable_json: '{"taskRef":"TASK-001"}' });
  request('4', 'TASK-012:1', { status: 'passed' });
  request('6', 'TASK-0010:1', { status: 'passed' });
  request('5', null, { status: 'queued', deliverable_json: '{"taskRef":"TASK-002"}' });
  store.updateLane({ ...on, taskId: 'TASK-001', attempt: 2 });
  expect(store.listLanes(batchId).map((lane) => lane.visualVerification)).toEqual([
    { status: 'failed', failureClass: 'visual', errorMessage: 'A grey box', laneAttempt: 1, stale: true },
    expect.objectContaining({ status: 'queued' }),
    ...Array(9).fill(null),
    expect.objectContaining({ status: 'passed', stale: false }),
  ]);
});

describe('an agent that hands a task on', () => {
  test.each([
    ['implements it', 'Task', 'halvoran-implement', 'Implement TASK-001, please', ['implement', null]],
    [
      'reviews two',
      'Agent',
      'halvoran-code-review',
      'Look at TASK-001 and TASK-002.',
      ['code-review', 'code-review'],
    ],
    ['means another task', 'Agent', 'halvoran-implement', 'Implement TASK-0012', [null, null]],
    ['reviews the whole sprint', 'Agent', 'halvoran-sprint-review', 'TASK-001', [null, null]],
    ['only reads', 'Read', 'halvoran-implement', 'TASK-001', [null, null]],
  ])('%s', async (_, toolName, subagent_type, prompt, steps) => {
    const { batchId } = await sprint(2);
    store.deriveLaneFromTaskDispatch({ runId, toolName, toolInput: { subagent_type, prompt } });
    expect(store.listLanes(batchId).map(({ currentStepId }) => currentStepId)).toEqual(steps);
  });

  test('moves the lane along the chain of its own run', async () => {
    const inner = [{ id: 'build', agent: 'implement' }];
    const step = { id: 'all', name: 'All', agent: 'implement', fanOut: { over: 'tasks', inner } };
    const spec = { id: 'mine', phases: [{ id: 'p', label: 'P', color: '#000000', steps: [step] }] };
    const { batchId } = await sprint(1);
    board.db.prepare(`UPDATE workflows SET spec_json = ?`).run(JSON.stringify(spec));
    const toolInput = { subagent_type: 'halvoran-implement', prompt: 'TASK-001' };
    store.deriveLaneFromTaskDispatch({ runId, toolName: 'Agent', toolInput });
    expect(store.listLanes(batchId)[0]).toMatchObject({ status: 'running', currentStepId: 'build' });
  });
});

test('a retry begins failed lanes anew, without the verdict on their old work', async () => {
  const retired: unknown[] = [];
  store = new SprintLaneStore(board.db, {
    logger: recordingLogger(),
    retireLaneRequests: (...lanes) => retired.push(lanes),
  });
  const { batchId, tasks, on } = await sprint(2);
  const heard = listen();
  store.updateLane({ ...on, taskId: tasks[0], status: 'failed', currentStepId: 'code-review', attempt: 3 });
  store.updateLane({ ...on, taskId: tasks[1], status: 'integrated' });
  store.markBatchTerminal(batchId, 'failed');
  store.markBatchTerminal(batchId, 'completed');

  expect([store.reopenBatch(batchId), store.reopenBatch(batchId)]).toEqual([1, 0]);
  expect(board.db.transaction(() => store.resetFailedLanes(batchId))()).toBe(1);
  expect(heard).toHaveLength(2);
  await Promise.resolve();
  expect(heard.at(-1)?.lane).toMatchObject({ status: 'queued', currentStepId: null, attempts: 0 });
  expect(retired).toEqual([[runId, [tasks[0]]]]);
});
