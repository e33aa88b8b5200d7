import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { gitFoldersOf } from './gitFolders';

/**
 * Keeps files that the program writes into a worktree out of its status, without touching a tracked ignore file.
 * The entries hold for every worktree of the repository: git reads no exclude file of a single one.
 *
 * Answers the lines that were missing, or null when there is no repository or the file cannot be written.
 */
export async function ensureGitExcludeEntries(
  directory: string,
  lines: readonly string[],
  { logger, label }: { logger: LoggerLike; label: string },
): Promise<{ added: string[] } | null> {
  try {
    return { added: appendMissingLines(excludeFileOf(directory), lines) };
  } catch (error) {
    logger.warn(`${label} Could not write git's exclude file for ${directory}`, {
      error: errorMessage(error),
    });
    return null;
  }
}

function excludeFileOf(directory: string): string {
  const shared = gitFoldersOf(directory).at(-1);
  // The link of a worktree can outlive its repository.
  if (shared === undefined || !existsSync(join(shared, 'HEAD'))) throw new Error('There is no repository');
  return join(shared, 'info/exclude');
}

/** Earlier versions hid the whole folder, and with it what people keep in their project. */
const TOO_MUCH = '.halvoran/';
/** What nobody wants to see of it. */
const OURS = ['worktrees/', 'prototype/', 'build-slots/', 'interactive-mcp.json'].map(
  (name) => `/.halvoran/${name}`,
);

/** Reads and writes in one go, so that two callers never add the same line or mix theirs. */
function appendMissingLines(file: string, wanted: readonly string[]): string[] {
  const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
  const present = text.split(/\r?\n/);
  const lines = present.includes(TOO_MUCH) ? [...OURS, ...wanted] : wanted;
  const missing = [...new Set(lines)].filter((line) => !present.includes(line));
  if (missing.length === 0) return [];
  const kept = text.replace(/^\.halvoran\/(\r?\n|$)/gm, '');
  const lineEnd = kept === '' || kept.endsWith('\n') ? '' : '\n';
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, `${kept}${lineEnd}${missing.join('\n')}\n`);
  return missing;
}
