/*
 * Offers the page a list of backups and a way to restore one, and starts the backup service when
 * the open database is the user's own. Restoring spans two starts: this one only leaves a wish and
 * quits.
 */
import type { AppServices } from '../ipc/services';
import { listBackups } from '../services/backups/backupFolder';
import { wishForBackup } from '../services/backups/backupWish';
import { runSnapshotWorker } from '../services/backups/databaseBackupTask';
import { DatabaseBackupService } from '../services/databaseBackupService';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';
import { requestRelaunchOnQuit } from '../utils/relaunchIntent';
import { shippedFile } from '../utils/shippedFile';
import type { BootHooks } from './bootStep';

/** Backs up the user's own database; the one of a demonstration would take its place among the backups. */
export function startBackups(services: AppServices): BootHooks | undefined {
  const { databaseService, logger, rpcContext, shell } = services;
  const db = databaseService.getDb();
  const isOwn = db.name === getHalvoranSubdirectory('sessions.db');
  const backupsDir = getHalvoranSubdirectory('backups');
  // Set before the early return, so the page can ask in a demonstration too and gets an empty
  // list.
  rpcContext.backupOps = {
    list: () => (isOwn ? listBackups(backupsDir) : []),
    restore(day) {
      // The wish must be recorded before the quit. The next start finds it among its arguments, in
      // restoreBeforeOpening.
      requestRelaunchOnQuit([wishForBackup(day)]);
      shell.app.quit();
    },
  };
  if (!isOwn) return undefined;
  const worker = shippedFile('databaseBackupWorker.js');
  const backups = new DatabaseBackupService({
    db,
    backupsDir,
    runTask: (task) => runSnapshotWorker(worker, task),
    logger,
  });
  backups.start();
  return { stop: () => backups.stop() };
}
