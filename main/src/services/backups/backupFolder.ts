/*
 * Finds backups by their file names and opens them to tell what they hold. The day links the
 * steps: it is cut out of the name, sorted, and built into a path again.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Backup, BackupContents } from '../../../../shared/types/backup';

const BACKUP_NAME = /^sessions-(\d{4}-\d{2}-\d{2})\.db$/;

export const isBackupName = (name: string): boolean => BACKUP_NAME.test(name);

export const backupPath = (folder: string, day: string): string => join(folder, `sessions-${day}.db`);

/** The days that one can go back to, the latest first. */
export function listBackupDays(folder: string): string[] {
  // A foreign name gives an empty array, which `flatMap` drops.
  const days = namesIn(folder).flatMap((name) => BACKUP_NAME.exec(name)?.[1] ?? []);
  // Days written year first sort by date as plain text.
  return days.sort().reverse();
}

export function listBackups(folder: string): Backup[] {
  return listBackupDays(folder).map((day) => ({ day, holds: lookInto(backupPath(folder, day)) }));
}

function lookInto(path: string): BackupContents | null {
  try {
    const db = new Database(path, { fileMustExist: true }); // a connection that only reads leaves files beside it
    try {
      // `IS NOT 1` also counts rows where the column is NULL; `<> 1` would lose them.
      const sessions = 'FROM sessions WHERE archived IS NOT 1 AND is_main_repo IS NOT 1';
      const contents = `SELECT (SELECT count(*) FROM projects) AS projects, (SELECT count(*) ${sessions}) AS sessions,
        (SELECT name ${sessions} ORDER BY updated_at DESC LIMIT 1) AS latestSession`;
      return db.prepare<[], BackupContents>(contents).get() ?? null;
    } finally {
      db.close();
    }
  } catch {
    // An unreadable backup stays in the list, with null as its contents.
    return null;
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // there was no backup yet
  }
}
