/*
 * Checks the store against a real migrated database, through the same index that the rest of the
 * program can import. Tests that need a project start from one that has already opted in, write
 * through the store's functions and read back through them. Where a damaged or foreign state is
 * needed, they write to the tables directly, because the store's own functions wouldn't produce
 * it. Much of what is checked is what must survive: progress, the clock's stamp, and conflicts
 * that exist nowhere else.
 */
import type Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import type { ConflictRecord } from '../../../../../shared/types/remoteSyncWire';
import { insertRow, migratedDatabase, projectWithSession } from '../../../../../test/builders';
import * as store from '.';

/**
 * Each call makes a new database, so no test sees the rows of another. The remote id and
 * fingerprint given here are the ones that the first test expects to find again.
 */
function syncedProject(): { db: Database.Database; projectId: number } {
  const db = migratedDatabase();
  const { project } = projectWithSession(db);
  store.optIn(db, project.id, 'remote', 'host/app');
  return { db, projectId: project.id };
}

/**
 * The overrides come last and win over the defaults. The seq matters only for conflicts of the
 * service: those filed here are stored without one, so the 0 passed for them is a filler.
 */
function record(id: string, seq: number, more: Partial<ConflictRecord> = {}): ConflictRecord {
  const side = { value: null, device: null, hlc: null };
  const about = { entityId: 'x', entityRef: null, entityTitle: null, kind: 'field', field: 'title' } as const;
  const times = { createdAt: 1, resolvedAt: null, resolution: null };
  return {
    id,
    projectId: 'remote',
    ...about,
    current: side,
    other: side,
    extra: null,
    seq,
    ...times,
    ...more,
  };
}

test('a project that takes part already keeps how far it is, and leaves only conflicts behind that nobody else has', () => {
  const { db, projectId } = syncedProject();
  store.updateProject(db, projectId, { status: 'active', cursor: 7, resetNextPull: true, epoch: '3' });
  // Both nulls must leave the stored remote id and fingerprint standing, along with the progress
  // written just before.
  store.optIn(db, projectId, null, null);
  const kept = {
    remoteProjectId: 'remote',
    fingerprint: 'host/app',
    status: 'active',
    cursor: 7,
    epoch: '3',
  };
  expect(store.getProject(db, projectId)).toMatchObject({ ...kept, resetNextPull: true });
  // Three conflicts, of which opting out may remove only the first. It has a number from the
  // service, while the other two are open and have none.
  store.upsertServerConflict(db, projectId, record('c', 1));
  store.putClientConflict(db, projectId, record('unsent', 0));
  store.putClientConflict(db, projectId, record('too large', 0));
  store.keepConflictHere(db, 'too large');
  store.freezeBatch(db, projectId, { batchId: 'b', ops: [] });
  store.optOut(db, projectId);
  expect(store.getProject(db, projectId)).toBeNull();
  expect([store.getFrozenBatch(db, projectId), store.getConflict(db, 'c')]).toEqual([null, null]);
  // Both of the others survive, but only one still waits for upload. The one that is too large has
  // to be fetched by its id.
  expect(store.listPendingUploads(db, projectId)).toMatchObject([{ id: 'unsent' }]);
  expect(store.getConflict(db, 'too large')).not.toBeNull();
});

test('the log keeps its newest 200 lines and survives a damaged text', () => {
  const { db, projectId } = syncedProject();
  for (let line = 1; line <= 201; line++) store.appendLog(db, projectId, `line ${line}`);
  const lines = store.readLog(db, projectId);
  expect([lines.length, lines[0]?.endsWith(' line 2'), lines.at(-1)?.endsWith(' line 201')]).toEqual([
    200,
    true,
    true,
  ]);
  // The next append has to treat this as an empty log, which leaves exactly the one new line.
  db.exec("UPDATE remote_sync_projects SET log_json = 'no json'");
  store.appendLog(db, projectId, 'anew');
  expect(store.readLog(db, projectId)).toHaveLength(1);
});

test('another device keeps the stamp of the clock', () => {
  const { db } = syncedProject();
  const device = { accountId: 'a', deviceId: 'one', deviceCode: 'ONE', active: true };
  store.putDevice(db, device);
  store.setLastHlc(db, 'stamp');
  store.putDevice(db, { ...device, deviceId: 'two' });
  expect(store.getDevice(db)).toEqual({ ...device, deviceId: 'two', lastHlc: 'stamp' });
});

test('a deletion that waits is kept apart from the fields that wait', () => {
  const { db, projectId } = syncedProject();
  const about = { entityType: 'task', entityId: 't', projectId, ref: 'TASK-1', version: 1 } as const;
  // The waiting field and the waiting deletion are stored in the same JSON column. Reading back an
  // equal state shows that the deletion's key doesn't turn up among the fields.
  const inbox = { title: { value: 'new', v: 2, hlc: 'h', reason: 'pending' as const } };
  const state = { ...about, base: {}, dirty: {}, inbox, pendingDelete: { reason: 'deferred' as const } };
  store.putEntity(db, state);
  expect(store.listWaiting(db, projectId)).toMatchObject([{ entityId: 't', isLeaving: true }]);
  expect(store.getEntity(db, 'task', 't')).toEqual(state);
  // The row is still marked as deleted, but the reason is lost with the inbox, so 'pending' takes
  // its place. A base that is a list reads as an empty one.
  db.exec(`UPDATE remote_sync_entities SET inbox_json = '{}', base_json = '[]'`);
  expect(store.getEntity(db, 'task', 't')).toEqual({
    ...state,
    inbox: {},
    pendingDelete: { reason: 'pending' },
  });
  // With no field and no deletion left, the entity no longer counts as waiting.
  store.putEntity(db, { ...state, inbox: {}, pendingDelete: null });
  expect(store.listWaiting(db, projectId)).toEqual([]);
});

test("the service's newer word on a conflict counts, and one filed here waits to be sent", () => {
  const { db, projectId } = syncedProject();
  const titles = () =>
    store.listConflictRows(db, projectId, { open: true }).map((row) => row.record.entityTitle);
  // The same number twice: the second title must not replace the first. The two calls for the
  // conflict filed here show the same for an id that is already known.
  store.upsertServerConflict(db, projectId, record('a', 5, { entityTitle: 'five' }));
  store.upsertServerConflict(db, projectId, record('a', 5, { entityTitle: 'five again' }));
  store.putClientConflict(db, projectId, record('b', 0, { entityTitle: 'mine' }));
  store.putClientConflict(db, projectId, record('b', 0, { entityTitle: 'mine again' }));
  expect(titles()).toEqual(['five', 'mine']);
  expect(store.listPendingUploads(db, projectId).map(({ id }) => id)).toEqual(['b']);
  // The 1 is lower than the 5 of the other conflict, but only the row's own number is compared,
  // and it has none yet. The new title arrives and the upload is done with.
  store.upsertServerConflict(db, projectId, record('b', 1, { entityTitle: 'told' }));
  expect([titles(), store.listPendingUploads(db, projectId)]).toEqual([['five', 'told'], []]);
  store.setPendingResolution(db, 'a', 'use_other');
  store.closeConflictLocally(db, 'a', 'use_other');
  // From 0 on, so whatever has been closed is included.
  const resolved = store.listConflictRows(db, projectId, { open: false, resolvedSince: 0 });
  expect(resolved).toMatchObject([{ record: { resolution: 'use_other' }, pendingResolution: null }]);
});

test('a conflict about something deleted still knows what it was', () => {
  const { db, projectId } = syncedProject();
  // The test adds no epic 'x' to the backlog, only its tombstone, so that is where the type has to
  // come from. The id is the one that the record helper uses.
  insertRow(db, 'remote_sync_tombstones', {
    ...{ entity_type: 'epic', entity_id: 'x', project_id: projectId, ref: 'EPIC-1' },
    deleted_at: '2027-01-01T00:00:00.000Z',
  });
  store.putClientConflict(db, projectId, record('c', 0));
  expect(store.getConflict(db, 'c')).toMatchObject({ entityType: 'epic', projectId });
});

test('a damaged hold counts as an empty one', () => {
  // One flaw in each part: a text among the times, a number given as text, and a 1 in place of
  // true. Only the two proper times remain.
  const json = '{"window":[1,"2",3],"held":"5","approveNext":1}';
  expect(store.parseDeleteHold(json)).toEqual({ window: [1, 3], held: 0, approveNext: false });
  expect(store.parseDeleteHold('{')).toEqual({ window: [], held: 0, approveNext: false });
});
