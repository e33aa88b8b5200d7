/** The worker that does the heavy half of a backup. Started with one task, it answers once. */
import { parentPort, workerData } from 'node:worker_threads';
import { errorMessage } from '../utils/errorMessage';
import type { BackupTask, BackupWorkerAnswer } from './backups/databaseBackupTask';
import { copyDatabase, processSnapshot } from './databaseBackupSnapshot';

async function run(task: BackupTask): Promise<BackupWorkerAnswer> {
  try {
    const result =
      task.kind === 'copy' ? await copyDatabase(task.source, task.target) : processSnapshot(task.options);
    return { ok: true, result };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}

parentPort?.postMessage(await run(workerData));
