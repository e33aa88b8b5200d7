import { mkdir, open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER } from './ownerOnly';

export interface LineFileRules {
  /** Runs before each write and answers for how many bytes the file has room; the last line may go beyond. */
  makeRoom?: () => number;
  /** Which lines wait for the next try while the file cannot be opened. */
  keepUnwritten: (lines: string[]) => string[];
  /** Told once when opening begins to fail, and of each write that lost its lines. */
  onError: (attempt: 'open' | 'write', error: unknown) => void;
}

/**
 * Appends lines to a file in their order, without making the caller wait and without ever failing it. The file is
 * open only while it is written, so it can be renamed or deleted at any time between.
 */
export class LineFile {
  private waiting: string[] = [];
  private writing: Promise<void> | undefined;
  private cannotOpen = false;

  constructor(
    readonly path: string,
    private readonly rules: LineFileRules,
  ) {}

  append(line: string): void {
    this.waiting.push(`${line}\n`);
    this.writing ??= this.writeWaiting();
  }

  /** Resolves once nothing waits any more, or the file could not be opened. */
  async flush(): Promise<void> {
    await this.writing;
  }

  /** Hands over all lines that have not reached the file; from then on they are the caller's. */
  takeWaiting(): string {
    return this.waiting.splice(0).join('');
  }

  private async writeWaiting(): Promise<void> {
    await null; // lines that come at once are written at once
    while (this.waiting.length > 0) {
      const room = this.rules.makeRoom?.() ?? Number.POSITIVE_INFINITY;
      if (!(await this.writeLines(room))) break;
    }
    this.writing = undefined;
  }

  private async writeLines(room: number): Promise<boolean> {
    const file = await this.openFile();
    if (!file) return false;
    try {
      // Taken only now, so that `takeWaiting` misses nothing while the file is being opened.
      await file.appendFile(this.takeLines(room));
    } catch (error) {
      this.rules.onError('write', error);
    }
    await file.close().catch(() => {}); // what was written is safe with the system
    return true;
  }

  private async openFile() {
    try {
      await mkdir(dirname(this.path), OWNER_ONLY_FOLDER);
      const file = await open(this.path, 'a', OWNER_ONLY_FILE);
      this.cannotOpen = false;
      return file;
    } catch (error) {
      if (!this.cannotOpen) this.rules.onError('open', error);
      this.cannotOpen = true;
      this.waiting = this.rules.keepUnwritten(this.waiting);
      return null;
    }
  }

  private takeLines(room: number): string {
    let bytes = 0;
    let count = 0;
    while (bytes < room && count < this.waiting.length) bytes += Buffer.byteLength(this.waiting[count++]!);
    return this.waiting.splice(0, count).join('');
  }
}
