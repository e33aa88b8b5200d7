import { existsSync } from 'node:fs';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { inBackground } from '../utils/background';
import { errorMessage } from '../utils/errorMessage';
import { OWNER_ONLY_FOLDER } from '../utils/ownerOnly';
import { backupPath, isBackupName } from './backups/backupFolder';
import type { BackupTask } from './backups/databaseBackupTask';

export const DATABASE_BACKUP_TICK_INTERVAL_MS = 60 * 60_000;
export const DATABASE_BACKUP_RETAIN_COUNT = 7;

export interface DatabaseBackupDeps {
  /** The database in use. Only its path is read here. */
  db: Pick<DatabaseLike, 'name'>;
  backupsDir: string;
  /** Where the agent events go that backups leave out. */
  deltaDir?: string;
  /** Runs a task away from the main thread. */
  runTask: (task: BackupTask) => Promise<unknown>;
  logger: LoggerLike;
  now?: () => Date;
  intervalMs?: number;
}

/** Keeps one copy of the database for each day, and the newest seven of them. */
export class DatabaseBackupService {
  private readonly deltaDir: string;
  private timer: NodeJS.Timeout | undefined;
  private isRunning = false;

  constructor(private readonly deps: DatabaseBackupDeps) {
    this.deltaDir = deps.deltaDir ?? join(deps.backupsDir, 'raw-events');
  }

  start(): void {
    if (this.timer) return;
    const { logger, intervalMs = DATABASE_BACKUP_TICK_INTERVAL_MS } = this.deps;
    const tick = () => inBackground('[DatabaseBackup] backup', logger, () => this.tick());
    this.timer = setInterval(tick, intervalMs).unref();
    tick();
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  /** Makes the backup of today unless there is one. */
  async tick(): Promise<void> {
    const { backupsDir, now = () => new Date(), logger } = this.deps;
    const backup = backupPath(backupsDir, localDay(now()));
    if (this.isRunning || existsSync(backup)) return;
    this.isRunning = true;
    const partial = `${backup}.partial`;
    try {
      await mkdir(backupsDir, OWNER_ONLY_FOLDER);
      await this.sweepStalePartials();
      await this.writeBackup(partial);
      await rename(partial, backup);
      await this.prune();
    } catch (error) {
      logger.error('[DatabaseBackup] no backup could be made', { error: errorMessage(error) });
      await this.discardPartial(partial);
    } finally {
      this.isRunning = false;
    }
  }

  /** Without its events when they are safe in the archive, with all of them otherwise. */
  private async writeBackup(target: string): Promise<void> {
    const { db, runTask, logger } = this.deps;
    const copy: BackupTask = { kind: 'copy', source: db.name, target };
    await runTask(copy);
    try {
      await runTask({ kind: 'process', options: { snapshotPath: target, deltaDir: this.deltaDir } });
    } catch (error) {
      logger.error('[DatabaseBackup] the events could not be archived; this backup holds them all', {
        error: errorMessage(error),
      });
      await this.discardPartial(target); // it may have lost some already
      await runTask(copy);
    }
  }

  /** Deletes all but the newest backups. Days without one do not count. */
  async prune(): Promise<void> {
    const { backupsDir, logger } = this.deps;
    let names: string[];
    try {
      names = await readdir(backupsDir);
    } catch (error) {
      logger.error('[DatabaseBackup] failed to list backups dir for pruning', { error: errorMessage(error) });
      return;
    }
    const backups = names.filter(isBackupName).sort();
    for (const name of backups.slice(0, -DATABASE_BACKUP_RETAIN_COUNT)) {
      // A look into a backup with another tool leaves files beside it.
      for (const suffix of ['', '-wal', '-shm']) {
        await this.remove(`${name}${suffix}`, 'failed to prune stale backup');
      }
    }
  }

  /** Deletes what an interrupted backup has left. Never while one is being made. */
  async sweepStalePartials(): Promise<void> {
    const names = await readdir(this.deps.backupsDir).catch(() => []);
    for (const name of names.filter((name) => /\.partial(-wal|-shm)?$/.test(name))) {
      await this.remove(name, 'failed to sweep stale partial');
    }
  }

  async discardPartial(path: string): Promise<void> {
    const files = ['', '-wal', '-shm'].map((suffix) => rm(`${path}${suffix}`, { force: true }));
    await Promise.allSettled(files); // the next sweep tries again
  }

  private async remove(name: string, complaint: string): Promise<void> {
    try {
      await rm(join(this.deps.backupsDir, name), { force: true });
    } catch (error) {
      this.deps.logger.error(`[DatabaseBackup] ${complaint} ${name}`, { error: errorMessage(error) });
    }
  }
}

/** The day on the user's calendar. */
function localDay(now: Date): string {
  const [year, month, day] = [now.getFullYear(), now.getMonth() + 1, now.getDate()];
  return `${year}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
}
