/*
 * Adds edges between tasks on a fresh board, one by one through a change and together with a new
 * task, then reads the stored rows. Both tests also try a refused request and check that it left
 * nothing behind.
 */
import { beforeEach, expect, test } from 'vitest';
import { type Backlog, backlog } from '../../../../test/builders/backlog';

let board: Backlog;
beforeEach(() => {
  board = backlog();
});

const wait = (taskId: string, dependsOnTaskId: string) =>
  board.router.applyChange(1, { actor: 'agent:planner', taskId, dependsOnTaskId });

test('tasks wait for each other by ref or id, and never in a circle', async () => {
  const [a, b, c] = [await board.add('task'), await board.add('task'), await board.add('task')];
  const added = await wait('TASK-001', 'TASK-002');
  // Sequence 2, since the creation of the task was its first event.
  expect(added).toMatchObject({ taskId: a, dependsOnTaskId: b, event: { seq: 2 } });
  // The edge stands already, so the answer carries no event.
  expect(await wait(a, b)).toEqual({ taskId: a, dependsOnTaskId: b });
  await wait(b, c);
  // From a the walk reaches b and then c, the very task that would wait.
  await expect(wait(c, a)).rejects.toMatchObject({
    code: 'dependency_cycle',
    message: `adding dependency ${c} -> ${a} would create a cycle`,
  });
  const edges = board.db
    .prepare('SELECT task_id, depends_on_task_id, kind FROM task_dependencies')
    .raw()
    .all();
  expect(edges).toEqual([
    [a, b, 'blocking'],
    [b, c, 'blocking'],
  ]);
  // A new edge leaves the version of the waiting task alone.
  expect(board.item(a).version).toBe(1);
});

test('a new task comes with what it waits for and touches, or not at all', async () => {
  const first = await board.add('task');
  const files = [
    { path: './src/a.ts', ownership: 'owned' },
    { path: 'src\\b.ts', ownership: 'readonly' },
  ] as const;
  const second = await board.add('task', { dependsOn: ['TASK-001'], files });
  expect(board.item(second).blockedBy).toMatchObject([{ taskId: first, ref: 'TASK-001' }]);
  const stored = board.db.prepare('SELECT file_path, ownership FROM task_files WHERE task_id = ?').raw();
  expect(stored.all(second)).toEqual([
    ['src/a.ts', 'owned'],
    ['src/b.ts', 'readonly'],
  ]);

  await expect(board.add('task', { dependsOn: ['TASK-009'] })).rejects.toMatchObject({ code: 'not_found' });
  // The refused third task left no row.
  expect(board.db.prepare('SELECT COUNT(*) FROM tasks').pluck().get()).toBe(2);
});
