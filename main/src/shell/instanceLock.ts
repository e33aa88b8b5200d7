import { mkdirSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';

/**
 * Held by the one process that runs on a data directory. The operating system frees it however that process
 * ends, which a file with a process id in it could not promise.
 */
export class InstanceLock {
  private constructor(private readonly holder: Database.Database) {}

  /** Null when another process holds the lock. That one is then told, see `onSecondInstance`. */
  static acquire(dataDirectory: string): InstanceLock | null {
    const folder = lockFolder(dataDirectory);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const holder = new Database(join(folder, 'lock'), { timeout: 0 });
    try {
      holder.exec('BEGIN EXCLUSIVE');
      return new InstanceLock(holder);
    } catch (error) {
      holder.close();
      if ((error as { code?: string }).code !== 'SQLITE_BUSY') throw error;
      writeFileSync(join(folder, CALL), String(process.pid));
      return null;
    }
  }

  release(): void {
    this.holder.close();
  }
}

/** Listens for processes that found the lock taken. */
export function onSecondInstance(dataDirectory: string, listener: () => void): void {
  let lastCall = 0;
  const watcher = watch(lockFolder(dataDirectory), (_, file) => {
    // One call changes the file more than once.
    if (file !== CALL || Date.now() - lastCall < 200) return;
    lastCall = Date.now();
    listener();
  });
  watcher.unref();
}

const CALL = 'call';

function lockFolder(dataDirectory: string): string {
  return join(dataDirectory, 'instance');
}
