import { type ChildProcess, execFile } from 'node:child_process';
import type { Environment } from './spawnMarker';

/** A tool to run. Plain values, as they also go to the process of toolRunner.ts. */
export interface ToolRun {
  executable: string;
  args: readonly string[];
  directory: string;
  env: Environment;
  maxBuffer: number;
  timeout?: number;
  killSignal?: NodeJS.Signals;
  windowsVerbatimArguments?: boolean;
}

/** What came of it. */
export interface RunEnd {
  stdout: string;
  stderr: string;
  /** It ended by itself, and well. */
  isDone: boolean;
  /** It was told to end. */
  killed: boolean;
  code?: number | string | null;
  signal?: string | null;
  cause?: Error;
}

/** Runs a tool and waits for its end, whatever that is. An aborted run rejects with an "AbortError". */
export function captureRun(
  { executable, args, directory, ...limits }: ToolRun,
  signal?: AbortSignal,
  onSpawn?: (child: ChildProcess) => void,
): Promise<RunEnd> {
  const options = { ...limits, cwd: directory, encoding: 'utf8' as const, signal, windowsHide: true };
  return new Promise((resolve, reject) => {
    const child = execFile(executable, args, options, (error, stdout, stderr) => {
      if (error?.name === 'AbortError') return reject(error);
      resolve({
        stdout,
        stderr,
        // A tool that was told to stop may still report success, with half of its output.
        isDone: !error && !child.killed,
        killed: child.killed && error?.code !== 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER',
        code: error?.code,
        signal: error?.signal,
        cause: error ?? undefined,
      });
    });
    onSpawn?.(child);
    child.stdin?.end(); // nobody will ever type an answer
  });
}
