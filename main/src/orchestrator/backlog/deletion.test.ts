/*
 * Runs deletions through the backlog's router on a fresh board for each test and checks what is
 * left in the tables, what listeners hear and which runs are reaped. The first two tests delete by
 * request, alone or with a family below. The last two delete what a run created, before and after
 * its plan is approved. Listeners and the review inbox are shared by the process, so a test that
 * subscribes has to unsubscribe.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { TaskChangedEvent } from '../../../../shared/types/backlog';
import { insertRow, insertRun } from '../../../../test/builders';
import { type Backlog, backlog } from '../../../../test/builders/backlog';
import { ReviewItemRouter } from '../reviewItemRouter';
import { TASK_ALL_CHANNEL, taskChangeEvents } from '../taskChangeRouter';

/**
 * The child hangs on both the epic and the idea, the direct task on the idea alone.
 */
interface Family {
  idea: string;
  epic: string;
  child: string;
  direct: string;
}

/**
 * The order of creation matters: tasks below an idea are collected by rowid, so the child is
 * deleted ahead of the direct task.
 */
async function addFamily(board: Backlog): Promise<Family> {
  const idea = await board.add('idea');
  const epic = await board.add('epic', { originatingIdeaId: idea });
  const child = await board.add('task', { originatingIdeaId: idea, parentEpicId: epic });
  const direct = await board.add('task', { originatingIdeaId: idea });
  return { idea, epic, child, direct };
}

/**
 * A union promises no order, so the tests compare lengths or sorted lists.
 */
const remaining = ({ db }: Backlog) =>
  db.prepare('SELECT id FROM ideas UNION SELECT id FROM epics UNION SELECT id FROM tasks').pluck().all();

test('an idea goes with everything below it, once nobody works on it', async () => {
  const board = backlog();
  const { idea, epic, child, direct } = await addFamily(board);
  // Without this row the count of zero at the end would hold even if components were left behind.
  insertRow(board.db, 'idea_components', {
    idea_id: idea,
    project_id: 1,
    component: 'epics',
    state: 'complete',
    source: 'flow',
    created_at: '',
    updated_at: '',
  });
  // The run works on the child, two levels below the idea, and still has to block the deletion of
  // the idea.
  const runId = insertRun(board.db, { task_id: child });
  const asked = { actor: 'user', taskId: idea };
  await expect(board.router.applyDelete(1, asked)).rejects.toMatchObject({ code: 'active_runs' });
  // All four are still there, because the whole family is checked before the first row goes.
  expect(remaining(board)).toHaveLength(4);

  board.db.prepare(`UPDATE workflow_runs SET status = 'completed' WHERE id = ?`).run(runId);
  const heard: TaskChangedEvent[] = [];
  const keep = (event: TaskChangedEvent) => void heard.push(event);
  taskChangeEvents.on(TASK_ALL_CHANNEL, keep);
  // The emitter outlives the test, so a listener left on it would hear the changes of later ones.
  onTestFinished(() => void taskChangeEvents.off(TASK_ALL_CHANNEL, keep));
  const answer = await board.router.applyDelete(1, asked);
  expect(answer).toEqual({ taskId: idea, deletedIds: [child, direct, epic, idea] });
  // Each item is read before any row goes. That is why the child still names its epic although the
  // epic is deleted too.
  expect(heard.map(({ action, task }) => [action, task.id, task.parent_epic_id])).toEqual([
    ['deleted', child, epic],
    ['deleted', direct, null],
    ['deleted', epic, null],
    ['deleted', idea, null],
  ]);
  expect(remaining(board)).toEqual([]);
  for (const table of ['entity_events', 'idea_components'])
    expect(board.db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get()).toBe(0);
});

test('what pointed at a deleted entity is settled, and what its ended runs produced is removed', async () => {
  const reaped: string[] = [];
  const board = backlog({
    // The instance is looked up at the time of the call, so the inbox may be initialized after the
    // board is built.
    dismissReviewItem: (projectId, change) =>
      ReviewItemRouter.getInstance().applyReviewItem(projectId, change),
    reapArtifactsOfRun: async (_, runId) => {
      reaped.push(runId);
      // The failure comes after the run is noted. The deletion below is awaited without a catch,
      // so it has to succeed in spite of it.
      throw new Error('the folder is busy');
    },
  });
  const inbox = ReviewItemRouter.initialize(board.db);
  const { child, direct } = await addFamily(board);
  const about = { op: 'create', actor: 'agent:executor', kind: 'finding', entityType: 'task' } as const;
  await inbox.applyReviewItem(1, { ...about, title: 'Gone with it', entityId: child });
  await inbox.applyReviewItem(1, { ...about, title: 'Of another', entityId: direct });

  insertRow(board.db, 'sprint_batches', { id: 'batch', project_id: 1 });
  insertRow(board.db, 'sprint_batch_tasks', { batch_id: 'batch', task_id: child });
  // The second run names no task and is tied to the child through the batch alone.
  const ended = [
    insertRun(board.db, { task_id: child, status: 'failed' }),
    insertRun(board.db, { batch_id: 'batch', status: 'completed' }),
  ];
  // A running run does not stop the orchestrator, unlike the user in the test above, and it is
  // missing from the reaped ones.
  insertRun(board.db, { task_id: child, status: 'running' });
  await board.router.applyDelete(1, { actor: 'orchestrator', taskId: child });
  expect(reaped.sort()).toEqual(ended.sort());
  expect(
    board.db.prepare('SELECT title, status, resolution FROM review_items ORDER BY title').raw().all(),
  ).toEqual([
    ['Gone with it', 'dismissed', 'entity deleted'],
    ['Of another', 'pending', null],
  ]);

  // Emptied in place, because the callback holds on to this same array.
  reaped.length = 0;
  const ofDirect = insertRun(board.db, { task_id: direct, status: 'completed' });
  // Moving a task to this stage reaps its completed run as well, without any deletion.
  await board.router.applyChange(1, { actor: 'user', taskId: direct, stageId: board.stage(10) });
  expect(reaped).toEqual([ofDirect]);
});

test('a rejected plan leaves no drafts, and takes nothing else along', async () => {
  const board = backlog();
  const planner = insertRun(board.db, { workflow: 'planner' });
  const sprint = insertRun(board.db, { workflow: 'sprint' });
  const idea = await board.add('idea', { runId: planner });
  const drafted = { runId: planner, originatingIdeaId: idea };
  const epic = await board.add('epic', drafted);
  const draft = await board.add('task', { ...drafted, parentEpicId: epic });
  await board.add('task', drafted);
  // This epic gets one draft and one task from another run, and the second of these is what keeps
  // it.
  const sharedEpic = await board.add('epic', drafted);
  await board.add('task', { ...drafted, parentEpicId: sharedEpic });
  const visible = await board.add('task', { runId: sprint, parentEpicId: sharedEpic });
  expect([epic, draft, visible].map((id) => board.item(id).approved_at)).toEqual([
    null,
    null,
    expect.any(String),
  ]);

  await board.router.deleteRunCreatedEntities(1, sprint);
  // Five drafts, the idea and the visible task make seven. The sprint's own task was approved on
  // creation, so nothing goes.
  expect(remaining(board)).toHaveLength(7);
  await board.router.deleteRunCreatedEntities(1, planner);
  // Four drafts go: the first epic, its task, the task directly under the idea and the one under
  // the shared epic.
  expect(remaining(board).sort()).toEqual([idea, sharedEpic, visible].sort());
});

test('an approved plan shows its drafts, and what its run creates afterwards', async () => {
  const board = backlog();
  const runId = insertRun(board.db, { workflow: 'planner' });
  const draft = await board.add('epic', { runId });
  // Approval is read from the run when an entity is created, so this has to come before the later
  // epic is added.
  board.db.prepare(`UPDATE workflow_runs SET plan_approved_at = '2026-01-01T00:00:00.000Z'`).run();
  await board.router.applyChange(1, {
    actor: 'orchestrator',
    taskId: draft,
    approved: true,
    kind: 'plan-approved',
  });
  const later = await board.add('epic', { runId });
  for (const id of [draft, later]) expect(board.item(id).approved_at).toMatch(/^\d{4}.*Z$/);
  // Both epics have an approval time by now, so the same call that clears a rejected plan removes
  // neither.
  await board.router.deleteRunCreatedEntities(1, runId);
  expect(remaining(board)).toHaveLength(2);
});
