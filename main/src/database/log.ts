/**
 * SQLite writes everything to a log first, and moves it into the file of the database when enough has come together.
 * That waits for the disk: for tens of milliseconds, and for far longer while agents build and install. So a thread of
 * its own does it, which lasts only as long: its memory counts.
 */
import { once } from 'node:events';
import { closeSync, fstatSync, openSync, writeSync } from 'node:fs';
import { setImmediate as breathe } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import type Database from 'better-sqlite3';

/** As many as SQLite lets come together by itself. A page has 4 kB. */
const WORTHWHILE_PAGES = 1000;
/** Then whoever writes moves them after all, since the thread has not kept up. */
const MOST_PAGES = 20_000;
const LOOK_MS = 100;
/** Room for some thousand changes. */
const RESERVED_BYTES = 12 << 20;
const RESERVED_AT_ONCE = 1 << 20;

/** `mover` is the built logMover.ts. Answers how to end this; afterwards no thread has the file open. */
export function keepLogShort(db: Database.Database, mover: string): () => Promise<void> {
  db.pragma(`wal_autocheckpoint = ${MOST_PAGES}`);
  let isPlanned = false;
  let isEnding = false;
  let moving: Promise<void> | undefined;
  let room: Promise<void> | undefined;
  const move = async () => {
    // It fails with a full disk, for one. Nothing is lost, and the next change tries again.
    await once(new Worker(mover, { workerData: db.name }), 'exit').catch(() => {});
    moving = undefined;
  };
  const look = () => {
    isPlanned = false;
    if (isEnding) return;
    room ??= reserveRoom(db, () => isEnding); // the log begins with the first change
    try {
      const { log, checkpointed } = checkpoint(db, 'NOOP');
      if (log - checkpointed >= WORTHWHILE_PAGES) moving ??= move();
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
  return async () => {
    isEnding = true;
    await moving;
  };
}

/**
 * Makes the log longer than it has to be. SQLite goes on writing over what is there, so while the disk is full, agents
 * can end their turns and nothing of them is lost. It reads no further than to what it has written itself.
 */
async function reserveRoom(db: Database.Database, isEnding: () => boolean): Promise<void> {
  const nothing = Buffer.alloc(RESERVED_AT_ONCE);
  try {
    for (let size = 0; size < RESERVED_BYTES && !isEnding(); await breathe()) {
      // In one go, or SQLite could write to the same place meanwhile.
      const log = openSync(`${db.name}-wal`, 'r+');
      try {
        size = fstatSync(log).size;
        if (size < RESERVED_BYTES) writeSync(log, nothing, 0, nothing.length, size);
      } finally {
        closeSync(log);
      }
    }
  } catch {
    // The disk is full already.
  }
}

/** Counts pages. */
export function checkpoint(
  db: Database.Database,
  mode: 'NOOP' | 'PASSIVE',
): { log: number; checkpointed: number } {
  const [state] = db.pragma(`wal_checkpoint(${mode})`) as { log: number; checkpointed: number }[];
  return state!;
}
