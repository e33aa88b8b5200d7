import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import type { ConnectPayload } from '../../shared/types/trackerSync';
import { eventually, gitProject, migratedDatabaseService } from '../builders';
import { scriptedKeychain } from '../stand-ins/scriptedKeychain';
import { scriptedTrackers } from '../stand-ins/trackers';
import { startApp } from './index';

test('an issue whose answer a crash has lost is filed once, and linked after the next start', async () => {
  const trackers = await scriptedTrackers();
  const team = trackers.model.addContainer('Ferry');
  const records = migratedDatabaseService();
  const project = records.createProject('Shop', (await gitProject()).path);
  records.close();
  const env = { PATH: scriptedKeychain().path, HALVORAN_TRACKER_API: trackers.origin };
  const options = { dataDirectory: dirname(records.getDb().name), env, isDevelopmentBuild: true };
  const app = await startApp(options);
  const { tracker, tasks } = app.rpc.halvoran;
  const payload: ConnectPayload = {
    projectId: project.id,
    credentials: { provider: 'linear', apiKey: trackers.apiKey },
    source: { containerId: team.id, narrowId: 'all', narrowKind: 'all' },
    ...{ sourceLabel: 'Ferry', selectionMode: 'all', selectionJson: null, stateMapping: {}, reconcile: [] },
    ...{ statusSyncMode: 'auto', pullMode: 'auto', pushMode: 'manual', conflictMode: 'auto' },
    mirrorSubissues: true,
  };
  const { connectionId } = await tracker.connect.mutate(payload);
  await eventually(
    async () => (await tracker.connections.query({ projectId: project.id }))[0]?.lastSyncAt,
  ).toBeTruthy();
  const { taskId } = await tasks.create.mutate({
    projectId: project.id,
    title: 'From here',
    entityType: 'idea',
  });

  trackers.beforeAnswer = ({ body }) => {
    if (JSON.stringify(body).includes('issueCreate')) trackers.mishaps.push('answer held');
  };
  const cutOff = tracker.syncNow.mutate({ connectionId }).catch(() => {});
  await eventually(() => trackers.model.issues.size).toBe(1);
  await app.kill();
  void cutOff;

  const again = (await startApp(options)).rpc.halvoran.tracker;
  await again.syncNow.mutate({ connectionId });
  expect(await again.linksForEntity.query({ entityType: 'idea', entityId: taskId })).toMatchObject([
    { identifier: 'FER-1' },
  ]);
  expect(trackers.model.issues.size).toBe(1);
});
