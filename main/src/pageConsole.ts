import { basename } from 'node:path';
import type { PageLogLine } from '../../shared/bridge';
import type { ConsoleMessage } from './shell';
import { appendDevDebugLog, type DevLogLevel } from './utils/devDebugLog';

const DEV_LOG_LEVELS: Record<ConsoleMessage['level'], DevLogLevel> = {
  debug: 'debug',
  info: 'info',
  warning: 'warn',
  error: 'error',
};

/** What the page sends on purpose: into the page's debug log and, through the console, into the log file. */
export function logPageLine({ level, args, source }: PageLogLine): void {
  const text = args.join(' ');
  appendDevDebugLog('frontend', level, source, text);
  console.log(`[Frontend ${level}] ${text}`);
}

/** What the page's own console says, in a development run. */
export function logConsoleMessage({ level, message, line, source }: ConsoleMessage): void {
  // Lines that were mirrored into the page, or that it sends here anyway, would go round in circles.
  if (message.includes('[Main Process]') || message.includes('[Renderer]')) return;
  if (source.startsWith('chrome:') || source.startsWith('devtools:')) return;
  appendDevDebugLog(
    'frontend',
    DEV_LOG_LEVELS[level],
    'FRONTEND',
    `${message} (${basename(source)}:${line})`,
  );
}
