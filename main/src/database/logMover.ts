/** The thread of log.ts: moves a database's log into its file, and holds up nobody who reads or writes meanwhile. */
import { workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';
import { checkpoint } from './log';

const MOST_PASSES = 4;

const db = new Database(workerData, { fileMustExist: true });
// The log begins anew only when nothing is left in it, so what was written meanwhile follows at once.
let length = -1;
for (let pass = 0; pass < MOST_PASSES; pass++) {
  const { log } = checkpoint(db, 'PASSIVE');
  if (log === length) break;
  length = log;
}
db.close();
