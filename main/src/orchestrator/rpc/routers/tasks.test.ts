/*
 * Checks the board's procedures against a real backlog database. A fresh board and a caller are
 * made for each test, so ids, references and versions start anew. The first test follows one idea
 * from its creation through its epic and tasks to its deletion, and its steps build on each other;
 * the others cover refusals and the stream of changes.
 */
import { callTRPCProcedure } from '@trpc/server';
import { beforeEach, expect, test } from 'vitest';
import { eventually } from '../../../../../test/builders';
import { type Backlog, backlog } from '../../../../../test/builders/backlog';
import { createProject } from '../../../database/repositories/projects';
import { createContext } from '../context';
import { tasksRouter } from './tasks';

let board: Backlog;
let tasks: ReturnType<typeof tasksRouter.createCaller>;
beforeEach(() => {
  board = backlog();
  tasks = tasksRouter.createCaller(createContext({ db: board.db }));
});

test('a person works the board', async () => {
  const idea = { projectId: 1, entityType: 'idea', title: 'Search', body: 'Long' } as const;
  const { taskId: ideaId } = await tasks.create(idea);
  const ofIdea = { projectId: 1, originatingIdeaId: ideaId };
  const { taskId: epicId } = await tasks.create({ ...ofIdea, entityType: 'epic', title: 'Search' });
  // Both are started together, yet `Index` has to come first: it is expected as TASK-001 further
  // down.
  const [first, second] = await Promise.all(
    ['Index', 'Page'].map((title) =>
      tasks.create({ ...ofIdea, entityType: 'task', title, parentEpicId: epicId }),
    ),
  );
  const { taskId } = second!;
  const dependency = { projectId: 1, taskId, dependsOnTaskId: first!.taskId };
  expect(await tasks.addDependency(dependency)).toEqual({ taskId, dependsOnTaskId: first!.taskId });
  expect(await tasks.get({ taskId })).toMatchObject({ blockedBy: [{ ref: 'TASK-001' }] });
  expect(await tasks.removeDependency(dependency)).toEqual({ taskId, dependsOnTaskId: first!.taskId });
  // Removing the only dependency makes the task ready again.
  expect(await tasks.get({ taskId })).toMatchObject({ blockedBy: [], readyToWork: true });
  expect(await tasks.decompose({ projectId: 1, ideaId })).toEqual({ taskId: ideaId });

  const stages = await tasks.listStages({ projectId: 1 });
  const done = stages.find(({ label }) => label === 'Done')!;
  // Positions have gaps, so they order the stages but are no index into the list.
  expect(stages.map(({ position }) => position)).toEqual([1, 6, 7, 9, 10]);
  // Adding and removing the dependency left the task at version 1. This move makes it 2, archiving
  // 3 and restoring 4, which is what the later update expects.
  await tasks.move({ projectId: 1, taskId, stageId: done.id, expectedVersion: 1 });
  await tasks.archive({ projectId: 1, taskId, archived: true });
  expect(await tasks.get({ taskId })).toMatchObject({ stage_id: done.id, archived_at: expect.any(String) });
  await tasks.archive({ projectId: 1, taskId, archived: false });
  await tasks.update({ projectId: 1, taskId, summary: 'Short', expectedVersion: 4 });
  // Null clears the summary, whereas an undefined title counts as not given, so `Page` stays.
  await tasks.update({ projectId: 1, taskId, summary: null, title: undefined });
  expect(await tasks.get({ taskId })).toMatchObject({
    stage_id: done.id,
    archived_at: null,
    title: 'Page',
    summary: null,
  });

  const [listed] = await tasks.list({ projectId: null });
  expect(listed).toEqual((await tasks.list({ projectId: 1 }))[0]);
  const [brief] = await tasks.list({ projectId: 1, withoutBodies: true });
  // Only the idea was created with a body, so the brief listing differs from the full one in that
  // single field.
  expect([listed?.body, brief]).toEqual(['Long', { ...listed, body: null }]);
  // One and not three: the tasks name the idea too, but they sit under its epic.
  expect((await tasks.ideaDecomposition({ ideaId }))?.childCount).toBe(1);
  const { deletedIds } = await tasks.delete({ projectId: 1, taskId: ideaId });
  // The idea, its epic and both tasks go together.
  expect(deletedIds).toHaveLength(4);
  expect(await tasks.get({ taskId })).toBeNull();
});

test('what is refused tells its reason', async () => {
  const taskId = await board.add('task');
  const ofTask = { projectId: 1, taskId };
  // The task is at version 1, so a change that expects 9 is refused.
  await expect(tasks.update({ ...ofTask, title: 'x', expectedVersion: 9 })).rejects.toMatchObject({
    code: 'CONFLICT',
    message: expect.stringMatching(/^concurrency: /),
  });
  await expect(tasks.move({ ...ofTask, stageId: board.stage(7) })).rejects.toMatchObject({
    code: 'FORBIDDEN',
  });
  // The cast gets the value past the type checker, so that the schema has to refuse it at run
  // time.
  const unknown = { ...ofTask, category: 'security' } as never;
  await expect(tasks.update(unknown)).rejects.toMatchObject({ code: 'BAD_REQUEST' });
  // None of the three refused changes left a trace, as the version is still 1.
  expect(board.item(taskId)).toMatchObject({ category: 'feature', version: 1 });
  const unwired = tasksRouter.createCaller(createContext());
  await expect(unwired.archive({ ...ofTask, archived: true })).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
  });
});

test.each([
  ['one project', 1, ['of 1', 'also of 1']],
  ['all projects', null, ['of 1', 'of 2', 'also of 1']],
])('the board of %s follows its changes', async (_, projectId, titles) => {
  const other = createProject(board.db, 'Other', '/other');
  const ending = new AbortController();
  // Called by its path and not through a caller, with a signal of the test's own that can end the
  // stream.
  const changes = (await callTRPCProcedure({
    router: tasksRouter,
    path: 'onTaskChanged',
    type: 'subscription',
    ctx: createContext({ db: board.db }),
    getRawInput: async () => ({ projectId }),
    signal: ending.signal,
    batchIndex: 0,
  })) as AsyncGenerator<{ task: { title: string } }>;
  const heard: string[] = [];
  // Runs beside the test and starts before the first change, because an emitter keeps nothing for
  // later listeners.
  const listening = (async () => {
    for await (const { task } of changes) heard.push(task.title);
  })();
  await board.add('task', { title: 'of 1' });
  const create = { actor: 'user', entityType: 'task', title: 'of 2' } as const;
  await board.router.applyChange(other.id, create);
  await board.add('task', { title: 'also of 1' });
  // The last change belongs to project 1, so both cases hear it. Once it is there, `of 2` has had
  // its turn, and its absence for one project is not mere delay.
  await eventually(() => heard.at(-1)).toBe('also of 1');
  ending.abort();
  // Settles only if the abort ends the loop, and would reject here if the abort surfaced as an
  // error.
  await listening;
  expect(heard).toEqual(titles);
});
