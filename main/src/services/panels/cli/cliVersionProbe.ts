import { execFile } from 'node:child_process';
import { findCliRuntimeScript } from '../../../utils/cliRuntimeScript';
import { errorMessage } from '../../../utils/errorMessage';
import { findScriptRuntimeExecutable, runAsScriptRuntimeGuardEnv } from '../../../utils/scriptRuntime';
import type { Environment } from '../../../utils/spawnMarker';
import type { WindowsInvocation } from '../../../utils/windowsCommandLine';
import { isWindowsShellShim, planWindowsShimVersionProbes } from '../../../utils/windowsShim';

const TIMEOUT_MS = 10_000;
/** Marks the error of a tool that is there, and took too long. */
export const TOO_SLOW = 'did not answer within';

export interface VersionProbe {
  /** What the tool printed; the caller finds the number in it. */
  version: string;
  /** True when the tool only ran as a script on the script runtime. Launch it the same way. */
  usedScriptRuntimeFallback: boolean;
}

/** Answers what the command printed, and fails when it did not end well. */
export type RunCommand = (
  command: string,
  args: readonly string[],
  env: Environment,
  options: { windowsVerbatimArguments: boolean },
) => string | Promise<string>;

/** Does not block: a tool that hangs would take the whole application with it. */
export const runCommandWithin =
  (timeout: number): RunCommand =>
  (command, args, env, { windowsVerbatimArguments }) => {
    const options = { timeout, windowsHide: true, windowsVerbatimArguments, env, encoding: 'utf8' } as const;
    return new Promise((resolve, reject) => {
      const child = execFile(command, args, options, (error, stdout) => {
        if (error?.killed) reject(new Error(`"${command}" ${TOO_SLOW} ${timeout / 1000} seconds`));
        else if (error) reject(error);
        else resolve(stdout);
      });
      child.stdin?.end();
    });
  };

export const defaultRunCommand = runCommandWithin(TIMEOUT_MS);

/** Whether a tool runs at all, and which version it is. Fails with the error of the last attempt. */
export async function probeCliVersion(
  executablePath: string,
  env: Environment,
  runCommand: RunCommand = defaultRunCommand,
): Promise<VersionProbe> {
  const isShim = isWindowsShellShim(executablePath);
  const direct = { command: executablePath, args: ['--version'], windowsVerbatimArguments: false };
  let failure: unknown;
  for (const attempt of isShim ? planWindowsShimVersionProbes(executablePath) : [direct]) {
    try {
      return { version: await run(attempt, env, runCommand), usedScriptRuntimeFallback: false };
    } catch (error) {
      failure = error;
    }
  }
  const lacksInterpreter = isShim || describeMissingInterpreter(errorMessage(failure)) !== null;
  const script = lacksInterpreter ? findCliRuntimeScript(executablePath) : null;
  if (!script) throw failure;
  const runtime = await findScriptRuntimeExecutable();
  const viaRuntime = { command: runtime, args: [script, '--version'], windowsVerbatimArguments: false };
  const version = await run(viaRuntime, { ...env, ...runAsScriptRuntimeGuardEnv(runtime) }, runCommand);
  return { version, usedScriptRuntimeFallback: true };
}

/** The interpreter that a script's first line names and `env` did not find, or null for other failures. */
export function describeMissingInterpreter(failure: unknown): string | null {
  if (typeof failure !== 'string') return null;
  // macOS writes "env: node: …", Linux "/usr/bin/env: ‘node’: …" or, outside UTF-8, 'node'.
  return (
    /^(?:\S*\/)?env: ['\u2018]?(.+?)['\u2019]?: No such file or directory\r?$/m.exec(failure)?.[1] ?? null
  );
}

async function run(invocation: WindowsInvocation, env: Environment, runCommand: RunCommand): Promise<string> {
  const { command, args, windowsVerbatimArguments } = invocation;
  return runCommand(command, args, env, { windowsVerbatimArguments });
}
