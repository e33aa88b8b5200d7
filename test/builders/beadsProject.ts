import { onTestFinished } from 'vitest';
import { ReviewItemRouter } from '../../main/src/orchestrator/reviewItemRouter';
import { BeadsAdapter } from '../../main/src/services/trackerSync/beadsAdapter';
import { getConnection } from '../../main/src/services/trackerSync/store';
import { requiredWorkspacePath } from '../../main/src/services/trackerSync/trackerAccess';
import { TrackerSyncService } from '../../main/src/services/trackerSync/trackerSyncService';
import type { ConnectPayload } from '../../shared/types/trackerSync';
import { BeadsWorkspace, bdExec } from '../stand-ins/beadsWorkspace';
import { backlog } from './backlog';
import { eventually } from './eventually';
import { recordingLogger } from './recordingLogger';

/** A project that is connected to a beads workspace, with what that holds brought in. */
export async function beadsProject(prepare: (workspace: BeadsWorkspace) => void = () => {}) {
  const project = backlog();
  const { db, router } = project;
  const workspace = new BeadsWorkspace();
  const calls: string[] = [];
  // Runs before anything connects, so what it puts into the workspace is there for the first sync.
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
        execImpl: (...call) => {
          // Noted before it runs, so a command that fails is listed too.
          calls.push(call[2].join(' '));
          return bdExec(...call);
        },
      }),
  });
  service.start();
  onTestFinished(async () => {
    // Stopped first and then waited for, so that work still under way ends with the test.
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
  const settled = async (id: string) => {
    // Once last_sync_at is filled this passes at once, and a later wait rests on idle alone.
    await eventually(() => getConnection(db, id)?.last_sync_at).not.toBeNull();
    await service.idle();
  };
  const connect = async () => {
    const { connectionId } = await service.connect(payload);
    await settled(connectionId);
    return connectionId;
  };
  const connectionId = await connect();
  // Sorted by title, so the order in which ideas were brought in does not matter to a test.
  const titles = () => db.prepare('SELECT title FROM ideas ORDER BY title').pluck().all();
  const findings = () => db.prepare('SELECT title FROM review_items ORDER BY rowid').pluck().all();
  return { ...project, workspace, calls, service, connect, connectionId, settled, titles, findings };
}
