/*
 * Drives the backlog wiring against a migrated database, first through its recovery pass and then
 * through its live link to the inbox. The task's stage and the reminder's status are read straight
 * from the tables, so the test sees what was stored.
 */
import { expect, test } from 'vitest';
import { insertRow, insertRun, migratedDatabaseService, recordingLogger } from '../../../test/builders';
import { createAppServices } from '../ipc/services';
import { ReviewItemRouter } from '../orchestrator/reviewItemRouter';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import { createBacklog } from './backlogComposition';

test('a start gives back the tasks of ended runs, and the inbox follows the board from then on', async () => {
  const databaseService = migratedDatabaseService();
  const services = Object.assign(createAppServices(), { databaseService, logger: recordingLogger() });
  const db = databaseService.getDb();
  const projectId = databaseService.createProject('Shop', '/shop').id;
  const { recover, stop } = createBacklog(services);
  // Initialised after createBacklog on purpose of order: the backlog looks this router up only
  // when it has a review item to change.
  ReviewItemRouter.initialize(db);

  const router = TaskChangeRouter.getInstance();
  const task = { actor: 'user', entityType: 'task', title: 'Sign the contract', executor: 'human' } as const;
  const { taskId } = await router.applyChange(projectId, task);
  const stageId = (position: number) => `stage-board-${projectId}-default-${position}`;
  // The task is put on position 7 while its only run has failed. The recovery pass has to bring it
  // back to position 6.
  await router.applyChange(projectId, { actor: 'orchestrator', taskId, stageId: stageId(7) });
  insertRun(db, { task_id: taskId, status: 'failed' });
  await recover?.backlog?.();
  expect(db.prepare('SELECT stage_id FROM tasks').pluck().get()).toBe(stageId(6));

  const reminder = { id: 'rvw', project_id: projectId, kind: 'human_task', title: 'Sign' };
  // The source carries the task's id, which is what links the reminder to the task.
  insertRow(db, 'review_items', { ...reminder, source: `human-task:${taskId}` });
  await router.applyChange(projectId, { actor: 'user', taskId, stageId: stageId(9) });
  // The move to position 9 does not wait for the inbox, so the status is read only after the
  // project's writes have settled.
  await ReviewItemRouter.getInstance().awaitProjectWritesSettled(projectId);
  expect(db.prepare('SELECT status FROM review_items').pluck().get()).toBe('resolved');
  await stop?.();
});
