import { Worker } from 'node:worker_threads';
import type { SnapshotOptions } from '../databaseBackupSnapshot';

/** Copying is a task as well: its last step waits for the disk, for longer than the window can stand still. */
export type BackupTask =
  { kind: 'copy'; source: string; target: string } | { kind: 'process'; options: SnapshotOptions };

export type BackupWorkerAnswer = { ok: true; result: unknown } | { ok: false; error: string };

/** Runs one task in a thread of its own. `workerPath` is the built databaseBackupWorker. */
export function runSnapshotWorker(workerPath: string, task: BackupTask): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(workerPath, { workerData: task });
    // Only the first of these counts; a promise settles once.
    worker.on('message', (answer: BackupWorkerAnswer) => {
      if (answer.ok) resolve(answer.result);
      else reject(new Error(answer.error));
      void worker.terminate();
    });
    worker.on('error', reject);
    worker.on('exit', (code) => reject(new Error(`snapshot worker exited with code ${code}`)));
  });
}
