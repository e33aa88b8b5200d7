import { beforeEach, expect, test } from 'vitest';
import type { ConflictRecord } from '../../../../shared/types/remoteSyncWire';
import { type Backlog, backlog } from '../../../../test/builders/backlog';
import { type ConflictDeps, listConflictViews, resolveConflict } from './conflicts';
import { optIn, putClientConflict } from './store';

let board: Backlog;
let deps: ConflictDeps;
beforeEach(() => {
  board = backlog();
  optIn(board.db, 1, 'remote', null);
  const { db, router } = board;
  deps = {
    db,
    router,
    deviceId: 'here',
    deviceName: (id) => (id === 'there' ? 'Laptop' : null),
    now: Date.now,
  };
});

const side = (value: unknown, device: string | null = null) => ({ value, device, hlc: null });

function file(record: Partial<ConflictRecord>): void {
  putClientConflict(board.db, 1, {
    ...{ id: 'c', projectId: '', entityId: 'gone', entityRef: 'TASK-001', entityTitle: null, kind: 'field' },
    ...{ field: null, current: side(null), other: side(null), extra: null, createdAt: 1, seq: 0 },
    ...{ resolvedAt: null, resolution: null },
    ...record,
  });
}

const open = () => listConflictViews(deps, 1, 'open');

test('two texts stand side by side, and either or both can be kept', async () => {
  const task = await board.add('task', { body: 'mine' });
  file({ entityId: task, field: 'body', current: side('mine', 'here'), other: side('theirs', 'there') });
  expect(open()).toMatchObject([
    {
      entityType: 'task',
      current: { value: 'mine', device: 'this computer' },
      other: { value: 'theirs', device: 'Laptop' },
      changedSince: false,
      actions: ['keep', 'use_other', 'merge'],
    },
  ]);
  expect(await resolveConflict(deps, 'c', { kind: 'merge' })).toEqual({ ok: true, projectId: 1 });
  expect(board.item(task).body).toBe('mine\n\n---\n\ntheirs');
  expect(open()).toMatchObject([{ pendingResolution: 'merged', changedSince: true }]);
  await resolveConflict(deps, 'c', { kind: 'use_other' }); // it was decided already
  expect(board.item(task).body).toContain('mine');
});

test('both texts together hold what somebody has written since', async () => {
  const task = await board.add('task', { body: 'mine' });
  file({ entityId: task, field: 'body', current: side('mine', 'here'), other: side('theirs', 'there') });
  await board.router.applyChange(1, { actor: 'user', taskId: task, fields: { body: 'mine, and more' } });
  await resolveConflict(deps, 'c', { kind: 'merge' });
  expect(board.item(task).body).toBe('mine, and more\n\n---\n\ntheirs');
});

test('what was deleted elsewhere while it was edited here can be made again', async () => {
  const lost = { title: 'Much work', priority: 'P1', executor: 'agent', sort_order: 'damaged' };
  file({ kind: 'delete_vs_edit', other: side(lost) });
  expect(open()).toMatchObject([{ entityType: 'task', actions: ['keep', 'recreate'] }]);
  await resolveConflict(deps, 'c', { kind: 'recreate' });
  const made = board.db.prepare('SELECT title, priority, body FROM tasks').get();
  expect(made).toEqual({ title: 'Much work', priority: 'P1', body: 'Recreated from TASK-001' });
});

test('orphans move under another epic, and only under one', async () => {
  const [task, epic] = [await board.add('task'), await board.add('epic')];
  file({ kind: 'orphaned', extra: { children: [{ id: task, ref: 'TASK-001', type: 'task' }] } });
  expect(await resolveConflict(deps, 'c', { kind: 'move', parentId: task })).toMatchObject({ ok: false });
  expect(await resolveConflict(deps, 'c', { kind: 'move', parentId: epic })).toMatchObject({ ok: true });
  expect(board.item(task).parent_epic_id).toBe(epic);
});

test('of two dependencies the dropped one can come back in place of the other', async () => {
  const [a, b] = [await board.add('task'), await board.add('task')];
  await board.router.applyChange(1, { actor: 'user', taskId: a, dependsOn: [b] });
  const edge = (taskId: string, dependsOnId: string) => ({ taskId, dependsOnId });
  file({ kind: 'dependency_edge', entityId: b, extra: { removedEdge: edge(b, a), keptEdge: edge(a, b) } });
  expect(await resolveConflict(deps, 'c', { kind: 'swap' })).toMatchObject({ ok: true });
  expect([board.item(a).blockedBy, board.item(b).blockedBy]).toMatchObject([[], [{ taskId: a }]]);
});

test.each([
  ['unknown', { kind: 'keep' }, 'That conflict is already resolved'],
  ['c', { kind: 'swap' }, '“swap” does not apply to this conflict'],
] as const)('a decision that is none changes nothing (%s)', async (id, action, message) => {
  const task = await board.add('task');
  file({ entityId: task, field: 'approved_at' });
  expect(open()).toMatchObject([{ actions: ['keep'] }]);
  expect(await resolveConflict(deps, id, action)).toEqual({ ok: false, message });
  expect(open()).toMatchObject([{ pendingResolution: null }]);
});
