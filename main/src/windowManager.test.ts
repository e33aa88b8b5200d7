/*
 * Tries the window's title, its opening and the loading of the development page without a real
 * window or server. The opening is stopped at its first step, so one faked dependency is enough.
 * The loading runs on fake timers, which lets the test place itself on either side of a pause.
 */
import { expect, test, vi } from 'vitest';
import { recordingLogger } from '../../test/builders';
import { appTitle, loadDevUrlWithRetry, WindowManager, type WindowManagerDeps } from './windowManager';

const inWorktree = '/x/worktrees/feature/dev-mode-worktree-label';

// The rows follow the order of the checks: a token wins even in a packaged program and outside a
// worktree, and packaging then hides the worktree's name.
test.each([
  [{ HALVORAN_VERIFY_TOKEN: 'abc' }, false, inWorktree, 'Halvoran — verify abc'],
  [{ HALVORAN_VERIFY_TOKEN: 'abc' }, true, '/x', 'Halvoran — verify abc'],
  [{ HALVORAN_VERIFY_TOKEN: '' }, false, inWorktree, 'Halvoran [feature/dev-mode-worktree-label]'],
  [{}, true, inWorktree, 'Halvoran'],
  [{}, false, '/x', 'Halvoran'],
])('with %j (packaged: %s) in %s the title is "%s"', (env, isPackaged, folder, title) => {
  expect(appTitle(env, isPackaged, folder)).toBe(title);
});

test('a second start while the window is being opened opens no other', async () => {
  // Failing here ends `openWindow` before it touches the shell, so the missing dependencies are
  // never read.
  const readSavedWindow = vi.fn(() => Promise.reject(new Error('no screen')));
  const windows = new WindowManager({ readSavedWindow } as unknown as WindowManagerDeps);
  // The second call comes before the first has settled and gets the same pending promise, hence
  // two rejections from one read.
  const opened = await Promise.allSettled([windows.createWindow(), windows.createWindow()]);
  expect(opened.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect(readSavedWindow).toHaveBeenCalledOnce();
  // A failed opening must not be kept: `finally` clears it, so this call reads again.
  await expect(windows.createWindow()).rejects.toThrow('no screen');
  expect(readSavedWindow).toHaveBeenCalledTimes(2);
});

test('the development page is tried six times, 750 ms apart', async () => {
  vi.useFakeTimers();
  const logger = recordingLogger();
  // Counts down with each call: 2 and 1 throw, 0 lets the third attempt through.
  let fails = 2;
  const loadUrl = vi.fn(async () => {
    if (fails-- > 0) throw new Error('no server');
  });
  const loaded = loadDevUrlWithRetry({ loadUrl }, 'http://localhost:4521/', logger);
  await vi.advanceTimersByTimeAsync(749);
  expect(loadUrl).toHaveBeenCalledTimes(1);
  // 749 + 751 = 1500 ms, exactly two pauses.
  await vi.advanceTimersByTimeAsync(751);
  await loaded;
  expect(logger.lines).toEqual([
    'warn: [Main] dev renderer load failed (attempt 1/6): Error: no server',
    'warn: [Main] dev renderer load failed (attempt 2/6): Error: no server',
  ]);

  // Infinity less one is still Infinity, so no attempt succeeds.
  fails = Number.POSITIVE_INFINITY;
  // Caught before the timers run, or the rejection would go unhandled in the meantime.
  const failure = loadDevUrlWithRetry({ loadUrl }, 'http://localhost:4521/', logger).catch(String);
  await vi.runAllTimersAsync();
  expect(await failure).toBe('Error: no server');
  // The two warnings from before and six new ones.
  expect(logger.lines).toHaveLength(8);
});
