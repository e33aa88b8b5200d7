import type { AppServices } from '../ipc/services';
import { runSnapshotWorker } from '../services/backups/databaseBackupTask';
import { DatabaseBackupService } from '../services/databaseBackupService';
import { shippedFile } from '../shippedFile';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';
import type { BootHooks } from './bootStep';

/** Backs up the user's own database; the one of a demonstration would take its place among the backups. */
export function startBackups({ databaseService, logger }: AppServices): BootHooks | undefined {
  const db = databaseService.getDb();
  if (db.name !== getHalvoranSubdirectory('sessions.db')) return undefined;
  const worker = shippedFile('databaseBackupWorker.js');
  const backups = new DatabaseBackupService({
    db,
    backupsDir: getHalvoranSubdirectory('backups'),
    runTask: (task) => runSnapshotWorker(worker, task),
    logger,
  });
  backups.start();
  return { stop: () => backups.stop() };
}
