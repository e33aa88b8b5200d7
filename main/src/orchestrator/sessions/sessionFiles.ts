/** The files of a session's worktree, as far as a person may look at them. Nothing here writes. */
import type { Dirent, Stats } from 'node:fs';
import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import { isAbsolute, join, normalize, relative, sep } from 'node:path';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { RunFileContent, RunFileEntry } from '../../../../shared/types/sessionFiles';
import { statement } from '../../database/statement';
import { isWithin } from '../../utils/isWithin';
import { RunFileError } from './runFileError';

/** Larger files are not shown as text. */
export const MAX_VIEWABLE_BYTES = 1024 * 1024;
/** How far into a file a NUL byte makes it a binary one. */
const SNIFFED_BYTES = 8_000;

const selectWorktree = statement<[sessionId: string], { worktree_path: string }>(
  'SELECT worktree_path FROM sessions WHERE id = ?',
);

export async function listSessionFiles(
  db: DatabaseLike,
  sessionId: string,
  relPath: string,
): Promise<RunFileEntry[]> {
  return listFilesInWorktree(resolveSessionWorktreePath(db, sessionId), relPath);
}

export async function readSessionFile(
  db: DatabaseLike,
  sessionId: string,
  relPath: string,
): Promise<RunFileContent> {
  return readFileInWorktree(resolveSessionWorktreePath(db, sessionId), relPath);
}

export function resolveSessionWorktreePath(db: DatabaseLike, sessionId: string): string {
  const session = selectWorktree(db).get(sessionId);
  if (!session) throw new RunFileError('session-not-found', `Session ${sessionId} not found`);
  if (!session.worktree_path) throw new RunFileError('no-worktree', `Session ${sessionId} has no worktree`);
  return session.worktree_path;
}

/** One folder, without what is in its folders: folders first, then by name. */
export async function listFilesInWorktree(worktreePath: string, relPath: string): Promise<RunFileEntry[]> {
  const folder = resolveInsideWorktree(worktreePath, relPath);
  await assertWithinWorktree(worktreePath, folder);
  const entries = await readFolder(folder, relPath);
  const listed = await Promise.all(
    entries
      .filter(({ name }) => name !== '.git')
      .map(async (entry) => {
        const path = join(folder, entry.name);
        const facts = await factsAbout(entry, path);
        return { name: entry.name, path: wirePath(worktreePath, path), ...facts };
      }),
  );
  return listed.sort(
    (a, b) =>
      Number(b.isDirectory) - Number(a.isDirectory) ||
      a.name.toLowerCase().localeCompare(b.name.toLowerCase()),
  );
}

export async function readFileInWorktree(worktreePath: string, relPath: string): Promise<RunFileContent> {
  const file = resolveInsideWorktree(worktreePath, relPath);
  await assertWithinWorktree(worktreePath, file);
  const facts = await statOf(file, relPath);
  // Reading a pipe would wait for its writer for good.
  if (!facts.isFile()) throw new RunFileError('not-a-file', `Not a regular file: ${relPath}`);

  const answer = { path: wirePath(worktreePath, file), size: facts.size };
  if (facts.size > MAX_VIEWABLE_BYTES) return { ...answer, content: null, unviewableReason: 'too-large' };
  const bytes = await readFile(file);
  const isBinary = bytes.subarray(0, SNIFFED_BYTES).includes(0);
  return isBinary
    ? { ...answer, content: null, unviewableReason: 'binary' }
    : { ...answer, content: bytes.toString('utf8'), unviewableReason: null };
}

/** By the text of the path alone; links are looked at by `assertWithinWorktree`. */
export function resolveInsideWorktree(worktreePath: string, relPath: string | undefined): string {
  if (!relPath) return worktreePath;
  const path = normalize(relPath);
  if (isAbsolute(path) || path === '..' || path.startsWith(`..${sep}`)) {
    throw new RunFileError('invalid-path', `Invalid path: ${relPath}`);
  }
  return join(worktreePath, path);
}

/** Follows every link on the way. The errors name the path as the caller knows it. */
export async function assertWithinWorktree(worktreePath: string, targetAbs: string): Promise<void> {
  const root = await realpath(worktreePath).catch(() => {
    throw new RunFileError('worktree-missing', 'Worktree no longer exists on disk');
  });
  if (targetAbs === worktreePath) return;
  const target = await realpath(targetAbs).catch(() => {
    throw new RunFileError('not-found', `Path not found: ${relative(worktreePath, targetAbs)}`);
  });
  if (!isWithin(target, root)) throw new RunFileError('invalid-path', 'Path resolves outside the worktree');
}

async function readFolder(folder: string, relPath: string): Promise<Dirent[]> {
  if (!(await statOf(folder, relPath)).isDirectory()) {
    throw new RunFileError('not-a-directory', `Not a directory: ${relPath}`);
  }
  return readdir(folder, { withFileTypes: true });
}

/** A link is shown as what it leads to, and one that leads nowhere as a file. */
async function factsAbout(entry: Dirent, path: string): Promise<Pick<RunFileEntry, 'isDirectory' | 'size'>> {
  if (entry.isDirectory()) return { isDirectory: true };
  const facts = await stat(path).catch(() => null); // gone since the folder was read, or a dead link
  return facts?.isDirectory() ? { isDirectory: true } : { isDirectory: false, size: facts?.size ?? 0 };
}

async function statOf(path: string, relPath: string): Promise<Stats> {
  try {
    return await stat(path);
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') {
      throw new RunFileError('not-found', `File not found: ${relPath}`);
    }
    throw error;
  }
}

function wirePath(worktreePath: string, path: string): string {
  return relative(worktreePath, path).split(sep).join('/');
}
