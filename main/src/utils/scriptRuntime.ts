/** Finds a Node that can run the program's helper scripts and the agents that are scripts themselves. */
import { execFile } from 'node:child_process';
import { dirname, join } from 'node:path';
import { buildCommandEnv } from './commandRunner';
import { findOnPath } from './executables';
import { hostApplication } from './hostApplication';
import { findExecutableInPath, shellPathKnown } from './shellPath';
import { stampSpawnMarker } from './spawnMarker';

const TEST_TIMEOUT_MS = 2_000;
const BARE_NAME = 'node';

let found: string | undefined;

/**
 * The path of a working Node, kept once it is found. Without one, a packaged program answers its own executable
 * (see `runAsScriptRuntimeGuardEnv`) and any other "node", for the operating system to look up.
 */
export async function findScriptRuntimeExecutable(candidates = likelyExecutables): Promise<string> {
  if (found) return found;
  await shellPathKnown();
  for (const candidate of new Set(candidates())) {
    const isProven = candidate === process.execPath; // it runs this program
    if (candidate && (isProven || (await testScriptRuntimeExecutable(candidate)))) {
      found = candidate;
      return candidate;
    }
  }
  if (!hostApplication()?.isPackaged) return BARE_NAME; // not kept: the next call may have more luck
  found = process.execPath;
  return found;
}

export function clearScriptRuntimeExecutableCache(): void {
  found = undefined;
}

export function testScriptRuntimeExecutable(path: string): Promise<boolean> {
  const env = stampSpawnMarker(buildCommandEnv());
  return new Promise((resolve) => {
    execFile(path, ['--version'], { timeout: TEST_TIMEOUT_MS, windowsHide: true, env }, (error) =>
      resolve(!error),
    );
  });
}

/**
 * Goes into the environment of every child that is started with a found runtime. When that is the program's own
 * executable, a child without it would be one more program, which starts the next one.
 */
export function runAsScriptRuntimeGuardEnv(runtimePath: string): Record<string, string> {
  return runtimePath === process.execPath ? { ...hostApplication()?.runAsScriptEnv } : {};
}

function* likelyExecutables(): Iterable<string | null> {
  yield findExecutableInPath(BARE_NAME);
  yield findOnPath(BARE_NAME, process.env.PATH ?? '');
  yield findOnPath(BARE_NAME, dirname(process.execPath));
  if (process.platform === 'win32') {
    yield join(process.env.ProgramFiles ?? 'C:\\Program Files', 'nodejs\\node.exe');
  }
}
