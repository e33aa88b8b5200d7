/** Where git keeps what it knows of a checkout, as its own links say. Starting git for that takes far longer. */
import { readFileSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';

/** The folder that git keeps for a checkout, and for a worktree also the one that it shares with the others. */
export function gitFoldersOf(directory: string): string[] {
  const root = checkoutOf(directory);
  return root === undefined ? [] : gitFoldersAt(root);
}

export function checkoutOf(directory: string): string | undefined {
  const place = join(directory, '.git');
  if (textOf(place) !== undefined || textOf(join(place, 'HEAD')) !== undefined) return directory;
  const parent = dirname(directory);
  return parent === directory ? undefined : checkoutOf(parent);
}

export function gitFoldersAt(root: string): string[] {
  const place = join(root, '.git');
  const link = lineOf(place)?.match(/^gitdir: (.*)/s)?.[1];
  const folder = link === undefined ? place : resolve(root, link);
  const shared = lineOf(join(folder, 'commondir'));
  return shared === undefined ? [folder] : [folder, resolve(folder, shared)];
}

/** As git reads its links: only the end of the line goes. */
function lineOf(file: string): string | undefined {
  return textOf(file)?.replace(/[\r\n]+$/, '');
}

/** Undefined for what is no file, or cannot be read. */
export function textOf(file: string): string | undefined {
  try {
    // Reading a pipe would wait for ever.
    return statSync(file).isFile() ? readFileSync(file, 'utf8') : undefined;
  } catch {
    return undefined;
  }
}
