import { execFile } from 'node:child_process';
import { findCliRuntimeScript } from '../../../utils/cliRuntimeScript';
import { errorMessage } from '../../../utils/errorMessage';
import { findScriptRuntimeExecutable, runAsScriptRuntimeGuardEnv } from '../../../utils/scriptRuntime';
import type { Environment } from '../../../utils/spawnMarker';
import type { WindowsInvocation } from '../../../utils/windowsCommandLine';
import { isWindowsShellShim, planWindowsShimVersionProbes } from '../../../utils/windowsShim';

export const VERSION_PROBE_TIMEOUT_MS = 10_000;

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
export const defaultRunCommand: RunCommand = (command, args, env, { windowsVerbatimArguments }) => {
  const limits = { timeout: VERSION_PROBE_TIMEOUT_MS, windowsHide: true, windowsVerbatimArguments };
  return new Promise((resolve, reject) => {
    const child = execFile(command, args, { ...limits, env, encoding: 'utf8' }, (error, stdout) =>
      error ? reject(error) : resolve(stdout),
    );
    child.stdin?.end();
  });
};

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
  return /^(?:\S*\/)?env: ['‘]?(.+?)['’]?: No such file or directory\r?$/m.exec(failure)?.[1] ?? null;
}

async function run(invocation: WindowsInvocation, env: Environment, runCommand: RunCommand): Promise<string> {
  const { command, args, windowsVerbatimArguments } = invocation;
  return runCommand(command, args, env, { windowsVerbatimArguments });
}
