import { appendFileSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { LineFile } from './lineFile';
import { OWNER_ONLY_FOLDER } from './ownerOnly';
import { formatForDatabase } from './timestamps';

/** While the file cannot be written, so many of the newest lines wait in memory. */
const KEPT_LINES = 10_000;

export type LogLevel = 'VERBOSE' | 'INFO' | 'WARN' | 'ERROR';

export interface LogFileLimits {
  /** A file is put aside before the next line once it holds so many bytes. */
  maxBytes: number;
  /** Counts the file in use. */
  maxFiles: number;
}

type Report = (message: string, error: unknown) => void;

/** The log on disk: one file in use, and the newest of those that were full. */
export class LogFile {
  private readonly path: string;
  private readonly lines: LineFile;
  private rotateAtBytes: number;
  private droppedLines = 0;
  private dropNote = '';

  constructor(
    private readonly folder: string,
    private readonly limits: LogFileLimits,
    private readonly report: Report,
  ) {
    this.path = join(folder, 'halvoran-current.log');
    this.rotateAtBytes = limits.maxBytes;
    this.lines = new LineFile(this.path, {
      makeRoom: () => this.makeRoom(),
      keepUnwritten: (lines) => this.keepNewest(lines),
      onError: (attempt, error) => {
        const failed = attempt === 'open' ? 'initialize file logging' : 'write to log file';
        report(`[Logger] Failed to ${failed}:`, error);
      },
    });
    if (existsSync(folder)) this.removeOldFiles();
  }

  append(line: string): void {
    this.lines.append(line);
  }

  /** Writes the line, and all that wait before it, while the caller waits. */
  appendNow(line: string): void {
    const text = `${this.lines.takeWaiting()}${line}\n`;
    try {
      mkdirSync(this.folder, OWNER_ONLY_FOLDER);
      appendFileSync(this.path, text);
    } catch (error) {
      this.report('[Logger] Failed to write to log file:', error);
    }
  }

  flush(): Promise<void> {
    return this.lines.flush();
  }

  private makeRoom(): number {
    const size = this.size();
    if (size < this.rotateAtBytes) return this.rotateAtBytes - size;
    try {
      renameSync(this.path, this.unusedPath());
      this.rotateAtBytes = this.limits.maxBytes;
      this.removeOldFiles();
      return this.rotateAtBytes;
    } catch (error) {
      // Somebody holds the file. Go on in it, and try again when as much has come on top.
      this.report('[Logger] Failed to rotate log:', error);
      this.rotateAtBytes = size + this.limits.maxBytes;
      return this.limits.maxBytes;
    }
  }

  private size(): number {
    try {
      return statSync(this.path).size;
    } catch {
      return 0; // not there yet, or out of reach, which opening it will tell
    }
  }

  /** Two files can be full within a millisecond, and a rename would silently replace the first. */
  private unusedPath(): string {
    for (let moment = Date.now(); ; moment++) {
      const stamp = formatForDatabase(new Date(moment)).replace(/[:.]/g, '-');
      const path = join(this.folder, `halvoran-${stamp}.log`);
      if (!existsSync(path)) return path;
    }
  }

  private removeOldFiles(): void {
    for (const path of this.fullFiles().slice(this.limits.maxFiles - 1)) {
      try {
        rmSync(path);
      } catch (error) {
        this.report(`[Logger] Failed to delete old log ${path}:`, error);
      }
    }
  }

  /** The newest first, without the file in use. */
  private fullFiles(): string[] {
    try {
      const names = readdirSync(this.folder).filter((name) => /^halvoran-.*\.log$/.test(name));
      const paths = names.map((name) => join(this.folder, name)).filter((path) => path !== this.path);
      const ages = new Map(paths.map((path) => [path, statSync(path).mtimeMs]));
      return paths.sort((a, b) => ages.get(b)! - ages.get(a)!);
    } catch (error) {
      this.report('[Logger] Failed to cleanup old logs:', error);
      return [];
    }
  }

  private keepNewest(waiting: string[]): string[] {
    const isSameOutage = this.dropNote !== '' && waiting[0] === this.dropNote;
    const lines = isSameOutage ? waiting.slice(1) : waiting;
    const excess = lines.length - KEPT_LINES;
    if (excess <= 0) return waiting;
    this.droppedLines = excess + (isSameOutage ? this.droppedLines : 0);
    const note = `[Logger] ${this.droppedLines} older lines were dropped while the log could not be written`;
    this.dropNote = `${formatLogLine('WARN', note)}\n`;
    return [this.dropNote, ...lines.slice(excess)];
  }
}

export function formatLogLine(level: LogLevel, message: string, error?: Error): string {
  const line = `[${formatForDatabase()}] ${level}: ${message}`;
  const whole = error ? `${line} Error: ${error.message}\nStack: ${error.stack}` : line;
  return whole.replace(COMMANDS, (one) => `\\u${one.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

/** Messages quote files and programs. Their control characters would command the terminal that shows the log. */
// oxlint-disable-next-line no-control-regex -- they are what it is about
const COMMANDS = /[\u0000-\u0008\u000b-\u001f\u007f-\u009f]/g;
