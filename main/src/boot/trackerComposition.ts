/*
 * Builds the service that syncs with issue trackers and puts the same instance into the services
 * record and the RPC context. This step does not start it: the recover hook does, pause stops it
 * and settle hands back its idle(). Dialogs and project paths reach it as closures, so it needs
 * neither the window nor the database service itself.
 */
import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { ReviewItemRouter } from '../orchestrator/reviewItemRouter';
import { emitTrackerChange } from '../orchestrator/rpc/events';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import { createAdapterFactory, initializeBeadsWorkspace, TrackerSyncService } from '../services/trackerSync';
import { isDevBuild } from '../utils/buildVariant';
import type { BootHooks } from './bootStep';

declare module '../ipc/services' {
  interface AppServices {
    trackerSync?: TrackerSyncService;
  }
}

/** Keeps backlogs and their outside issue trackers equal. Comes after the sync between the user's computers. */
export function composeTrackerSync(services: AppServices): BootHooks {
  const { databaseService, logger, remoteSync, rpcContext, safeStorageSecret, shell } = services;
  const service = new TrackerSyncService({
    db: makeDatabaseLike(databaseService),
    logger,
    router: TaskChangeRouter.getInstance(),
    reviewRouter: ReviewItemRouter.getInstance(),
    secrets: safeStorageSecret,
    announce: emitTrackerChange,
    adapterFactory: createAdapterFactory(standInAddress()),
    initializeWorkspace: (folder) => initializeBeadsWorkspace(folder),
    resolveProjectPath: (projectId) => databaseService.getProject(projectId)?.path ?? null,
    pickWorkspaceDirectory: async () => {
      const window = services.getMainWindow();
      // The caller gets null both when there is no window to ask in and when the person cancels.
      if (!window) return null;
      const { canceled, filePaths } = await shell.desktop.showOpenDialog(window, {
        title: 'Point at a beads workspace',
        properties: ['openDirectory', 'dontAddToRecent'],
      });
      return canceled ? null : (filePaths[0] ?? null);
    },
  });
  // Each side gets hold of the other: the service its gate for claims, the claims their
  // connections. It happens before the recover hook can start the service, so no sync runs ungated
  // where there is a remote sync.
  if (remoteSync) {
    service.setClaimGate(remoteSync.trackerClaims);
    remoteSync.trackerClaims.setConnections(service);
  }
  services.trackerSync = service;
  rpcContext.trackerSync = service;
  return {
    recover: { trackers: () => service.start() },
    pause: () => service.stop(),
    settle: () => service.idle(),
  };
}

/** For trying the program without a tracker's account. Keys go there, so it can only be this computer. */
function standInAddress(): string | undefined {
  // Answers only scheme, host and port. In a development build, plain http to localhost on port
  // 4010 with the path /v1 loses the path; https or another host gives undefined.
  const address = process.env.HALVORAN_TRACKER_API;
  if (!address || !isDevBuild() || !URL.canParse(address)) return undefined;
  const { protocol, hostname, origin } = new URL(address);
  // The URL parser lower-cases the host name and keeps the brackets of an IPv6 address, so the
  // comparison needs just these spellings.
  const isLoopback = ['127.0.0.1', '[::1]', 'localhost'].includes(hostname);
  return protocol === 'http:' && isLoopback ? origin : undefined;
}
