// Tells whether the built program is older than its sources.
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './installed.mjs';

const SOURCES = ['main/src', 'shared', 'renderer', 'scripts', 'package-lock.json'];

/**
 * The time of the file `built` inside `out` stands for the whole build. Without that file
 * everything counts as stale.
 */
export function isStale(out = join(root, 'dist')) {
  const stamp = join(out, 'built');
  if (!existsSync(stamp)) return true;
  const builtAt = statSync(stamp).mtimeMs;
  return SOURCES.some((source) => hasNewer(join(root, source), builtAt));
}

/**
 * A folder's own time counts as well, since removing a file changes that and leaves no newer file
 * behind.
 */
function hasNewer(path, time) {
  const entry = statSync(path);
  if (entry.mtimeMs > time) return true;
  return entry.isDirectory() && readdirSync(path).some((name) => hasNewer(join(path, name), time));
}
