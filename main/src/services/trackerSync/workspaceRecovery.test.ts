/*
 * Runs the tracker sync service against a beads workspace that is swapped, renamed or left alone
 * under a live connection. The first test walks one adoption from queued write to held-back issue,
 * and its steps build on each other, so their order matters. The other two cover the cases where
 * adoption is refused.
 */
import { expect, test } from 'vitest';
import { beadsProject } from '../../../../test/builders/beadsProject';
import { trackerConnection } from '../../../../test/builders/trackerConnection';
import { getLinkByExternal, listUnresolvedOutbox } from './store';

test('a new workspace takes the items whose issues are provably in it, and asks about the rest', async () => {
  const given = await beadsProject((workspace) => workspace.file('Imported'));
  const { db, router, projectId, workspace, service, connectionId, settled, titles, findings } = given;
  const filed = await given.add('idea', { title: 'Filed' });
  await given.add('idea', { title: 'Filed and kept' });
  await service.syncNow(connectionId);
  // Taken before the swap because its metadata is the only thing that later proves a new issue to
  // be this item's.
  const kept = workspace.issue('fer-3');
  const { entity_id: importedId } = getLinkByExternal(db, connectionId, 'fer-1')!;
  // Queues a state write that stays unsent, so that the adoption has something to cancel.
  await router.applyChange(projectId, { actor: 'user', taskId: importedId, stageId: given.stage(9) });
  expect(listUnresolvedOutbox(db, connectionId)).toHaveLength(1);
  const refused = service.adoptNewWorkspace(connectionId);
  await expect(refused).rejects.toThrow('the workspace matches what this connection is bound to.');

  // Ids start again at fer-1, so Imported is fer-1 as before, while fer-2 and fer-3 now name
  // unrelated issues. The kept issue comes back as fer-4 with its old metadata.
  workspace.replace();
  for (const title of ['Imported', 'Another with an old id', 'New']) workspace.file(title);
  workspace.file('Filed and kept', '--metadata', JSON.stringify(kept.metadata));
  expect(await service.probeRecovery(connectionId)).toMatchObject({ recovery: 'replaced', probeError: null });
  const { newConnectionId, ...counts } = await service.adoptNewWorkspace(connectionId);
  // Relinked are fer-1, by the import marker, and fer-4, by its key. Only fer-2 is doubtful: fer-3
  // also carries an old id, but the item that had it was already found in fer-4.
  expect(counts).toEqual({ relinked: 2, ambiguous: 1, cancelledWrites: 1 });
  await settled(newConnectionId);
  await service.syncNow(newConnectionId);

  expect(titles()).toEqual(['Filed', 'Filed and kept', 'Imported', 'New']);
  // The cancelled write must not reach the new fer-1.
  expect(workspace.issue('fer-1').status).toBe('open');
  expect(getLinkByExternal(db, newConnectionId, 'fer-1')).toMatchObject({ entity_id: importedId });
  expect(getLinkByExternal(db, newConnectionId, 'fer-2')).toBeNull();
  expect(findings()).toEqual([
    'Tracker write cancelled — update_state on fer-1',
    'Tracker sync re-linked fer-1 in the adopted workspace',
    'Tracker sync re-linked fer-4 in the adopted workspace',
    "Confirm whether fer-2 is still this item's issue",
  ]);
  expect(service.connections(projectId)).toMatchObject([{ id: newConnectionId, pushTarget: true }]);

  // With the item gone that fer-2 was held back for, the next sync imports that issue as new.
  await router.applyDelete(projectId, { actor: 'user', taskId: filed });
  await service.syncNow(newConnectionId);
  expect(titles()).toEqual(['Another with an old id', 'Filed and kept', 'Imported', 'New']);
  await expect(service.adoptNewWorkspace(connectionId)).rejects.toMatchObject({
    code: 'tracker_not_replaced',
  });
});

test('a workspace whose issues were renamed keeps its items once it is connected again', async () => {
  const given = await beadsProject((workspace) => workspace.file('Imported'));
  const { db, projectId, workspace, service, connect, connectionId, titles } = given;
  // The database stays the same and only the issue prefix changes, so the old ids no longer
  // resolve although the items still belong to their issues.
  workspace.rename('ship');
  expect((await service.syncNow(connectionId)).error).toContain('is gone from');
  expect(service.connections(projectId)).toMatchObject([{ status: 'paused', isKeyRefused: true }]);
  const refused = service.adoptNewWorkspace(connectionId);
  await expect(refused).rejects.toThrow('the issue prefix is now ship, not fer. Disconnect it');
  service.disconnect(connectionId);
  // Connecting again revives the same connection row, and its link now reads ship-1 instead of
  // fer-1.
  expect(await connect()).toBe(connectionId);
  expect(titles()).toEqual(['Imported']);
  expect(getLinkByExternal(db, connectionId, 'ship-1')).toMatchObject({ orphaned_at: null });
});

test('only a workspace on this computer can be replaced', async () => {
  const { service, db, projectId } = await beadsProject();
  const { id } = trackerConnection({ db, projectId });
  await expect(service.probeRecovery(id)).rejects.toMatchObject({ code: 'tracker_recovery_unavailable' });
  await expect(service.adoptNewWorkspace('none')).rejects.toMatchObject({
    code: 'tracker_connection_not_found',
  });
});
