/** Files that git does not know yet have no diff and no counts of their own, so both are made here. */
import { lstatSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as letOthersWork } from 'node:timers/promises';

/** Larger files are never read: builds and logs would otherwise be read again every few seconds. */
export const MAX_UNTRACKED_FILE_BYTES = 1024 * 1024;

/** How far into a file git looks for the NUL that makes it binary. */
const BINARY_CHECK_BYTES = 8000;

/** How long reading may keep everything else in the program waiting. */
const SLICE_MS = 10;

/** Null for what has no place in a diff: links, folders, large or binary files, and what cannot be read. */
function readUntrackedFileContent(worktreePath: string, relPath: string): string | null {
  const path = join(worktreePath, relPath);
  try {
    const file = lstatSync(path); // a link may lead to a file outside the worktree
    if (!file.isFile() || file.size > MAX_UNTRACKED_FILE_BYTES) return null;
    const bytes = readFileSync(path);
    return bytes.subarray(0, BINARY_CHECK_BYTES).includes(0) ? null : bytes.toString('utf8');
  } catch {
    return null; // gone by now, or not ours to read
  }
}

/** What git would print for the file if it were staged, but for an empty last row after the last line break. */
export function createUntrackedFileDiffBlock(relPath: string, content: string): string {
  const rows = content.split('\n');
  return [
    `diff --git a/${relPath} b/${relPath}`,
    'new file mode 100644',
    'index 0000000..0000000',
    '--- /dev/null',
    `+++ b/${relPath}`,
    `@@ -0,0 +1,${rows.length} @@`,
    ...rows.map((row) => `+${row}`),
    '',
  ].join('\n');
}

export async function createDiffForUntrackedFiles(
  worktreePath: string,
  files: readonly string[],
): Promise<string> {
  let diff = '';
  for await (const { file, content } of readUntrackedFiles(worktreePath, files)) {
    diff += createUntrackedFileDiffBlock(file, content);
  }
  return diff;
}

/** One for each line break, as `wc -l` counts. */
export async function countUntrackedAdditions(
  worktreePath: string,
  files: readonly string[],
): Promise<number> {
  let additions = 0;
  for await (const { content } of readUntrackedFiles(worktreePath, files)) {
    additions += countRows(content) - 1;
  }
  return additions;
}

/** The rows that a file's block has. The page counts those, and they are one more than its line breaks. */
export function countRows(content: string): number {
  let rows = 1;
  for (let at = content.indexOf('\n'); at >= 0; at = content.indexOf('\n', at + 1)) rows++;
  return rows;
}

/** Leaves out those without content. */
export async function* readUntrackedFiles(
  worktreePath: string,
  files: readonly string[],
): AsyncGenerator<{ file: string; content: string }> {
  let sliceEnd = performance.now() + SLICE_MS;
  for (const file of files) {
    if (performance.now() > sliceEnd) {
      await letOthersWork();
      sliceEnd = performance.now() + SLICE_MS;
    }
    const content = readUntrackedFileContent(worktreePath, file);
    if (content !== null) yield { file, content };
  }
}
