import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { isWithin } from './isWithin';

const MAX_SYMLINK_HOPS = 8;

/**
 * Where `fullPath` really leads, when that lies in `root`; throws otherwise. Whoever opens something opens the answer,
 * so that it is what was checked. The path need not exist yet.
 */
export function resolveWithinRoot(root: string, fullPath: string, label: string): string {
  const resolved = resolveForContainment(resolveLeafSymlinkChain(fullPath));
  if (isWithin(resolved, realPathOr(root, root))) return resolved;
  throw new Error(`${label} is outside ${root}`);
}

/** Follows links by hand: one that leads nowhere has no real path, but a file written to it would have a place. */
function resolveLeafSymlinkChain(fullPath: string): string {
  let path = fullPath;
  for (let hop = 0; hop < MAX_SYMLINK_HOPS; hop += 1) {
    try {
      if (!lstatSync(path).isSymbolicLink()) return path;
      path = resolve(dirname(path), readlinkSync(path));
    } catch {
      return path; // nothing is there
    }
  }
  return path;
}

/** The real path of the nearest folder that exists, with the rest behind it. */
function resolveForContainment(path: string): string {
  const missing: string[] = [];
  for (let existing = path; ; existing = dirname(existing)) {
    const real = realPathOr(existing, null);
    if (real !== null) return join(real, ...missing);
    if (dirname(existing) === existing) return path;
    missing.unshift(basename(existing));
  }
}

function realPathOr<Otherwise>(path: string, otherwise: Otherwise): string | Otherwise {
  try {
    return realpathSync(path);
  } catch {
    return otherwise;
  }
}
