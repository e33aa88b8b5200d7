/*
 * Finds the user's `omp`, runs it to learn its version and judges that version against the
 * supported range. Every outcome is returned as a result with an error text, and
 * `ompNotAvailableMessage` turns such a text into advice. A version newer than the tested one
 * stays available and is logged once per process.
 */
import type { LoggerLike } from '../../../../../shared/types/seams';
import { errorMessage } from '../../../utils/errorMessage';
import { findExecutableInPath, getShellPath, shellPathKnown } from '../../../utils/shellPath';
import type { Environment } from '../../../utils/spawnMarker';
import type { CliAvailability } from '../cli/cliContract';
import { defaultRunCommand, probeCliVersion, type RunCommand } from '../cli/cliVersionProbe';
import { ownToolUnavailable, TOO_OLD } from '../cli/failureTexts';
import {
  evaluateOmpVersionPolicy,
  OMP_MIN_SUPPORTED_VERSION,
  OMP_TESTED_VERSION,
  versionIn,
} from './ompVersion';

/**
 * Pinned to the tested version, and used for installing as well as updating.
 */
const INSTALL = `npm install -g @oh-my-pi/pi-coding-agent@${OMP_TESTED_VERSION} bun`;

export interface OmpAvailabilityDeps {
  find?: () => string | null;
  environment?: () => Environment;
  logger?: LoggerLike;
}

/** Whether the user's `omp` is there, runs and is new enough. Never fails. */
export async function detectOmpAvailability(
  customPath?: string,
  deps: OmpAvailabilityDeps = {},
): Promise<CliAvailability> {
  const { find = () => findExecutableInPath('omp'), environment = shellEnvironment, logger } = deps;
  // Must come before `find` and `environment`, whose defaults both depend on the shell's path.
  await shellPathKnown();
  // An empty custom path counts as none and leads to the search.
  const path = customPath || find();
  if (!path) return { available: false, error: 'omp executable not found in PATH' };

  let firstFailure: unknown;
  // Wraps each attempt of the probe to remember the first error, which is the one reported if all
  // of them fail.
  const run: RunCommand = async (...command) => {
    try {
      return await defaultRunCommand(...command);
    } catch (error) {
      firstFailure ??= error; // later attempts fail for reasons of their own
      throw error;
    }
  };
  let printed: string;
  try {
    printed = (await probeCliVersion(path, environment(), run)).version;
  } catch (error) {
    const reason = errorMessage(firstFailure ?? error);
    return { available: false, path, error: `Failed to run "${path} --version": ${reason}` };
  }
  const version = versionIn(printed);
  const verdict = evaluateOmpVersionPolicy(printed);
  // Without a readable version the message says so; otherwise it names the found version and the
  // minimum.
  if (!version || !verdict.ok) {
    const error = version
      ? `omp ${version} is ${TOO_OLD} ${OMP_MIN_SUPPORTED_VERSION}`
      : `"${path} --version" did not print a version`;
    return { available: false, path, version, error };
  }
  if (verdict.aboveTested) warnOnce(logger, version);
  return { available: true, path, version };
}

/** What to do about it. */
export function ompNotAvailableMessage(error: string): string {
  const names = { tool: 'OMP', name: 'OMP', command: 'omp' };
  return ownToolUnavailable(error, { ...names, install: INSTALL, update: [INSTALL] });
}

/**
 * Built anew on each call, with the shell's PATH replacing the one this process inherited.
 */
const shellEnvironment = (): Environment => ({ ...process.env, PATH: getShellPath() });

let hasWarned = false;

function warnOnce(logger: LoggerLike | undefined, version: string): void {
  // Without a logger the flag stays unset, so a later call that has one still warns.
  if (hasWarned || !logger) return;
  hasWarned = true;
  logger.warn(
    `[OMP] omp ${version} is newer than ${OMP_TESTED_VERSION}, the newest that was tried with Halvoran`,
  );
}
