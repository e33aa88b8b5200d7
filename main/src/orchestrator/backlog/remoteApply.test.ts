/*
 * Sends changes as another computer or an issue tracker would and checks what the board accepts of
 * them. Each test starts from a new board with one task at version 1, on which the later version
 * numbers build. Malformed changes come first, then stamps and dependencies, then the work under
 * way that holds back archiving and deleting, and finally renamed refs. Refusals are told apart by
 * their code, and in places by their message, because one code can have several reasons.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import { insertRow, insertRun, projectWithSession } from '../../../../test/builders';
import { type Backlog, backlog } from '../../../../test/builders/backlog';
import { resolveBacklogRef } from '../backlogReadModel';
import type { TaskChange } from '../taskChangeRouter';

let board: Backlog;
let task: string;
beforeEach(async () => {
  board = backlog();
  task = await board.add('task');
});

/**
 * The parameter is a plain object, and the cast takes incomplete changes past the type checker to
 * the checks at run time.
 */
const remote = (change: object) =>
  board.router.applyChange(1, { actor: 'halvoran-remote', ...change } as TaskChange);
const creation = { id: 'tsk_far', ref: 'TASK-HOM-001', createdAt: '2026-01-01T00:00:00.000Z' };

describe('a change that only looks like one of another computer is refused', () => {
  // The rows hold functions because the table is built before `beforeEach` has made a task, so its
  // id can only be passed in later.
  test.each<[string, (taskId: string) => object]>([
    ['a new entity without its identity', () => ({ entityType: 'task', title: 'x' })],
    ['a change for a run', (taskId) => ({ taskId, runId: 'run', expectedVersion: 1 })],
    ['an update of no version', (taskId) => ({ taskId, fields: { title: 'x' } })],
    ['archiving without a time', (taskId) => ({ taskId, expectedVersion: 1, archived: true })],
    ['approval without a time', (taskId) => ({ taskId, expectedVersion: 1, approved: true })],
    ['another ref', (taskId) => ({ taskId, expectedVersion: 1, remote: { ref: 'TASK-9' } })],
    ['a single dependency', (taskId) => ({ taskId, dependsOnTaskId: taskId })],
    ['a user with foreign stamps', (taskId) => ({ actor: 'user', taskId, remote: { approvedAt: null } })],
  ])('%s', async (_, change) => {
    await expect(remote(change(task))).rejects.toMatchObject({ code: 'remote_only' });
    expect(board.item(task).version).toBe(1);
  });

  test('a deletion that does not say what becomes of the children', async () => {
    const request = { actor: 'halvoran-remote', taskId: task };
    await expect(board.router.applyDelete(1, request)).rejects.toMatchObject({ code: 'remote_only' });
  });
});

test('stamps, identity and dependencies arrive as the other computer has them', async () => {
  await remote({ entityType: 'task', title: 'From afar', remote: { ...creation, approvedAt: null } });
  const stamp = '2026-02-02T00:00:00.000Z';
  await remote({ taskId: 'tsk_far', expectedVersion: 1, remote: { approvedAt: stamp } });
  expect(board.item('tsk_far')).toMatchObject({
    ref: creation.ref,
    created_at: creation.createdAt,
    approved_at: stamp,
  });
  // Null clears the stamp and counts as a change of its own: creation is version 1, approval 2 and
  // this 3.
  await remote({ taskId: 'tsk_far', expectedVersion: 2, remote: { approvedAt: null } });
  expect(board.item('tsk_far')).toMatchObject({ approved_at: null, version: 3 });

  const third = await board.add('task');
  const dependsOn = (...ids: string[]) => ({
    dependsOn: ids.map((taskId) => ({ taskId, kind: 'blocking' })),
  });
  await remote({ taskId: task, expectedVersion: 1, remote: dependsOn('tsk_far', third) });
  // The list replaces the former one, so `tsk_far` drops out. Both calls name version 1 and pass,
  // because dependencies alone do not raise the task's version.
  await remote({ taskId: task, expectedVersion: 1, remote: dependsOn(third) });
  expect(board.item(task).blockedBy).toMatchObject([{ taskId: third }]);
  // `task` already depends on `third`, so the second entry closes a circle. The first would be
  // valid alone, yet it is not kept either.
  const circle = { taskId: third, expectedVersion: 1, remote: dependsOn('tsk_far', task) };
  await expect(remote(circle)).rejects.toMatchObject({ code: 'dependency_cycle' });
  expect(board.item(third).blockedBy).toEqual([]);
});

test.each(['halvoran-remote', 'linear'])('%s archives nothing that is at work here', async (actor) => {
  const idea = await board.add('idea');
  const runId = insertRun(board.db, { seed_idea_id: idea });
  // The tracker archives with a flag. Another computer has to send the time instead, along with
  // the version it built on, which is read afresh for each call.
  const archive = (archivedAt: string | null) =>
    actor === 'linear'
      ? board.router.applyChange(1, { actor, taskId: idea, archived: archivedAt !== null })
      : remote({ taskId: idea, expectedVersion: board.item(idea).version, remote: { archivedAt } });
  const held = { code: 'active_runs' };
  await expect(archive('2026-01-01')).rejects.toMatchObject({
    ...held,
    message: `idea ${idea} is tied to an active run`,
  });
  // With the run ended, only the review item added next can hold the idea.
  board.db.exec(`UPDATE workflow_runs SET status = 'completed'`);

  const item = { id: 'rvw', project_id: 1, kind: 'decision', title: '', blocking: 1 };
  insertRow(board.db, 'review_items', { ...item, entity_type: 'idea', entity_id: idea });
  await expect(archive('2026-01-01')).rejects.toMatchObject({
    ...held,
    message: `idea ${idea} has a pending blocking review item`,
  });
  board.db.exec(`UPDATE review_items SET status = 'resolved'`);
  await archive('2026-01-01');
  expect(board.item(idea).archived_at).not.toBeNull();
  // The run is live again, but only retiring an entity has to wait for it, so the restore goes
  // through.
  board.db.prepare(`UPDATE workflow_runs SET status = 'running' WHERE id = ?`).run(runId);
  await archive(null);
  expect(board.item(idea).archived_at).toBeNull();
});

test('what a chat has written is held only while its agent is at it', async () => {
  const runId = insertRun(board.db, { workflow: QUICK_WORKFLOW_NAME });
  const idea = await board.add('idea', { runId });
  const { session } = projectWithSession(board.db);
  const setStatus = board.db.prepare('UPDATE sessions SET chat_run_id = ?, status = ? WHERE id = ?');
  const archive = () => board.router.applyChange(1, { actor: 'linear', taskId: idea, archived: true });
  setStatus.run(runId, 'running', session.id);
  await expect(archive()).rejects.toMatchObject({ code: 'active_runs' });
  // The run itself has not ended, only the session's turn, and for a chat's run that is what
  // counts.
  setStatus.run(runId, 'stopped', session.id);
  await archive();
  expect(board.item(idea).archived_at).not.toBeNull();
});

test('a deletion on another computer takes only the entity, and waits for whoever wrote it', async () => {
  const idea = await board.add('idea');
  // Creating the epic in the name of a live run records that run as its writer, which is enough to
  // hold back the deletion below.
  const epic = await board.add('epic', { originatingIdeaId: idea, runId: insertRun(board.db) });
  const child = await board.add('task', { parentEpicId: epic, originatingIdeaId: idea });
  const request = { actor: 'halvoran-remote', taskId: epic, remote: { detachChildren: true } };
  await expect(board.router.applyDelete(1, request)).rejects.toMatchObject({
    message: `epic ${epic} was written by an active run`,
  });
  board.db.exec(`UPDATE workflow_runs SET status = 'completed'`);
  expect(await board.router.applyDelete(1, request)).toEqual({ taskId: epic, deletedIds: [epic] });
  expect(board.item(child)).toMatchObject({ parent_epic_id: null, originating_idea_id: idea, version: 2 });
});

test('two entities may swap their refs, and are still found by the old ones', async () => {
  const other = await board.add('task');
  const rename = (entityId: string, newRef: string) => ({ entityType: 'task', entityId, newRef }) as const;
  // Each new ref is still held by the other entity, which is allowed only because both are renamed
  // in the same batch.
  const swap = [rename(task, 'TASK-002'), rename(other, 'TASK-001')];
  await board.router.applyRemoteRefRenames(1, swap, { recordAliases: true });
  expect(board.item(task)).toMatchObject({ ref: 'TASK-002', version: 2 });
  expect(board.item(other)).toMatchObject({ ref: 'TASK-001', version: 2 });
  // Fails on its own: `other` now holds TASK-001 and is not part of this batch.
  const taken = board.router.applyRemoteRefRenames(1, [rename(task, 'TASK-001')]);
  await expect(taken).rejects.toMatchObject({ code: 'ref_conflict' });

  await board.router.applyRemoteRefRenames(1, [rename(task, 'TASK-HOM-002')], { recordAliases: true });
  // The swap recorded TASK-002 as an old ref of `other`, and the last rename recorded it for
  // `task`; the later one wins.
  expect(resolveBacklogRef(board.db, 1, 'TASK-002')).toBe(task);
  // TASK-001 is an old ref of `task` as well, but the entity that bears it now goes first.
  expect(resolveBacklogRef(board.db, 1, 'TASK-001')).toBe(other);
});
