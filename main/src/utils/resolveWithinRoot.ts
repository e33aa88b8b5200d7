import { readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, sep } from 'node:path';
import { isWithin } from './isWithin';

/** The system itself follows no more of them, and opens nothing behind. */
const MAX_LINKS = 40;

/**
 * Where `fullPath` really leads, when that lies in `root`; throws otherwise. Whoever opens something opens the answer,
 * so that it is what was checked. The path need not exist yet.
 */
export function resolveWithinRoot(root: string, fullPath: string, label: string): string {
  const resolved = followLinks(fullPath);
  if (isWithin(resolved, followLinks(root))) return resolved;
  throw new Error(`${label} is outside ${root}`);
}

/** Where something written to `path` would land. Neither it nor the folders on the way need exist. */
export function followLinks(path: string, linksLeft = MAX_LINKS): string {
  try {
    return realpathSync.native(path); // the other one is wrong about a link to `other-link/..`
  } catch {
    // Nothing is there, or a link that leads nowhere yet.
  }
  const parent = dirname(path);
  if (parent === path) return path;
  const folder = followLinks(parent, linksLeft);
  const place = join(folder, basename(path));
  const target = linkTarget(place);
  if (target === undefined || linksLeft === 0) return place;
  return followLinks(isAbsolute(target) ? target : folder + sep + target, linksLeft - 1);
}

function linkTarget(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined; // no link
  }
}
