/**
 * Runs git and other command-line tools, always with a list of arguments and never through a shell, with the
 * PATH of the user's own shell.
 */
import { type ChildProcess, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { captureRun, type RunEnd, type ToolRun } from './captureRun';
import { resolveGitCommand } from './gitExecutable';
import type { ToolRunner } from './runElsewhere';
import { getShellPath, shellPathKnown } from './shellPath';
import { type Environment, stampSpawnMarker, withoutSpawnMarker } from './spawnMarker';

/**
 * Goes after git's own options and before every ref, range or path that comes from data, so that a branch named
 * "--force" stays a name. Not `--`: what follows is still read as revisions.
 *
 * `git rev-parse` prints it as a line of its own, unless it runs with `--verify`.
 */
export const END_OF_OPTIONS = '--end-of-options';

/** Whole diffs come through without a cap of their own. */
const DEFAULT_MAX_BUFFER = 256 * 1024 * 1024;

export interface SyncRunOptions {
  /** Bytes, for standard output and standard error each. */
  maxBuffer?: number;
  /** Laid over the environment of the run. */
  env?: Environment;
}

export interface RunOptions extends SyncRunOptions {
  /** Milliseconds; a run that takes longer is killed. */
  timeout?: number;
  signal?: AbortSignal;
  /** Ends a run that takes too long or says too much; "SIGTERM" unless it says otherwise. */
  killSignal?: NodeJS.Signals;
  /** Gets the child as soon as it exists, for callers with an end of their own in mind. */
  onSpawn?: (child: ChildProcess) => void;
  /** For work that is better ended than cut off. A quit ends everything else. */
  outlivesQuit?: boolean;
  /** Windows: pass the arguments as they are, for a line that is already quoted. */
  windowsVerbatimArguments?: boolean;
}

export interface CapturedOutput {
  stdout: string;
  stderr: string;
}

export interface ExitResult extends CapturedOutput {
  exitCode: number;
}

/** A run that did not end well. An aborted run rejects with an "AbortError" instead. */
export class RunFailure extends Error implements CapturedOutput {
  override readonly name = 'RunFailure';
  readonly commandLine: string;
  /** The exit status, or a word such as "ENOENT" when there is none. */
  readonly code: number | string | undefined;
  /** True when the run was ended because it took too long. */
  readonly killed: boolean;
  /** The signal that ended it, or "". */
  readonly signal: string;
  readonly stdout: string;
  readonly stderr: string;

  constructor(command: string, directory: string, args: readonly string[], outcome: Omit<RunEnd, 'isDone'>) {
    const commandLine = [command, ...args].join(' ');
    const said = outcome.stderr.trim() || outcome.cause?.message || '';
    // The system speaks of the program then, which is there.
    const isFolderGone = outcome.code === 'ENOENT' && !existsSync(directory);
    const message = isFolderGone
      ? `The folder ${directory} is gone.`
      : `Command failed: ${commandLine}\n${said}`.trim();
    super(message, { cause: outcome.cause });
    this.commandLine = commandLine;
    this.code = outcome.code ?? undefined;
    this.killed = outcome.killed;
    this.signal = outcome.signal ?? '';
    this.stdout = outcome.stdout;
    this.stderr = outcome.stderr;
  }
}

/** Blocks the whole program until git ends. For short questions on the way to an answer. */
export function runGit(directory: string, args: readonly string[], options: SyncRunOptions = {}): string {
  const git = resolveGitCommand();
  const run = spawnSync(git, args, {
    cwd: directory,
    encoding: 'utf8',
    env: childEnv(directory, inEnglish(options.env)),
    maxBuffer: options.maxBuffer ?? DEFAULT_MAX_BUFFER,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  });
  if (run.status === 0 && !run.error) return run.stdout;
  const cause: NodeJS.ErrnoException | undefined = run.error;
  throw new RunFailure(git, directory, args, {
    code: cause ? cause.code : run.status,
    killed: false,
    signal: run.signal,
    stdout: run.stdout ?? '',
    stderr: run.stderr ?? '',
    cause,
  });
}

/** Answers what git printed, untrimmed. */
export async function runGitAsync(
  directory: string,
  args: readonly string[],
  options?: RunOptions,
): Promise<string> {
  return (await runGitCapture(directory, args, options)).stdout;
}

export async function runGitCapture(
  directory: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<CapturedOutput> {
  await shellPathKnown();
  return runToolCapture(resolveGitCommand(), directory, args, { ...options, env: inEnglish(options.env) });
}

/** For questions that git answers with its exit status. Rejects only when there is none. */
export async function runGitExit(
  directory: string,
  args: readonly string[],
  options?: RunOptions,
): Promise<ExitResult> {
  try {
    return { exitCode: 0, ...(await runGitCapture(directory, args, options)) };
  } catch (error) {
    if (error instanceof RunFailure && typeof error.code === 'number' && !error.killed) {
      return { exitCode: error.code, stdout: error.stdout, stderr: error.stderr };
    }
    throw error;
  }
}

export async function runToolCapture(
  executable: string,
  directory: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<CapturedOutput> {
  await shellPathKnown();
  const { env, maxBuffer = DEFAULT_MAX_BUFFER, onSpawn, timeout, signal, killSignal } = options;
  const { windowsVerbatimArguments, outlivesQuit } = options;
  const stamped = childEnv(directory, env);
  const run: ToolRun = {
    executable,
    args,
    directory,
    env: outlivesQuit ? withoutSpawnMarker(stamped) : stamped,
    maxBuffer,
    timeout,
    killSignal,
    windowsVerbatimArguments,
  };
  const end = await (runner?.isAlive && !onSpawn
    ? runner.run(run, signal)
    : captureRun(run, signal, onSpawn));
  const { stdout, stderr } = end;
  if (end.isDone) return { stdout, stderr };
  throw new RunFailure(executable, directory, args, end);
}

let runner: ToolRunner | undefined;

/** From now on this starts all tools whose child nobody asks for. */
export function runToolsWith(other: ToolRunner): void {
  runner = other;
}

/** The process that starts tools. */
export const processOfTools = (): number => (runner?.isAlive ? runner.pid : process.pid);

/** The program's own environment with the PATH of the login shell, and `callerEnv` on top. */
export function buildCommandEnv(callerEnv?: Environment): Environment {
  const env: Environment = { ...process.env };
  try {
    env.PATH = getShellPath();
  } catch {
    // The inherited PATH still finds most tools.
  }
  return { ...env, ...callerEnv };
}

function childEnv(directory: string, callerEnv: Environment | undefined): Environment {
  return stampSpawnMarker(buildCommandEnv(callerEnv), directory);
}

/** Callers look for git's English phrases. Unlike LC_ALL, this leaves the character set of hooks alone. */
function inEnglish(callerEnv: Environment | undefined): Environment {
  return { LANGUAGE: 'en', ...callerEnv };
}
