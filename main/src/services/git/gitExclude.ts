import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { askGit } from './askGit';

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
    const answer = await askGit(directory, ['rev-parse', '--git-path', 'info/exclude']);
    return { added: appendMissingLines(resolve(directory, answer.replace(/\n$/, '')), lines) };
  } catch (error) {
    logger.warn(`${label} Could not write git's exclude file for ${directory}`, {
      error: errorMessage(error),
    });
    return null;
  }
}

/** Reads and writes in one go, so that two callers never add the same line or mix theirs. */
function appendMissingLines(file: string, lines: readonly string[]): string[] {
  const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
  const present = new Set(text.split(/\r?\n/));
  const missing = [...new Set(lines)].filter((line) => !present.has(line));
  if (missing.length === 0) return [];
  const lineEnd = text === '' || text.endsWith('\n') ? '' : '\n';
  mkdirSync(dirname(file), { recursive: true });
  appendFileSync(file, `${lineEnd}${missing.join('\n')}\n`);
  return missing;
}
