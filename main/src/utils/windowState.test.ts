import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { Events } from '../shell/events';
import type { WindowEvents } from '../shell/window';
import { armRelaunchIfRequested, cancelRelaunchOnQuit, requestRelaunchOnQuit } from './relaunchIntent';
import {
  attachWindowStatePersistence,
  defaultWindowBounds,
  isWithinReach,
  readWindowState,
  sanitizeWindowState,
  saveWindowState,
} from './windowState';

const bounds = { x: 10, y: 20, width: 900, height: 700 };

// The saves wait on a timer, so a test can look at the folder before and after one is due.
beforeEach(() => void vi.useFakeTimers());

/**
 * Has just what the persistence asks of a window; tests set its state and send its events by hand.
 */
class TestWindow extends Events<WindowEvents> {
  bounds = bounds;
  state: 'normal' | 'maximized' | 'minimized' | 'full screen' = 'normal';
  isDestroyed = () => false;
  isMaximized = () => this.state === 'maximized';
  isMinimized = () => this.state === 'minimized';
  isFullScreen = () => this.state === 'full screen';
  getBounds = () => this.bounds;

  /**
   * Sets state and place before it emits, because the listeners read the window at once. The
   * spread takes the constant above, not the field, so only x differs from one call to the next.
   */
  become(state: TestWindow['state'], x: number): void {
    this.state = state;
    this.bounds = { ...bounds, x };
    this.emit('stateChanged');
    this.emit('resized');
  }
}

test('a window returns to where it was before it was maximized', () => {
  const folder = temporaryFolder();
  const window = new TestWindow();
  attachWindowStatePersistence(window, folder);
  window.become('normal', 50);
  // From here on the bounds are not those to return to: maximized changes only the flag, minimized
  // nothing at all, so x stays 50.
  window.become('maximized', 0);
  window.become('minimized', -9000);
  // All six events share the one timer that the first of them started, and it has not fired yet.
  expect(readWindowState(folder)).toBeNull();
  vi.advanceTimersByTime(1000);
  expect(readWindowState(folder)).toEqual({ bounds: { ...bounds, x: 50 }, maximized: true });

  window.become('normal', 60);
  // No time passes after the last move, so it is the closing that writes the waiting state.
  window.emit('closed');
  expect(readWindowState(folder)).toEqual({ bounds: { ...bounds, x: 60 }, maximized: false });
});

// Fractions are rounded, 10.4 to 10. Any other flaw discards the whole state rather than the one
// bad value.
test.each<[string, unknown, unknown]>([
  ['fractions', { bounds: { ...bounds, x: 10.4 }, maximized: true }, { bounds, maximized: true }],
  ['a flag of another kind', { bounds, maximized: 'true' }, null],
  ['a sliver', { bounds: { ...bounds, width: 3 }, maximized: false }, null],
  ['a place far away', { bounds: { ...bounds, y: 1e9 }, maximized: false }, null],
  ['a missing number', { bounds: { x: 1, y: 2, width: 900 }, maximized: false }, null],
  ['nothing', null, null],
])('a stored state with %s', (_, stored, state) => {
  expect(sanitizeWindowState(stored)).toEqual(state);
});

test('the first window takes most of the screen, within limits', () => {
  // 80 % would be 2752 by 1152, so both upper limits apply; the rest is halved, (3440 - 1600) / 2
  // = 920.
  expect(defaultWindowBounds({ x: 0, y: 0, width: 3440, height: 1440 })).toEqual({
    x: 920,
    y: 220,
    width: 1600,
    height: 1000,
  });
  // The width is 80 %, 1092.8 rounded to 1093, while 590.4 is raised to the least height of 600.
  // The work area's own corner is added: 100 + 136.5 gives 237.
  expect(defaultWindowBounds({ x: 100, y: 30, width: 1366, height: 738 })).toEqual({
    x: 237,
    y: 99,
    width: 1093,
    height: 600,
  });
});

test('a state that cannot be saved costs nothing, and a damaged one is a first run', () => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => {});
  const folder = temporaryFolder();
  // A folder that is not empty stands where the file belongs, so the temporary file can be written
  // but not renamed.
  mkdirSync(join(folder, 'window-state.json/in the way'), { recursive: true });
  saveWindowState(folder, { bounds, maximized: false });
  expect(report).toHaveBeenCalledWith('[windowState] failed to persist window state:', expect.any(Error));
  // The temporary file has been removed again after the failure.
  expect(readdirSync(folder)).toEqual(['window-state.json']);

  const other = temporaryFolder();
  writeFileSync(join(other, 'window-state.json'), '{"bounds":');
  expect(readWindowState(other)).toBeNull();
});

test('the program starts anew once for each wish that was not taken back', () => {
  const relaunch = vi.fn();
  armRelaunchIfRequested(relaunch);
  requestRelaunchOnQuit();
  cancelRelaunchOnQuit();
  armRelaunchIfRequested(relaunch);
  expect(relaunch).not.toHaveBeenCalled();
  requestRelaunchOnQuit();
  armRelaunchIfRequested(relaunch);
  // One request is good for one relaunch, however often it is armed afterwards.
  armRelaunchIfRequested(relaunch);
  expect(relaunch).toHaveBeenCalledOnce();
});

// The window is 900 wide and needs 50 pixels within reach. At x = -1800 it ends at -900, left of
// both screens; at y = 990 its upper edge has only 10 pixels left above the bottom.
test.each([
  ['where it was', { x: 10, y: 20 }, true],
  ['half on the second screen', { x: 1500, y: 20 }, true],
  ['on a screen that is gone', { x: -1800, y: 20 }, false],
  ['below every screen', { x: 10, y: 990 }, false],
])('a window %s', (_, place, isFound) => {
  const screens = [0, 1600].map((x) => ({ x, y: 0, width: 1600, height: 1000 }));
  expect(isWithinReach({ ...bounds, ...place }, screens)).toBe(isFound);
  // An empty list of screens never rules a place out.
  expect(isWithinReach({ ...bounds, ...place }, [])).toBe(true);
});
