/** Brings the window back where the user left it. */
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../shared/utils/isRecord';
import type { Rectangle, ShellWindow } from '../shell';
import { OWNER_ONLY_FILE } from './ownerOnly';

const FILE_NAME = 'window-state.json';
const SAVE_INTERVAL_MS = 500;

const FIRST_RUN_MAX_WIDTH = 1600;
const FIRST_RUN_MAX_HEIGHT = 1000;
const FIRST_RUN_SHARE = 0.8;
export const MIN_WINDOW_WIDTH = 800;
export const MIN_WINDOW_HEIGHT = 600;

/** Nobody leaves a window so small or so far away; such a file was damaged. */
const SLIVER_PIXELS = 100;
const ABSURD_COORDINATE = 50_000;

export interface SavedWindowState {
  /** Where the window returns to when it is no longer maximized. Whole pixels. */
  bounds: Rectangle;
  maximized: boolean;
}

type FollowedWindow = Pick<
  ShellWindow,
  'on' | 'isDestroyed' | 'isMaximized' | 'isMinimized' | 'isFullScreen' | 'getBounds'
>;

/** Null on a first run, which is also what a damaged file means. */
export function readWindowState(stateDir: string): SavedWindowState | null {
  try {
    return sanitizeWindowState(JSON.parse(readFileSync(join(stateDir, FILE_NAME), 'utf8')));
  } catch {
    return null;
  }
}

export function sanitizeWindowState(raw: unknown): SavedWindowState | null {
  if (!isRecord(raw) || !isRecord(raw.bounds)) return null;
  // A wrong flag was not written here, so the numbers beside it are not trusted either.
  if (typeof raw.maximized !== 'boolean') return null;
  const { x, y, width, height } = raw.bounds;
  if (!isCoordinate(x) || !isCoordinate(y) || !isLength(width) || !isLength(height)) return null;
  return {
    bounds: { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) },
    maximized: raw.maximized,
  };
}

/** Most of the work area, in its middle. */
export function defaultWindowBounds(workArea: Rectangle): Rectangle {
  const fit = (available: number, least: number, most: number) =>
    Math.round(Math.min(most, Math.max(least, FIRST_RUN_SHARE * available)));
  const width = fit(workArea.width, MIN_WINDOW_WIDTH, FIRST_RUN_MAX_WIDTH);
  const height = fit(workArea.height, MIN_WINDOW_HEIGHT, FIRST_RUN_MAX_HEIGHT);
  return {
    x: Math.round(workArea.x + (workArea.width - width) / 2),
    y: Math.round(workArea.y + (workArea.height - height) / 2),
    width,
    height,
  };
}

/** How much of its upper edge a window must show for the user to take hold of it. */
const GRIP_PIXELS = 50;

/** Whether the window could be seen and moved. The screen it was left on may be gone. No screens, no objection. */
export function isWithinReach({ x, y, width }: Rectangle, screens: readonly Rectangle[]): boolean {
  const isOn = (screen: Rectangle) =>
    x + width >= screen.x + GRIP_PIXELS &&
    x + GRIP_PIXELS <= screen.x + screen.width &&
    y >= screen.y - GRIP_PIXELS &&
    y + GRIP_PIXELS <= screen.y + screen.height;
  return screens.length === 0 || screens.some(isOn);
}

/** Blocks until the state is on disk, so that the last move before a quit is not lost. Never throws. */
export function saveWindowState(stateDir: string, state: SavedWindowState): void {
  const path = join(stateDir, FILE_NAME);
  const unfinished = `${path}.${process.pid}.tmp`;
  try {
    writeFileSync(unfinished, JSON.stringify(state), { mode: OWNER_ONLY_FILE });
    renameSync(unfinished, path); // a crash in between leaves the previous state whole
  } catch (error) {
    console.error('[windowState] failed to persist window state:', error);
    try {
      rmSync(unfinished, { force: true });
    } catch {
      // The folder that refused the state may refuse this too.
    }
  }
}

/** Saves where the window is while it moves, and at the latest when it closes. */
export function attachWindowStatePersistence(window: FollowedWindow, stateDir: string): void {
  let state: SavedWindowState = { bounds: window.getBounds(), maximized: window.isMaximized() };
  let saving: NodeJS.Timeout | undefined;

  const save = () => {
    saving = undefined;
    saveWindowState(stateDir, state);
  };
  const follow = () => {
    if (window.isDestroyed()) return;
    state = observe(window, state);
    saving ??= setTimeout(save, SAVE_INTERVAL_MS);
  };
  window.on('moved', follow);
  window.on('resized', follow);
  window.on('stateChanged', follow);
  window.on('closed', () => {
    if (!saving) return;
    clearTimeout(saving);
    save();
  });
}

/** Only an ordinary window tells where it returns to. */
function observe(window: FollowedWindow, last: SavedWindowState): SavedWindowState {
  if (window.isMinimized() || window.isFullScreen()) return last;
  if (window.isMaximized()) return { bounds: last.bounds, maximized: true };
  return { bounds: window.getBounds(), maximized: false };
}

function isCoordinate(value: unknown): value is number {
  return Number.isFinite(value) && Math.abs(value as number) <= ABSURD_COORDINATE;
}

function isLength(value: unknown): value is number {
  return isCoordinate(value) && value >= SLIVER_PIXELS;
}
