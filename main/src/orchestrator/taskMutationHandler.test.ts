/*
 * Runs the four task mutations against a backlog built anew for each test. Its sprint holds
 * TASK-001, still queued, and TASK-002, already running, while TASK-003 stays outside. Task writes
 * go through the board's router and lane writes through a lane store on the same database, so one
 * test can check lanes and cards together. Refusals are checked by their reason and by cards that
 * stay as they were.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRun, recordingLogger } from '../../../test/builders';
import { type Backlog, backlog } from '../../../test/builders/backlog';
import { SprintLaneStore } from './sprintLaneStore';
import {
  addTaskToRun,
  adjustRunTaskForLaneTriage,
  editRunTask,
  removeTaskFromRun,
  type TaskMutationDeps,
} from './taskMutationHandler';

let board: Backlog;
let store: SprintLaneStore;
let deps: TaskMutationDeps;
let runId: string;
let batchId: string;

beforeEach(async () => {
  board = backlog();
  store = new SprintLaneStore(board.db, { logger: recordingLogger() });
  deps = {
    db: board.db,
    // The arrows call the methods on the router itself, so they keep their this; handed over bare
    // they would lose it.
    applyTaskChange: (...change) => board.router.applyChange(...change),
    applyTaskDelete: (...request) => board.router.applyDelete(...request),
    laneStore: store,
    logger: recordingLogger(),
  };
  const tasks = [await board.add('task'), await board.add('task')];
  ({ batchId } = store.createForRun(1, 'sdk', tasks));
  runId = insertRun(board.db, { batch_id: batchId, execution_model: 'programmatic' });
  store.updateLane({ runId, batchId, taskId: 'TASK-002', status: 'running' });
  await board.add('task'); // TASK-003, in no sprint
  await board.router.recomputeTasksForBatch(batchId);
});

const cards = () =>
  board.db
    .prepare(
      `SELECT ref, title, position FROM tasks JOIN board_stages ON board_stages.id = stage_id ORDER BY ref`,
    )
    .raw()
    .all();

test('a queued task can be reworded, added and taken out while the sprint is under way', async () => {
  expect(
    await editRunTask(runId, { taskRef: 'TASK-001', title: 'Clearer', priority: 'p1' }, deps),
  ).toMatchObject({
    ok: true,
    message: `Updated task TASK-001 (now 'Clearer').`,
  });
  // TASK-002 is running, which editRunTask refuses; the triage path takes it, because it stops
  // only at an integrated lane.
  expect(
    await adjustRunTaskForLaneTriage(runId, { taskRef: 'TASK-002', body: 'Smaller' }, deps),
  ).toMatchObject({
    ok: true,
  });
  expect(await addTaskToRun(runId, { title: 'One more' }, deps)).toMatchObject({
    ok: true,
    taskRef: 'TASK-004',
  });
  expect(store.listLanes(batchId).map(({ ref }) => ref)).toEqual(['TASK-001', 'TASK-002', 'TASK-004']);
  expect(await removeTaskFromRun(runId, { taskRef: 'TASK-001' }, deps)).toMatchObject({ ok: true });
  expect(store.listLanes(batchId).map(({ ref }) => ref)).toEqual(['TASK-002', 'TASK-004']);
  // TASK-001 has lost its lane but keeps its new title, and stands at 6 like TASK-003, which never
  // had a lane. TASK-004 has come to 7, beside the running TASK-002.
  expect(cards()).toEqual([
    ['TASK-001', 'Clearer', 6],
    ['TASK-002', 'A new task', 7],
    ['TASK-003', 'A new task', 6],
    ['TASK-004', 'One more', 7],
  ]);
});

test.each([
  { reason: 'task_not_found', taskRef: 'TASK-099', title: 'x' },
  { reason: 'not_in_sprint', taskRef: 'TASK-003', title: 'x' },
  { reason: 'already_started', taskRef: 'TASK-002', title: 'x' },
  { reason: 'nothing_to_change', taskRef: 'TASK-001', priority: 'urgent' },
  { reason: 'not_programmatic', taskRef: 'TASK-001', run: { execution_model: 'orchestrated' } },
  { reason: 'no_batch', taskRef: 'TASK-001', run: { execution_model: 'programmatic' } },
  { reason: 'not_found', taskRef: 'TASK-001', run: null },
])('an edit is refused: $reason', async ({ reason, run, ...edit }) => {
  // Without a run in the row, the prepared one is used; an object inserts another run with just
  // those columns, so it has no batch; null asks for an id that no run has.
  const asked = run === undefined ? runId : run ? insertRun(board.db, run) : 'no run';
  const before = cards();
  expect(await editRunTask(asked, edit, deps)).toMatchObject({ ok: false, reason });
  expect(cards()).toEqual(before);
});

test('a task that gets no lane is not left behind', async () => {
  store.markBatchTerminal(batchId, 'completed');
  expect(await addTaskToRun(runId, { title: 'Too late' }, deps)).toEqual({
    ok: false,
    reason: 'lane_error',
    detail: 'this sprint is not under way',
  });
  // The three cards from beforeEach: the fourth was created before the lane was asked for, then
  // deleted when that failed.
  expect(cards()).toHaveLength(3);
});
