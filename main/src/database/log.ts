/**
 * SQLite writes everything to a log first, and moves it into the file of the database when enough has come together.
 * That waits for the disk: for tens of milliseconds, and for far longer while agents build and install. So another
 * process does it.
 */
import Database from 'better-sqlite3';

/** As many as SQLite lets come together by itself. A page has 4 kB. */
const WORTHWHILE_PAGES = 1000;
/** Then whoever writes moves them after all, since the other process has not kept up. */
const MOST_PAGES = 20_000;
const LOOK_MS = 100;
const MOST_PASSES = 4;

/** `moveElsewhere` has another process call `moveLog`, and answers whether there is one. */
export function keepLogShort(db: Database.Database, moveElsewhere: (file: string) => boolean): void {
  db.pragma(`wal_autocheckpoint = ${MOST_PAGES}`);
  let isPlanned = false;
  const look = () => {
    isPlanned = false;
    try {
      const { log, checkpointed } = checkpoint(db, 'NOOP');
      if (log - checkpointed >= WORTHWHILE_PAGES && !moveElsewhere(db.name)) checkpoint(db, 'PASSIVE');
    } catch {
      // It is closed, or somebody is in the middle of reading rows. The next change looks again.
    }
  };
  const { transaction } = db;
  db.transaction = ((work) =>
    transaction.call(db, (...args) => {
      if (!isPlanned) setTimeout(look, LOOK_MS).unref();
      isPlanned = true;
      return work(...args);
    })) as typeof transaction;
}

/** Holds up nobody who reads or writes meanwhile. */
export function moveLog(file: string): void {
  const db = new Database(file, { fileMustExist: true });
  try {
    // The log begins anew only when nothing is left in it, so what was written meanwhile follows at once.
    let length = -1;
    for (let pass = 0; pass < MOST_PASSES; pass++) {
      const { log } = checkpoint(db, 'PASSIVE');
      if (log === length) break;
      length = log;
    }
  } finally {
    db.close();
  }
}

/** Counts pages. */
function checkpoint(db: Database.Database, mode: 'NOOP' | 'PASSIVE'): { log: number; checkpointed: number } {
  const [state] = db.pragma(`wal_checkpoint(${mode})`) as { log: number; checkpointed: number }[];
  return state!;
}
