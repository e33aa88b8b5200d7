/*
 * Asks a backlog in a database which ideas and tasks belong to a run: first for a run with seeds
 * and entities of its own, then for a sprint that has only its tasks. The hook builds a new board
 * for each test, so refs can be counted from IDEA-001.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow, insertRun } from '../../../test/builders';
import { type Backlog, backlog } from '../../../test/builders/backlog';
import {
  listApproveIdeasBatchRows,
  listRunCreatedTaskIds,
  listRunDecomposedIdeaIds,
  listRunOwnedIdeaIds,
  listRunOwnedOrBatchIdeaIds,
} from './runEntityOwnership';

let board: Backlog;
beforeEach(() => {
  board = backlog();
});

test('a run owns its seeds and what it created, and has broken down what its own tasks name', async () => {
  const seeds = [await board.add('idea', { body: 'Spec' }), await board.add('idea')];
  const runId = insertRun(board.db, { seed_idea_id: seeds[0], seed_idea_ids: JSON.stringify(seeds) });
  const created = await board.add('idea', { runId, summary: 'Short' });
  board.db.prepare(`UPDATE ideas SET title = '' WHERE id = ?`).run(created);
  const task = await board.add('task', { runId, originatingIdeaId: seeds[1], kind: 'planned' });
  // The run only changes this task and has not created it, so the first seed does not count as
  // broken down.
  const foreign = await board.add('task', { originatingIdeaId: seeds[0] });
  await board.router.applyChange(1, {
    actor: 'agent:planner',
    runId,
    taskId: foreign,
    fields: { body: 'x' },
  });

  expect(listRunOwnedIdeaIds(board.db, runId)).toEqual([...seeds, created]);
  expect(listRunCreatedTaskIds(board.db, runId)).toEqual([task]);
  expect(listRunDecomposedIdeaIds(board.db, runId)).toEqual([seeds[1]]);
  // The second seed has neither body nor summary and drops out. The third idea has lost its title
  // and shows its ref instead.
  expect(listApproveIdeasBatchRows(board.db, runId)).toEqual([
    { ref: 'IDEA-001', title: 'A new idea', scope: null, summary: null },
    { ref: 'IDEA-003', title: 'IDEA-003', scope: null, summary: 'Short' },
  ]);
});

test('a sprint without ideas of its own has those of its tasks, the one with the most first', async () => {
  const [a, b] = [await board.add('idea'), await board.add('idea')];
  const epic = await board.add('epic', { originatingIdeaId: b });
  const tasks = [
    await board.add('task', { originatingIdeaId: a }),
    await board.add('task', { parentEpicId: epic }),
    await board.add('task', { parentEpicId: epic }),
    await board.add('task'),
  ];
  for (const task_id of tasks) insertRow(board.db, 'sprint_batch_tasks', { batch_id: 'batch', task_id });
  const runId = insertRun(board.db, { batch_id: 'batch' });
  // Through the epic b has two tasks, while a has one. The task without an idea yields a null id,
  // which is dropped.
  expect(listRunOwnedOrBatchIdeaIds(board.db, runId)).toEqual([b, a]);
  // The query now throws, and that has to come out as an empty list.
  board.db.exec('DROP TABLE sprint_batch_tasks');
  expect(listRunOwnedOrBatchIdeaIds(board.db, runId)).toEqual([]);
});
