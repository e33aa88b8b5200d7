/*
 * Puts the forwarding over the real global console, prints through it, and looks at which of three
 * mocks got the line: the logger, the saved console or the page. A test calls `install` itself,
 * some more than once, since a later call replaces the earlier one. The hooks clear the mocks
 * before a test and put the console back after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installMainConsoleForwarding } from './consoleForwarding';
import type { ShellWindow } from './shell';

/**
 * A copy of the methods, because installing assigns to the console object itself and a plain
 * reference would change with it.
 */
const real = { ...console };
const saved = { log: vi.fn(), error: vi.fn(), warn: vi.fn(), info: vi.fn() };
const logger = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const send = vi.fn();
const window = { isDestroyed: () => false, page: { send } } as unknown as ShellWindow;

beforeEach(() => vi.resetAllMocks());
afterEach(() => void Object.assign(console, real));

function install(
  options: { isDevelopment?: boolean; hasLogger?: boolean; window?: ShellWindow | null } = {},
): void {
  installMainConsoleForwarding({
    // Null means that there is no window, so only undefined falls back to the mock.
    getMainWindow: () => (options.window === undefined ? window : options.window),
    getLogger: () => (options.hasLogger === false ? undefined : logger),
    isDevelopment: options.isDevelopment ?? false,
    saved,
  });
}

test('what is printed reaches the log, with the error that came along', () => {
  install();
  const fault = new Error('no such disk');
  console.log('hello', 42);
  console.error('reading failed:', fault);
  // Debug lines bypass the logger even when there is one, and outside development they are
  // dropped.
  console.debug('nobody hears this');
  expect(logger.info.mock.calls).toEqual([['hello 42']]);
  expect(logger.error.mock.calls).toEqual([
    [expect.stringContaining('reading failed: Error: no such disk'), fault],
  ]);
  expect(send).not.toHaveBeenCalled();
});

test('before there is a log, lines go to the real console as they are', () => {
  install({ hasLogger: false });
  console.warn('early', 1);
  expect(saved.warn.mock.calls).toEqual([['early', 1]]);
});

test('an error while an error is logged goes to the real console, once', () => {
  install();
  // The inner call arrives while the outer one is still being handled, so it must skip the logger
  // or the two would call each other without end.
  logger.error.mockImplementation(() => console.error('the disk is full'));
  console.error('first');
  expect(saved.error.mock.calls).toEqual([['the disk is full']]);
  expect(logger.error).toHaveBeenCalledTimes(1);
});

test('a development run mirrors its lines to the page, and survives a page that takes none', () => {
  install({ isDevelopment: true });
  console.info('hello');
  console.debug('details');
  expect(send.mock.calls).toEqual([
    ['main-log', 'info', 'hello'],
    ['main-log', 'debug', 'details'],
  ]);
  const gone = new Error('gone');
  // The failure is reported through the saved method, as `console.warn` would try the same page
  // again.
  send.mockImplementation(() => {
    throw gone;
  });
  console.warn('hello');
  expect(saved.warn.mock.calls).toEqual([['[Main] Failed to send warning to renderer:', gone]]);

  send.mockReset();
  install({ isDevelopment: true, window: null });
  console.log('nobody there');
  expect(send).not.toHaveBeenCalled();
});
