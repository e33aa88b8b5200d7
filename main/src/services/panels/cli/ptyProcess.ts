import { spawn } from 'node-pty';
import { cmdCommandLine, cmdExeInvocation } from '../../../utils/windowsCommandLine';
import { isWindowsShellShim } from '../../../utils/windowsShim';
import type { PtyHandle } from './cliContract';

/** The page sends the real size as soon as it shows the terminal. */
const INITIAL_SIZE = { cols: 120, rows: 30 };

export function spawnPty(
  command: string,
  args: readonly string[],
  cwd: string,
  env: Record<string, string>,
): PtyHandle {
  const options = { name: 'xterm-256color', ...INITIAL_SIZE, cwd, env };
  if (!isWindowsShellShim(command)) return spawn(command, [...args], options);
  const viaCmd = cmdExeInvocation(cmdCommandLine([command, ...args]));
  return spawn(viaCmd.command, viaCmd.args.join(' '), options); // one text goes through unquoted
}

/** A process that a signal ended has no exit code, and the PTY says 0. Shells count from 128. */
export function exitCodeOf({ exitCode, signal }: { exitCode: number; signal?: number }): number {
  return signal && exitCode === 0 ? 128 + signal : exitCode;
}
