import { spawn } from 'node:child_process';
import type { Environment } from '../../utils/spawnMarker';

export interface ExecResult {
  /** Null when the program did not end by itself, or never began. */
  code: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
}

export interface CaptureOptions {
  stdin?: string;
  timeoutMs: number;
  env?: Environment;
  signal?: AbortSignal;
}

/** A child may leave somebody behind who holds its output open. What it wrote itself is there by then. */
const QUIET_MS = 200;
const PATIENCE_MS = 2_000;

/** A login that never stops talking would take all memory. */
const MAX_OUTPUT_BYTES = 16 * 2 ** 20;

/** Runs a program and never rejects: whatever goes wrong stands in the result. */
export function spawnCapture(
  file: string,
  args: readonly string[],
  { stdin, timeoutMs, env, signal }: CaptureOptions,
): Promise<ExecResult> {
  if (signal?.aborted) {
    return Promise.resolve({ code: null, stdout: '', stderr: 'aborted', timedOut: false });
  }
  return new Promise((resolve) => {
    const child = spawn(file, args, { env: env ?? process.env, stdio: 'pipe', windowsHide: true });
    const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
    let chunks = 0;
    let bytes = 0;
    for (const name of ['stdout', 'stderr'] as const) {
      child[name].on('data', (chunk: Buffer) => {
        chunks += 1;
        bytes += chunk.length;
        if (bytes <= MAX_OUTPUT_BYTES) output[name].push(chunk);
        else stop(false, 'It printed more than anybody could read.');
      });
    }

    const finish = (code: number | null, timedOut = false, failure = '') => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', onAbort);
      child.stdout.destroy();
      child.stderr.destroy();
      const stderr = Buffer.concat(output.stderr).toString() || failure;
      resolve({ code, stdout: Buffer.concat(output.stdout).toString(), stderr, timedOut });
    };
    const stop = (timedOut: boolean, failure?: string) => {
      child.kill('SIGTERM');
      const forced = setTimeout(() => child.kill('SIGKILL'), PATIENCE_MS);
      forced.unref();
      child.once('exit', () => clearTimeout(forced));
      finish(null, timedOut, failure);
    };
    const finishWhenQuiet = (code: number | null) => {
      const before = chunks;
      setTimeout(() => {
        // After the timers, what has arrived is read.
        setImmediate(() => (chunks === before ? finish(code) : finishWhenQuiet(code)));
      }, QUIET_MS);
    };

    const onAbort = () => stop(false);
    const timer = setTimeout(() => stop(true), timeoutMs);
    signal?.addEventListener('abort', onAbort, { once: true });
    child.on('error', (error) => finish(null, false, error.message));
    child.on('exit', finishWhenQuiet);
    child.on('close', (code) => finish(code));
    child.stdin.on('error', () => {}); // it may end without reading everything
    child.stdin.end(stdin);
  });
}
