/**
 * The git commands by which an agent records its own work. They reach no remote and destroy nothing that somebody else
 * has made, so they need nobody's leave.
 *
 * Bundled into processes of their own.
 */
import { execFile } from 'node:child_process';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { isWithin } from '../../utils/isWithin';
import { followLinks } from '../../utils/resolveWithinRoot';
import { readShellLine, type ShellCommand } from '../shellLine';
import { isGuarded } from '../writableFiles';

const LOCAL_WRITES = new Set(['add', 'commit', 'restore', 'rm', 'mv']);

/** Ask `runsOwnPrograms` too before a command runs unasked. */
export function isLocalOnlyGitWriteCommand(rawCommand: string): boolean {
  const line = rawCommand.trim();
  if (/[\r\n]/.test(line) || /[<>&]/.test(line.replaceAll('&&', ''))) return false;
  const commands = readShellLine(line) ?? [];
  return commands.length > 0 && commands.every(isLocalGitWrite);
}

export function isLocalGitWrite({ isPlain, words: [program, subcommand, ...args] }: ShellCommand): boolean {
  return (
    isPlain &&
    program?.text === 'git' &&
    subcommand?.rest === 'nothing' &&
    LOCAL_WRITES.has(subcommand.text) &&
    // It moves a file into `.git` as well, and only then finds that it cannot record that.
    !(subcommand.text === 'mv' && args.some(({ rest, text }) => rest === 'files' || isGuarded(text))) &&
    args.every(({ rest, text }) => rest === 'nothing' || (rest === 'files' && /^[\w./]/.test(text)))
  );
}

/**
 * Whether git would run programs that the worktree's own files name, since the agent may have written these: hooks, or
 * the settings of a repository in it, which git looks into as well. Also when that cannot be found out.
 */
export async function runsOwnPrograms(worktreePath: string): Promise<boolean> {
  const ask = async (...question: string[]) => {
    const options = { cwd: worktreePath, maxBuffer: LONGEST_LISTING_BYTES };
    return (await promisify(execFile)('git', question, options)).stdout;
  };
  try {
    const worktree = followLinks(worktreePath);
    const places = (await ask('rev-parse', '--git-path', 'hooks', '--git-common-dir')).split('\n');
    const [hooks = '', gitFolder = ''] = places.map((path) => followLinks(resolve(worktree, path)));
    if (isWithin(hooks, worktree) && !isWithin(hooks, gitFolder)) return true;
    const entries = (await ask('ls-files', '-z', '--stage', '--others')).split('\0');
    return entries.flatMap(repositoryIn).some((path) => !isKeptIn(gitFolder, join(worktree, path)));
  } catch {
    return true;
  }
}

const LONGEST_LISTING_BYTES = 256 * 1024 * 1024;

/** A submodule, or a repository that git does not know yet, which it lists as a folder. */
function repositoryIn(entry: string): string[] {
  if (entry.startsWith('160000 ')) return [entry.slice(entry.indexOf('\t') + 1)];
  return entry.endsWith('/') ? [entry] : [];
}

/** Whether the settings of a submodule lie with those of the worktree, or it has none. */
function isKeptIn(gitFolder: string, submodule: string): boolean {
  const place = join(submodule, '.git');
  if (!existsSync(place)) return true;
  const link = statSync(place).isFile() ? /^gitdir: (.*)/.exec(readFileSync(place, 'utf8'))?.[1] : undefined;
  return link !== undefined && isWithin(followLinks(resolve(submodule, link)), gitFolder);
}
