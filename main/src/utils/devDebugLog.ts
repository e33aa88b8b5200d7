/**
 * Two plain logs that hold everything printed on either side of the application, for debugging the application
 * itself. Only runs from the sources write them.
 */
import { join } from 'node:path';
import { locateHalvoranDirectory } from './halvoranDirectory';
import { hostApplication } from './hostApplication';
import { LineFile } from './lineFile';

export type DevLogStream = 'frontend' | 'backend';
export type DevLogLevel = 'log' | 'info' | 'warn' | 'error' | 'debug';

export interface DevLogOptions {
  /** Where the log's own failures go. Never the console that is being logged. */
  reportError?: (message: string, error: unknown) => void;
}

const realError = console.error.bind(console);
const files = new Map<DevLogStream, LineFile>();
let reportError: NonNullable<DevLogOptions['reportError']> = realError;

export function appendDevDebugLog(
  stream: DevLogStream,
  level: DevLogLevel,
  source: string,
  message: string,
  options: DevLogOptions = {},
): void {
  if (hostApplication()?.isPackaged !== false) return;
  reportError = options.reportError ?? reportError;
  fileOf(stream).append(`[${new Date().toISOString()}] [${source}] ${level.toUpperCase()}: ${message}`);
}

/** The names differ from those of the ordinary log, which is cleaned up by name. */
export function getDevDebugLogPath(stream: DevLogStream): string {
  return join(locateHalvoranDirectory(), 'logs', `dev-${stream}.log`);
}

/** Resolves once no line waits any more. */
export async function flushDevDebugLogs(): Promise<void> {
  await Promise.all([...files.values()].map((file) => file.flush()));
}

function fileOf(stream: DevLogStream): LineFile {
  let file = files.get(stream);
  if (!file) {
    file = new LineFile(getDevDebugLogPath(stream), {
      keepUnwritten: () => [],
      onError: (attempt, error) =>
        reportError(
          attempt === 'open'
            ? `[devDebugLog] failed to open ${stream} debug log:`
            : `[devDebugLog] ${stream} debug log write failed:`,
          error,
        ),
    });
    files.set(stream, file);
  }
  return file;
}
