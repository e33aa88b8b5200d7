import { existsSync, readlinkSync } from 'node:fs';
import { dirname } from 'node:path';
import { runToolCapture } from '../../utils/commandRunner';
import { listProcessGroups } from '../../utils/processListing';
import { endProcesses } from '../../utils/processTree';
import { ShellDetector } from '../../utils/shellDetector';
import { getShellPath } from '../../utils/shellPath';
import { type Environment, STARTED_BY_PERSON, stampSpawnMarker } from '../../utils/spawnMarker';

/** What we use of a pseudo-terminal. */
export interface PseudoTerminal {
  readonly pid: number;
  write(data: string): void;
  resize(cols: number, rows: number): void;
  kill(): void;
  onData(callback: (chunk: string) => void): unknown;
  onExit(callback: (exit: { exitCode: number }) => void): unknown;
}

export interface TerminalOptions {
  name: string;
  cols: number;
  rows: number;
  cwd: string;
  env: Record<string, string>;
}

export type SpawnTerminal = (file: string, args: string[], options: TerminalOptions) => PseudoTerminal;

/** Until the page says how much room there is. */
export const INITIAL_SIZE = { cols: 80, rows: 30 };

/** A process of ours that the user may know about, for whoever lists what runs on the machine. */
export interface OwnedShell {
  pid: number;
  /** The run, or the session, that it belongs to. */
  runId: string;
  terminalId: string;
  worktreePath: string;
}

/** Starts the user's own shell, as their terminal application would. */
export function spawnShell(
  spawn: SpawnTerminal,
  folder: string,
  variables: Environment = {},
): { pty: PseudoTerminal; shellType: string } {
  const shell = ShellDetector.getDefaultShell();
  const env = {
    ...process.env,
    PATH: getShellPath(),
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    LANG: process.env.LANG || 'en_US.UTF-8',
    ...variables,
  };
  const pty = spawn(shell.path, shell.args, {
    ...INITIAL_SIZE,
    name: env.TERM, // the terminal library sets TERM to it
    cwd: folder,
    env: stampSpawnMarker(env, folder, STARTED_BY_PERSON),
  });
  return { pty, shellType: shell.name };
}

const PATIENCE_MS = 2_000;

/**
 * Ends the shell with everything that runs in its terminal, also what would survive a hangup. Resolves when all of it
 * has gone. Only daemons stay, which have left the terminal.
 */
export async function endShell(pty: PseudoTerminal): Promise<void> {
  const inTerminal = await listTerminal(pty.pid); // with the end of the shell they lose their terminal
  pty.kill();
  await endProcesses(inTerminal, PATIENCE_MS);
}

async function listTerminal(shellPid: number): Promise<number[]> {
  if (process.platform === 'win32') return []; // a console there takes its processes along
  const rows = await listProcessGroups().catch(() => []);
  const sessionOf = (wanted: number) => rows.find(({ pid }) => pid === wanted)?.session;
  const session = sessionOf(shellPid);
  // A shell that has only just started is still in our own session.
  if (session === undefined || session === sessionOf(process.pid)) return [shellPid];
  return rows.filter((row) => row.session === session).map(({ pid }) => pid);
}

/** The folder, or the nearest one around it that still exists. */
export function nearestFolder(folder: string): string {
  return existsSync(folder) || dirname(folder) === folder ? folder : nearestFolder(dirname(folder));
}

/** Where the process works now. Rejects when that cannot be told, which on Windows is always. */
export async function currentFolderOf(pid: number): Promise<string> {
  if (process.platform === 'linux') return existing(readlinkSync(`/proc/${pid}/cwd`));
  const { stdout } = await runToolCapture('lsof', '/', ['-a', '-p', String(pid), '-d', 'cwd', '-Fn']);
  return existing(/^n(.*)$/m.exec(stdout)?.[1] ?? '');
}

function existing(folder: string): string {
  if (!existsSync(folder)) throw new Error(`The folder "${folder}" is gone`);
  return folder;
}
