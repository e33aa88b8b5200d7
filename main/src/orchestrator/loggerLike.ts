import type { LoggerLike } from '../../../shared/types/seams';

/** The levels of the application's log file. It has no debug level. */
export interface FileLoggerLike {
  info(message: string): void;
  warn(message: string): void;
  error(message: string): void;
}

/** Gives the orchestration core a logger that takes context; without a log file it is the console. */
export function makeLoggerLike(logger?: FileLoggerLike | null): LoggerLike {
  if (!logger) {
    return {
      info: (message, context) => console.info(message, context ?? ''),
      warn: (message, context) => console.warn(message, context ?? ''),
      error: (message, context) => console.error(message, context ?? ''),
      debug: (message, context) => console.debug(message, context ?? ''),
    };
  }
  return {
    info: (message, context) => logger.info(withContext(message, context)),
    warn: (message, context) => logger.warn(withContext(message, context)),
    error: (message, context) => logger.error(withContext(message, context)),
    debug: (message, context) => console.debug(withContext(message, context)),
  };
}

function withContext(message: string, context?: Record<string, unknown>): string {
  return context ? `${message} ${asJson(context)}` : message;
}

/** Never throws: a log call must not fail because of what it was given. */
function asJson(context: Record<string, unknown>): string {
  try {
    return JSON.stringify(context, readable);
  } catch {
    const fields = Object.entries(context).map(([name, value]) => [
      name,
      isWritable(value) ? value : '[unwritable]',
    ]);
    return JSON.stringify(Object.fromEntries(fields), readable);
  }
}

/** JSON refuses big integers and leaves nothing of an error. */
function readable(_name: string, value: unknown): unknown {
  return typeof value === 'bigint' || value instanceof Error ? String(value) : value;
}

function isWritable(value: unknown): boolean {
  try {
    JSON.stringify(value, readable);
    return true;
  } catch {
    return false;
  }
}
