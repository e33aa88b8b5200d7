/** Which files an agent may write without asking anyone, and which ones never. */
import { homedir } from 'node:os';
import { isAbsolute, join, relative, resolve } from 'node:path';
import { isRecord } from '../../../shared/utils/isRecord';
import { locateHalvoranDirectory } from '../utils/halvoranDirectory';
import { isWithin } from '../utils/isWithin';
import { followLinks, resolveWithinRoot } from '../utils/resolveWithinRoot';

/** Where an agent works. */
export interface Workplace {
  worktreePath: string;
  /** The folder in which its shell stands now, when that is known. */
  cwd?: string | undefined;
}

/** What stands in them is run or obeyed by git, agents and editors, at times without asking anyone. */
const GUARDED_NAMES = new Set([
  ...['.git', '.gitmodules', '.husky', '.idea', '.vscode'],
  ...['.claude', '.codex', '.halvoran', '.mcp.json', '.omp', '.pi'],
]);

export function isGuarded(path: string): boolean {
  return path
    .toLowerCase()
    .split(/[\\/]/)
    .some((name) => GUARDED_NAMES.has(name));
}

/** Only files in the worktree, links followed. What a tool or a shell may read in another way is refused. */
export function mayWriteUnasked(path: string, { worktreePath, cwd }: Workplace): boolean {
  if (path !== path.trim().normalize() || /^~|\p{Cc}/u.test(path)) return false;
  if (path.split(/[\\/]/).includes('..') || !(cwd || isAbsolute(path))) return false;
  try {
    const file = resolveWithinRoot(worktreePath, resolve(cwd ?? '', path), 'File');
    return !isGuarded(relative(followLinks(worktreePath), file)) && !isInDataFolder(file, worktreePath);
  } catch {
    return false;
  }
}

/** The file that a tool call edits; undefined for all other tools. */
export function editedFile(toolName: string, input: unknown): string | undefined {
  if (!['Edit', 'MultiEdit', 'NotebookEdit', 'Write'].includes(toolName) || !isRecord(input))
    return undefined;
  const path = input['file_path'] ?? input['notebook_path'];
  return typeof path === 'string' ? path : undefined;
}

export const OWN_FILE_REASON = "These are Halvoran's own files. No agent may change them.";

/** Our settings name programs that we start, so no agent edits them, whatever it is allowed. */
export function editsOwnFiles(toolName: string, input: unknown, workplace?: Workplace): boolean {
  const path = editedFile(toolName, input)?.trim().normalize();
  if (!path) return false;
  const { worktreePath = '', cwd = worktreePath } = workplace ?? {};
  return isInDataFolder(followLinks(resolve(cwd, path.replace(/^~(?=$|[\\/])/, homedir()))), worktreePath);
}

/** `file` has its links resolved. What runs hand in lies there as well, and so may a sample project. */
function isInDataFolder(file: string, worktreePath: string): boolean {
  const folder = followLinks(locateHalvoranDirectory());
  if (!isWithin(file, folder) || isWithin(file, join(folder, 'artifacts'))) return false;
  const worktree = worktreePath && followLinks(worktreePath);
  return !worktree || worktree === folder || !isWithin(worktree, folder) || !isWithin(file, worktree);
}
