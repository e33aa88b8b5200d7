/*
 * Starts the program on a database with one project and works on its board through rpc. A
 * subscription collects the ref of each changed card while an idea, an epic and two tasks are
 * created, each linked to the ones before. Then one task is archived, brought back and updated
 * with an outdated version.
 */
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { eventually, migratedDatabaseService } from '../builders';
import { startApp } from '.';

test('the page hears of every change on the board, and an archived card returns to its stage', async () => {
  const records = migratedDatabaseService();
  const { name: file } = records.getDb();
  const projectId = records.createProject('Shop', '/shop').id;
  records.close();

  const { tasks } = (await startApp({ dataDirectory: dirname(file) })).rpc.halvoran;
  const heard: string[] = [];
  const isListening = new Promise<void>((resolve) => {
    const onData = ({ task }: { task: { ref: string } }) => void heard.push(task.ref);
    tasks.onTaskChanged.subscribe({ projectId }, { onStarted: () => resolve(), onData });
  });
  // A card created before the subscription has started could go unheard.
  await isListening;
  const ofIdea = { projectId, title: 'Search' };
  const { taskId: originatingIdeaId } = await tasks.create.mutate({ ...ofIdea, entityType: 'idea' });
  const epic = { ...ofIdea, entityType: 'epic', originatingIdeaId } as const;
  const { taskId: parentEpicId } = await tasks.create.mutate(epic);
  const task = { ...ofIdea, entityType: 'task', originatingIdeaId, parentEpicId } as const;
  const { taskId } = await tasks.create.mutate(task);
  // The same input again makes a second card, TASK-002, and not an error.
  await tasks.create.mutate(task);
  await eventually(() => heard).toEqual(['IDEA-001', 'EPIC-001', 'TASK-001', 'TASK-002']);

  // Kept from before the archiving, to compare the stage after the return.
  const before = await tasks.get.query({ taskId });
  await tasks.archive.mutate({ projectId, taskId, archived: true });
  await tasks.archive.mutate({ projectId, taskId, archived: false });
  expect(await tasks.get.query({ taskId })).toMatchObject({ stage_id: before?.stage_id, archived_at: null });
  // The card has been archived and restored since its creation, so a caller that still expects
  // version 1 is refused.
  const stale = tasks.update.mutate({ projectId, taskId, title: 'x', expectedVersion: 1 });
  await expect(stale).rejects.toThrow(/^concurrency: /);
});
