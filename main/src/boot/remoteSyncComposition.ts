/*
 * Builds the sync service and ties it to the program: its status changes go to the page, its
 * findings to the review items and its errors to telemetry. Nothing is synced while composing; the
 * returned hooks start it after the first paint, stop it on pause and wait until it is idle. Where
 * sync is not available, no service and no hooks exist, so users of the field must expect
 * undefined.
 */
import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { ReviewItemRouter } from '../orchestrator/reviewItemRouter';
import { emitRemoteSyncChanged } from '../orchestrator/rpc/events';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import { askGit } from '../services/git/askGit';
import { RemoteSyncService } from '../services/remoteSync';
import { captureSeamError } from '../services/telemetry';
import { inBackground } from '../utils/background';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';
import type { BootHooks } from './bootStep';

declare module '../ipc/services' {
  interface AppServices {
    /** Absent in a release build. */
    remoteSync?: RemoteSyncService;
  }
}

/** Keeps backlogs equal on the user's computers, once that is switched on and somebody is signed in. */
export function wireRemoteSync(services: AppServices): BootHooks | void {
  const { cloudAccount = null, configManager, databaseService, logger, rpcContext, shell } = services;
  if (!configManager.isRemoteSyncAvailable()) return;
  // Filed in the background, so the sync does not wait for it. The finding is a warning and does
  // not block.
  const fileFinding = (projectId: number, title: string, body: string) =>
    inBackground('[remoteSync] a finding', logger, () =>
      ReviewItemRouter.getInstance().applyReviewItem(projectId, {
        ...{ op: 'create', actor: 'orchestrator', kind: 'finding', severity: 'warning', blocking: false },
        ...{ title, body, payload: { kind: 'finding', category: 'sync' } },
      }),
    );
  const sync = new RemoteSyncService({
    ...{ cloud: cloudAccount, configManager, logger, fileFinding, git: askGit },
    db: makeDatabaseLike(databaseService),
    router: TaskChangeRouter.getInstance(),
    // Only the kind becomes the error's message; details travel separately as context.
    reportError: (kind, context) => captureSeamError('remote-sync', new Error(kind), context),
    // Waking from sleep is passed on as a signal to the sync.
    subscribeWake: (listener) => shell.app.on('resume', listener),
    restoreExportDir: getHalvoranSubdirectory('sync-restores'),
  });
  sync.on('changed', () => emitRemoteSyncChanged(sync.getStatus()));
  services.remoteSync = sync;
  rpcContext.remoteSync = sync;
  return {
    afterFirstPaint: () => sync.start(),
    pause: () => sync.stop(),
    settle: () => sync.idle(),
  };
}
