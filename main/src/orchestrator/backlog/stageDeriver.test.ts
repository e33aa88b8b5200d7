/*
 * Checks how the runs of a task decide its stage, first with plain objects given to deriveStage
 * and then on a board in a database. The board tests share `board`, which is built anew before
 * each of them. Runs and lanes are written straight into the tables, which moves nothing by
 * itself, so a test of runs calls a recompute or the sweep before it reads positions. Epics need
 * no such call, because they follow from the ordinary changes that go through the router.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { insertRow, insertRun } from '../../../../test/builders';
import { type Backlog, backlog } from '../../../../test/builders/backlog';
import { deriveStage } from './stageDeriver';

/**
 * A null lane marks a run of the task alone, whose merge counts without a look at any lane.
 */
const direct = (status: string, outcome: string | null = null) => ({ status, outcome, laneStatus: null });
/**
 * The status of the lane comes first here, then that of the run.
 */
const lane = (laneStatus: string, status: string, outcome: string | null = null) => ({
  status,
  outcome,
  laneStatus,
});

// The order of precedence is what counts: one merge outweighs a run at work, and one run at work
// outweighs those that ended. An open pull request is no merge, so its completed run leads back to
// the entry stage. Null means that the task stays where it is.
test.each([
  ['no run', [], null],
  ['a merged run', [direct('completed', 'merged')], 'done'],
  ['a pull request', [direct('completed', 'pr_open')], 'entry'],
  ['a merge, while another run is at work', [direct('completed', 'merged'), direct('running')], 'done'],
  ['a run that waits for a person', [direct('failed'), direct('awaiting_review')], 'inDevelopment'],
  ['a merged sprint with its lane', [lane('integrated', 'completed', 'merged')], 'done'],
  ['a merged sprint without its lane', [lane('failed', 'completed', 'merged')], 'entry'],
])('after %s', (_, runs, stage) => {
  expect(deriveStage(runs)).toBe(stage);
});

describe('on the board', () => {
  let board: Backlog;
  beforeEach(() => {
    board = backlog();
  });

  const position = (id: string) => board.item(id).stage_position;
  // The orchestrator is the default because stage 7 is derived, and requireWritableStage refuses
  // such a stage to other actors.
  const move = (taskId: string, to: number, actor = 'orchestrator') =>
    board.router.applyChange(1, { actor, taskId, stageId: board.stage(to) });

  /** A sprint on these tasks, and its run. */
  function sprint(tasks: string[], run: Record<string, unknown> = {}, laneStatus = 'queued'): string {
    // The time is part of the id, so a second sprint on the same tasks needs another `created_at`
    // to get a batch of its own.
    const batchId = `batch of ${tasks.join()} ${run.created_at}`;
    insertRow(board.db, 'sprint_batches', { id: batchId, project_id: 1, status: 'running' });
    for (const task_id of tasks)
      insertRow(board.db, 'sprint_batch_tasks', { batch_id: batchId, task_id, status: laneStatus });
    // Without a status in `run`, the run counts as being at work.
    insertRun(board.db, { batch_id: batchId, ...run });
    return batchId;
  }
  // Without a WHERE this changes every run in the database, also those of earlier sprints.
  const setRuns = (columns: string) => board.db.exec(`UPDATE workflow_runs SET ${columns}`);

  test('a sprint takes its tasks into development, holds them there, and gives them back', async () => {
    const tasks = [await board.add('task'), await board.add('task')];
    const batchId = sprint(tasks);
    await board.router.recomputeTasksForBatch(batchId);
    expect(tasks.map(position)).toEqual([7, 7]);

    const [task] = tasks as [string];
    // A live run blocks moving and archiving even for a person, while the change of title below
    // still goes through.
    for (const change of [{ stageId: board.stage(9) }, { archived: true }])
      await expect(
        board.router.applyChange(1, { actor: 'user', taskId: task, ...change }),
      ).rejects.toMatchObject({
        code: 'active_runs',
      });
    await board.router.applyChange(1, { actor: 'user', taskId: task, fields: { title: 'Still editable' } });
    await move(task, 7, 'user'); // a card that is dropped where it lay

    // A failed run is terminal and unmerged, so deriveStage gives "entry" and both tasks return to
    // 6.
    setRuns(`status = 'failed'`);
    await board.router.recomputeTasksForBatch(batchId);
    expect(tasks.map(position)).toEqual([6, 6]);
  });

  test('a reopened task is not pulled back by the merge of before', async () => {
    const task = await board.add('task');
    const first = sprint(
      [task],
      { status: 'completed', outcome: 'merged', created_at: '2020-01-01 00:00:00' },
      'integrated',
    );
    await board.router.recomputeTasksForBatch(first);
    expect(position(task)).toBe(9);

    // The old run still says "merged", so the task can stay at 6 only if leaving Done has set
    // `reopened_at` to a time after 2020.
    await move(task, 6, 'user');
    await board.router.recomputeTaskExecutionStage(task);
    expect(position(task)).toBe(6);
    // The two times differ in form on purpose. Compared as text, "2026-07-14 12:00:05" sorts
    // before "2026-07-14T12:00:00.000Z", because a space sorts before "T", and the new run would
    // be missed. The query passes both through datetime(), which puts the run five seconds after
    // the reopening.
    board.db.exec(`UPDATE tasks SET reopened_at = '2026-07-14T12:00:00.000Z'`);
    sprint([task], { created_at: '2026-07-14 12:00:05' });
    await board.router.recomputeTaskExecutionStage(task);
    expect(position(task)).toBe(7);
    // This cancels the run of 2020 too, but its outcome stays "merged". Only the reopening keeps
    // it from counting.
    setRuns(`status = 'canceled'`);
    await board.router.recomputeTaskExecutionStage(task);
    expect(position(task)).toBe(6);
  });

  test('the merge of a sprint finishes no task whose lane is not in it, though the run names the task', async () => {
    const task = await board.add('task');
    await move(task, 7);
    // The run is linked both by `task_id` and by its lane. The lane decides, and as it failed, the
    // merge does not count for this task.
    sprint([task], { task_id: task, status: 'completed', outcome: 'merged' }, 'failed');
    await board.router.recomputeTaskExecutionStage(task);
    expect(position(task)).toBe(6);
  });

  test('a finished task stays finished when its runs end', async () => {
    const task = await board.add('task');
    sprint([task], { status: 'failed' }, 'integrated');
    // Stage 10 is terminal, so recomputeStage stops before it looks at the runs. The failed run
    // alone would have sent the task back to 6.
    await move(task, 10);
    await board.router.recomputeTaskExecutionStage(task);
    expect(position(task)).toBe(10);
    await expect(board.router.recomputeTaskExecutionStage('tsk_none')).rejects.toMatchObject({
      code: 'not_found',
    });
  });

  test('a start puts right what nobody saw happen', async () => {
    const [left, working, pulled, idle] = [
      await board.add('task'),
      await board.add('task'),
      await board.add('task'),
      await board.add('task'),
    ];
    await move(left, 7);
    await move(working, 7);
    // This task is found because it stands in a derived stage, the pulled one because a live run
    // works on it outside of one. The idle task is neither and stays at 6.
    insertRun(board.db, { task_id: left, status: 'failed' });
    insertRun(board.db, { task_id: working });
    sprint([pulled], {}, 'running');
    await board.router.sweepStaleDerivedStageTasks();
    expect([left, working, pulled, idle].map(position)).toEqual([6, 7, 7, 6]);
    // The sweep has to capture the entry stage before it moves the task, since a derived stage is
    // not captured.
    const entryStage = board.db.prepare('SELECT entry_stage_id FROM tasks WHERE id = ?').pluck().get(pulled);
    expect(entryStage).toBe(board.stage(6));
  });

  test('an epic follows its tasks, also when one changes to another epic', async () => {
    const [done, other] = [await board.add('epic'), await board.add('epic')];
    const [finished, open] = [
      await board.add('task', { parentEpicId: done }),
      await board.add('task', { parentEpicId: done }),
    ];
    const alone = await board.add('task', { parentEpicId: other });
    // The first epic now has one of two tasks done and stays at 6, the second has one of one and
    // goes to 9.
    await move(finished, 9);
    await move(alone, 9);
    expect([done, other].map(position)).toEqual([6, 9]);

    // Both epics have to be counted again, the one that is left (now one of one) and the one that
    // is joined (now one of two).
    await board.router.applyChange(1, { actor: 'user', taskId: open, parentEpicId: other });
    expect([done, other].map(position)).toEqual([9, 6]);
    await board.add('task', { parentEpicId: done, runId: insertRun(board.db, { workflow: 'planner' }) });
    expect(position(done)).toBe(9); // a draft does not count yet
    await board.add('task', { parentEpicId: done });
    expect(position(done)).toBe(6);
  });
});
