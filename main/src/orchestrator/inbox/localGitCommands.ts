/**
 * The git commands by which an agent records its own work. They reach no remote and destroy nothing that somebody else
 * has made, so they need nobody's leave.
 *
 * Bundled into processes of their own.
 */
import { execFile } from 'node:child_process';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { isWithin } from '../../utils/isWithin';
import { followLinks } from '../../utils/resolveWithinRoot';
import { readShellLine, type ShellCommand } from '../shellLine';

const LOCAL_WRITES = new Set(['add', 'commit', 'restore', 'rm', 'mv']);

/** Ask `runsOwnHooks` too before a command runs unasked. */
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
    args.every(({ rest, text }) => rest === 'nothing' || (rest === 'files' && /^[\w./]/.test(text)))
  );
}

/**
 * Whether git would run hooks that lie among the worktree's own files, where the agent may have written them. Also
 * when that cannot be found out.
 */
export async function runsOwnHooks(worktreePath: string): Promise<boolean> {
  try {
    const question = ['rev-parse', '--git-path', 'hooks', '--git-common-dir'];
    const { stdout } = await promisify(execFile)('git', question, { cwd: worktreePath });
    const [hooks = '', gitFolder = ''] = stdout
      .split('\n')
      .map((path) => followLinks(resolve(worktreePath, path)));
    return isWithin(hooks, followLinks(worktreePath)) && !isWithin(hooks, gitFolder);
  } catch {
    return true;
  }
}
