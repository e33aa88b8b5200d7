import { getHalvoranSubdirectory } from './halvoranDirectory';
import { formatLogLine, LogFile, type LogFileLimits, type LogLevel } from './logFile';

const LIMITS: LogFileLimits = { maxBytes: 10 * 1024 * 1024, maxFiles: 5 };

// Taken when this module loads: later the console hands its lines to the logger, and ours would come back.
const realConsole: LoggerConsole = {
  print: console.log.bind(console),
  report: console.error.bind(console),
};

export interface LoggerConsole {
  print: (line: string) => void;
  /** For the logger's own failures, which it cannot log. */
  report: (message: string, error: unknown) => void;
}

export interface LoggerDeps {
  /** Whether the file also gets what is neither a warning nor an error. Asked for each line. */
  isVerbose: () => boolean;
  folder?: string;
  limits?: LogFileLimits;
  console?: LoggerConsole;
}

/** The log of the main process: every line goes to the console, warnings and errors also to a file. */
export class Logger {
  private readonly console: LoggerConsole;
  private readonly file: LogFile;

  constructor(private readonly deps: LoggerDeps) {
    this.console = deps.console ?? realConsole;
    this.file = new LogFile(
      deps.folder ?? getHalvoranSubdirectory('logs'),
      deps.limits ?? LIMITS,
      this.console.report,
    );
  }

  verbose(message: string, error?: Error): void {
    this.log('VERBOSE', message, error);
  }

  info(message: string, error?: Error): void {
    this.log('INFO', message, error);
  }

  warn(message: string, error?: Error): void {
    this.log('WARN', message, error);
  }

  error(message: string, error?: Error): void {
    this.log('ERROR', message, error);
  }

  log(level: LogLevel, message: string, error?: Error): void {
    const line = formatLogLine(level, message, error);
    this.print(line);
    if (this.shouldPersist(level)) this.file.append(line);
  }

  /** For the last words of a process: the line is on disk when this returns, with all that waited before it. */
  fatal(message: string, error?: Error): void {
    const line = formatLogLine('ERROR', message, error);
    this.print(line);
    this.file.appendNow(line);
  }

  shouldPersist(level: LogLevel): boolean {
    if (level === 'WARN' || level === 'ERROR') return true;
    try {
      return this.deps.isVerbose();
    } catch {
      return false; // the settings are not there yet
    }
  }

  /** Resolves once every line so far is on disk, or cannot get there. */
  flush(): Promise<void> {
    return this.file.flush();
  }

  private print(line: string): void {
    try {
      this.console.print(line);
    } catch (error) {
      // Nobody reads a closed console, and a broken one must not stop the log.
      if (error instanceof Error && 'code' in error && error.code === 'EPIPE') return;
      const reason = error instanceof Error && error.message ? error.message : 'Unknown error';
      this.file.append(formatLogLine('ERROR', `Failed to write to console: ${reason}`));
    }
  }
}
