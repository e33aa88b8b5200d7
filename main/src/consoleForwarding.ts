import type { ShellWindow } from './shell';
import { formatConsoleArgs } from './utils/consoleText';
import { appendDevDebugLog, type DevLogLevel } from './utils/devDebugLog';
import type { Logger } from './utils/logger';

type ConsoleMethod = (...args: unknown[]) => void;

type SavedConsole = Record<'log' | 'error' | 'warn' | 'info', ConsoleMethod>;

// Taken when this module loads, before it replaces anything.
const realConsole: SavedConsole = {
  log: console.log.bind(console),
  error: console.error.bind(console),
  warn: console.warn.bind(console),
  info: console.info.bind(console),
};

export interface ConsoleForwardingDeps {
  getMainWindow: () => ShellWindow | null;
  getLogger: () => Pick<Logger, 'info' | 'warn' | 'error'> | undefined;
  /** Only a development run mirrors its lines to the page and keeps a debug log. */
  isDevelopment: boolean;
  /** The console as it was; tests bring their own. */
  saved?: SavedConsole;
}

/**
 * Hands whatever is printed, by us or by a library, to the log file. May be called again, and replaces what it
 * did before.
 */
export function installMainConsoleForwarding({
  getMainWindow,
  getLogger,
  isDevelopment,
  saved = realConsole,
}: ConsoleForwardingDeps): void {
  function mirror(level: DevLogLevel, message: string, report: ConsoleMethod, what: string = level): void {
    if (!isDevelopment) return;
    appendDevDebugLog('backend', level, 'BACKEND', message, { reportError: saved.error });
    const window = getMainWindow();
    if (!window || window.isDestroyed()) return;
    try {
      window.page.send('main-log', level, message);
    } catch (error) {
      report(`[Main] Failed to send ${what} to renderer:`, error);
    }
  }

  console.log = (...args) => {
    const logger = getLogger();
    if (!logger) return saved.log(...args);
    const message = formatConsoleArgs(args);
    logger.info(message);
    mirror('log', message, saved.log);
  };

  console.info = (...args) => {
    const logger = getLogger();
    if (!logger) return saved.info(...args);
    const message = formatConsoleArgs(args);
    logger.info(message);
    mirror('info', message, saved.info);
  };

  console.warn = (...args) => {
    const logger = getLogger();
    if (!logger) return saved.warn(...args);
    const message = formatConsoleArgs(args);
    logger.warn(message, firstError(args));
    mirror('warn', message, saved.warn, 'warning');
  };

  // An error while an error is handled, such as one of the logger itself, must not come back here.
  let isHandlingError = false;
  console.error = (...args) => {
    const logger = getLogger();
    if (isHandlingError || !logger) return saved.error(...args);
    isHandlingError = true;
    try {
      const message = formatConsoleArgs(args);
      logger.error(message, firstError(args));
      mirror('error', message, saved.error);
    } catch {
      saved.error(...args);
    } finally {
      isHandlingError = false;
    }
  };

  console.debug = (...args) => {
    if (isDevelopment) mirror('debug', formatConsoleArgs(args), (...report) => console.error(...report));
  };
}

function firstError(args: unknown[]): Error | undefined {
  return args.find((arg) => arg instanceof Error);
}
