import { expect, onTestFinished, test } from 'vitest';
import type { ConnectPayload } from '../../../../shared/types/trackerSync';
import { backlog, eventually, recordingLogger } from '../../../../test/builders';
import { trackerConnection } from '../../../../test/builders/trackerConnection';
import { BeadsWorkspace, bdExec } from '../../../../test/stand-ins/beadsWorkspace';
import { ReviewItemRouter } from '../../orchestrator/reviewItemRouter';
import { BeadsAdapter } from './beadsAdapter';
import { getConnection, getLinkByExternal, listUnresolvedOutbox } from './store';
import { requiredWorkspacePath } from './trackerAccess';
import { TrackerSyncService } from './trackerSyncService';

/** A project that is connected to a beads workspace, with what that holds brought in. */
async function connected(prepare: (workspace: BeadsWorkspace) => void) {
  const project = backlog();
  const { db, router } = project;
  const workspace = new BeadsWorkspace();
  prepare(workspace);
  const service = new TrackerSyncService({
    ...{ db, router, logger: recordingLogger(), announce: () => {} },
    reviewRouter: ReviewItemRouter.initialize(db),
    secrets: {
      loadKey: async () => 'refused',
      isAvailable: () => false,
      encrypt: Buffer.from,
      decrypt: String,
    },
    resolveProjectPath: () => workspace.path,
    adapterFactory: (place) =>
      new BeadsAdapter({
        workspacePath: requiredWorkspacePath(place),
        expectedInstanceId: place.workspace_id,
        expectedPrefix: place.workspace_name,
        execImpl: bdExec,
      }),
  });
  service.start();
  onTestFinished(async () => {
    service.stop();
    await service.idle();
  });
  const payload: ConnectPayload = {
    projectId: project.projectId,
    credentials: { provider: 'beads', projectId: project.projectId },
    source: { containerId: 'workspace', narrowId: 'all', narrowKind: 'all' },
    ...{ sourceLabel: 'fer', selectionMode: 'all', selectionJson: null, stateMapping: {}, reconcile: [] },
    ...{ statusSyncMode: 'auto', pullMode: 'auto', pushMode: 'auto', conflictMode: 'auto' },
    mirrorSubissues: true,
  };
  const { connectionId } = await service.connect(payload);
  const settled = async (id: string) => {
    await eventually(() => getConnection(db, id)?.last_sync_at).not.toBeNull();
    await service.idle();
  };
  await settled(connectionId);
  const titles = () => db.prepare('SELECT title FROM ideas ORDER BY title').pluck().all();
  const findings = () => db.prepare('SELECT title FROM review_items ORDER BY rowid').pluck().all();
  return { ...project, workspace, service, connectionId, settled, titles, findings };
}

test('a new workspace takes the items whose issues are provably in it, and asks about the rest', async () => {
  const given = await connected((workspace) => workspace.file('Imported'));
  const { db, router, projectId, workspace, service, connectionId, settled, titles, findings } = given;
  for (const title of ['Filed', 'Filed and kept'])
    await router.applyChange(projectId, { actor: 'user', entityType: 'idea', title });
  await service.syncNow(connectionId);
  const kept = workspace.issue('fer-3');
  const { entity_id: importedId } = getLinkByExternal(db, connectionId, 'fer-1')!;
  await router.applyChange(projectId, { actor: 'user', taskId: importedId, stageId: given.stage(9) });
  expect(listUnresolvedOutbox(db, connectionId)).toHaveLength(1);
  const refused = service.adoptNewWorkspace(connectionId);
  await expect(refused).rejects.toThrow('the workspace matches what this connection is bound to.');

  workspace.replace();
  for (const title of ['Imported', 'Another with an old id', 'New']) workspace.file(title);
  workspace.file('Filed and kept', '--metadata', JSON.stringify(kept.metadata));
  expect(await service.probeRecovery(connectionId)).toMatchObject({ recovery: 'replaced', probeError: null });
  const { newConnectionId, ...counts } = await service.adoptNewWorkspace(connectionId);
  expect(counts).toEqual({ relinked: 2, ambiguous: 1, cancelledWrites: 1 });
  await settled(newConnectionId);
  await service.syncNow(newConnectionId);

  expect(titles()).toEqual(['Filed', 'Filed and kept', 'Imported', 'New']);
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
  await expect(service.adoptNewWorkspace(connectionId)).rejects.toMatchObject({
    code: 'tracker_not_replaced',
  });
});

test('only a workspace on this computer can be replaced', async () => {
  const { service, db, projectId } = await connected(() => {});
  const { id } = trackerConnection({ db, projectId });
  await expect(service.probeRecovery(id)).rejects.toMatchObject({ code: 'tracker_recovery_unavailable' });
  await expect(service.adoptNewWorkspace('none')).rejects.toMatchObject({
    code: 'tracker_connection_not_found',
  });
});
