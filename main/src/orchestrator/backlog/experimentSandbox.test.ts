/*
 * Checks through the router, on a fresh backlog for each test, that experiment arms stay apart
 * from each other and from the board. The tests follow an experiment through its life: changes
 * while it runs, the sweep that removes an arm, and the mark on a task whose copies are being
 * worked on. They read results back with board.item, which also shows tagged entities, and with
 * selectProjectBacklog, which leaves them out.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow, insertRun } from '../../../../test/builders';
import { type Backlog, backlog } from '../../../../test/builders/backlog';
import { selectProjectBacklog } from '../backlogReadModel';

let board: Backlog;
beforeEach(() => {
  board = backlog();
});

const arm = (experiment_arm: 'A' | 'B', experiment_id = 'exp_1') =>
  insertRun(board.db, { experiment_id, experiment_arm });
const edit = (runId: string, taskId: string) =>
  board.router.applyChange(1, { actor: 'agent:executor', runId, taskId, fields: { body: `by ${runId}` } });
const exists = (id: string) => board.item(id) !== null;

test('the arms of an experiment cannot touch each other or the board', async () => {
  // The third run has no experiment, so it stands for ordinary work on the board.
  const [a, b, outside] = [arm('A'), arm('B'), insertRun(board.db)];
  const ofA = await board.add('task', { runId: a });
  const ofBoard = await board.add('task');
  expect(board.item(ofA)).toMatchObject({ experiment_id: 'exp_1', approved_at: expect.any(String) });
  expect(selectProjectBacklog(board.db, 1).map(({ id }) => id)).toEqual([ofBoard]);

  await edit(a, ofA);
  await edit(outside, ofBoard);
  const sandboxed = { code: 'experiment_sandboxed' };
  await expect(edit(a, ofBoard)).rejects.toMatchObject(sandboxed);
  await expect(edit(b, ofA)).rejects.toMatchObject(sandboxed);
  await expect(edit(outside, ofA)).rejects.toMatchObject(sandboxed);
  // The arm letter matches here but the experiment does not: both have to agree.
  await expect(edit(arm('A', 'exp_2'), ofA)).rejects.toMatchObject(sandboxed);
  // The dependent task is the run's own, yet the edge is refused because its other end is on the
  // board.
  const edge = { actor: 'agent:executor', runId: a, taskId: ofA, dependsOnTaskId: ofBoard };
  await expect(board.router.applyChange(1, edge)).rejects.toMatchObject(sandboxed);
});

test('the end of an experiment removes an arm, except for what was promoted', async () => {
  const runId = arm('A');
  const tag = { experimentId: 'exp_1', experimentArm: 'A' } as const;
  const seedCloneId = await board.add('idea', tag);
  const epic = await board.add('epic', { runId });
  const promotedEpic = await board.add('epic', { runId });
  const promoted = await board.add('task', { runId, parentEpicId: promotedEpic });
  const sibling = await board.add('task', { runId, parentEpicId: promotedEpic });
  const child = await board.add('task', { runId, parentEpicId: epic });
  const clone = await board.add('task', tag);
  const ofBoard = await board.add('idea');
  // Clearing the tag is what promotes a task. The sweep compares tags, so from here on it passes
  // this one by.
  await board.router.applyChange(1, { actor: 'orchestrator', taskId: promoted, clearExperiment: true });

  // Makes the deletion of a single task fail, to show that the others are still deleted and that
  // the failure is reported at the end.
  board.db.exec(`CREATE TEMP TRIGGER stuck BEFORE DELETE ON tasks WHEN OLD.id = '${clone}'
    BEGIN SELECT RAISE(ABORT, 'cannot delete'); END`);
  const everything = { experimentId: 'exp_1', runId, seedCloneId, seedTaskCloneIds: [clone] };
  const sweep = () => board.router.deleteExperimentArmEntities(1, everything);
  await expect(sweep()).rejects.toMatchObject({
    code: 'experiment_sweep_failed',
    message: expect.stringContaining('sweep failed'),
  });
  // The epic with only tagged tasks goes as a whole. The other epic holds a promoted task, so its
  // tasks are swept one by one: the sibling goes, the promoted task and the epic stay.
  expect([epic, child, sibling, seedCloneId].map(exists)).toEqual([false, false, false, false]);
  expect([promotedEpic, promoted, clone, ofBoard].map(exists)).toEqual([true, true, true, true]);
  // The epic and the clone that are left still carry the tag, so the board does not show them.
  expect(selectProjectBacklog(board.db, 1).map(({ id }) => id)).toEqual([promoted, ofBoard]);
  board.db.exec('DROP TRIGGER stuck');
  // The sweep can be repeated: ids that no longer exist are skipped, and the clone can now be
  // deleted.
  await sweep();
  expect(exists(clone)).toBe(false);
});

test('a task whose copies are worked on is marked until the experiment is settled', async () => {
  const task = await board.add('task');
  // Any status other than decided, abandoned or superseded counts as live, 'grading' included.
  insertRow(board.db, 'experiments', { id: 'exp_1', workflow_id: 'wf', status: 'grading' });
  const seed = { experiment_id: 'exp_1', arm: 'A', original_task_id: task, clone_task_id: 'tsk_clone' };
  insertRow(board.db, 'experiment_seed_tasks', seed);
  expect(board.router.isLiveExperimentSeed(task)).toBe(true);
  expect(board.item(task)).toMatchObject({ inExperiment: true, stage_position: 6 });
  // The seed row stays; the new status alone ends the mark.
  board.db.exec(`UPDATE experiments SET status = 'abandoned'`);
  expect(board.router.isLiveExperimentSeed(task)).toBe(false);
  expect(board.item(task).inExperiment).toBe(false);
});
