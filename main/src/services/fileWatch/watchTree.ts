import { existsSync, type FSWatcher, watch } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { LoggerLike } from '../../../../shared/types/seams';
import { every } from '../../utils/background';
import { normalizePathSeparators } from '../../utils/pathSeparators';

export interface TreeWatchOptions {
  /** Told of a path relative to the root, with slashes on every platform. "" when only a guess can be made. */
  onChange: (path: string) => void;
  logger: LoggerLike;
  /** On Linux, Node would watch every single file one by one. */
  canWatchTrees?: boolean;
}

/** Huge, busy during installs and builds, and never part of what git tracks. */
const UNWATCHED_FOLDERS = ['node_modules', '.git'];

const POLL_INTERVAL_MS = 5_000;

/**
 * Watches a folder with everything below it, also what is created later. A single watch of the whole tree could leave
 * nothing out, so each folder at the top has its own, and on Linux each folder.
 */
export class TreeWatch {
  private readonly watchers = new Map<string, FSWatcher>();
  private stopPolling: (() => void) | undefined;
  private isStopped = false;

  constructor(
    private readonly root: string,
    private readonly options: TreeWatchOptions,
  ) {
    void this.attach('');
  }

  /** How many watches the system keeps for it. */
  get size(): number {
    return this.watchers.size;
  }

  stop(): void {
    this.isStopped = true;
    this.stopPolling?.();
    for (const folder of this.watchers.keys()) this.release(folder);
  }

  /** Never rejects. */
  private async attach(folder: string): Promise<void> {
    const path = join(this.root, folder);
    try {
      if (!(await lstat(path)).isDirectory() || this.isStopped) return;
      const { canWatchTrees = process.platform !== 'linux', onChange } = this.options;
      const recursive = canWatchTrees && folder !== '';
      const watcher = watchFolder(path, { recursive }, (name, isNewOrGone) => {
        const changed = folder ? `${folder}/${name}` : name;
        if (isNewOrGone && !recursive) void this.follow(changed);
        onChange(changed);
      });
      this.release(folder);
      this.watchers.set(folder, watcher);
      if (recursive) return;
      for (const name of await readdir(path)) await this.follow(folder ? `${folder}/${name}` : name);
    } catch (error) {
      // Gone again, or the system has no more watches to give.
      if (existsSync(path) && !this.isStopped) this.pollInstead(error);
    }
  }

  /** A folder that was replaced by one of the same name needs a new watch: the old one is deaf. */
  private async follow(path: string): Promise<void> {
    if (UNWATCHED_FOLDERS.includes(basename(path))) return;
    if (this.watchers.has(path)) {
      const isBelow = (folder: string) => folder.startsWith(`${path}/`);
      for (const folder of [path, ...[...this.watchers.keys()].filter(isBelow)]) this.release(folder);
    }
    await this.attach(path);
  }

  private release(folder: string): void {
    this.watchers.get(folder)?.close();
    this.watchers.delete(folder);
  }

  private pollInstead(reason: unknown): void {
    const { logger, onChange } = this.options;
    if (this.stopPolling) return;
    logger.warn(`[TreeWatch] Cannot watch all of ${this.root}; guessing every few seconds`, {
      error: String(reason),
    });
    this.stopPolling = every(POLL_INTERVAL_MS, logger, () => onChange(''));
  }
}

/** Throws when the folder cannot be watched. */
export function watchFolder(
  folder: string,
  options: { recursive?: boolean },
  onChange: (name: string, isNewOrGone: boolean) => void,
): FSWatcher {
  const watcher = watch(folder, options, (event, name) => {
    if (name) onChange(normalizePathSeparators(name), event === 'rename');
  });
  watcher.on('error', () => watcher.close()); // how Windows reports a folder that was deleted
  return watcher;
}
