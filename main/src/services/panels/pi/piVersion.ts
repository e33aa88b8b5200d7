/** Which releases of pi can be used, and whether one is there. */
import type { LoggerLike } from '../../../../../shared/types/seams';
import { isNewerVersion } from '../../../../../shared/utils/versionOrder';
import { errorMessage } from '../../../utils/errorMessage';
import { findExecutableInPath, getShellPath, shellPathKnown } from '../../../utils/shellPath';
import type { CliAvailability } from '../cli/cliContract';
import { probeCliVersion } from '../cli/cliVersionProbe';
import { ownToolUnavailable, TOO_OLD } from '../cli/failureTexts';

/** The first that says each event as JSON, goes on with a named conversation and lets a gate refuse calls. */
export const PI_MIN_SUPPORTED_VERSION = '0.84.0';
/**
 * Not a limit: a newer version is used as well, with one warning in the log.
 */
export const PI_TESTED_VERSION = '0.84.2';

export interface PiVersionVerdict {
  ok: boolean;
  /** Newer than any that was tried with this program. */
  aboveTested: boolean;
  /**
   * Set only when ok is false; it decides which error text the user gets.
   */
  reason?: 'below-floor' | 'unparseable';
}

/**
 * Compares the printed version with the floor and with the tested one. "0.84.0" is not older than
 * the floor and passes, "0.83.9" is too old, and "0.84.10" passes with aboveTested set.
 */
export function evaluatePiVersionPolicy(printed: string): PiVersionVerdict {
  // Bound to the start of the text, so a leading word or "v" makes it unreadable. Whatever follows
  // the third number is ignored.
  const version = /^\d+\.\d+\.\d+/.exec(printed.trim())?.[0];
  if (!version) return { ok: false, aboveTested: false, reason: 'unparseable' };
  const isTooOld = isNewerVersion(PI_MIN_SUPPORTED_VERSION, version);
  if (isTooOld) return { ok: false, aboveTested: false, reason: 'below-floor' };
  return { ok: true, aboveTested: isNewerVersion(version, PI_TESTED_VERSION) };
}

/**
 * Shared by all calls in this process, so repeated checks don't fill the log with the same
 * warning.
 */
let hasWarned = false;

/** Never fails. */
export async function detectPiAvailability(
  customPath?: string,
  logger?: LoggerLike,
): Promise<CliAvailability> {
  // Has to come before the search and before getShellPath, as both depend on the shell's PATH.
  await shellPathKnown();
  // A custom path of nothing but spaces counts as none. One that is given is not checked here; if
  // it can't be run, the probe below fails and the error names it.
  const path = customPath?.trim() || findExecutableInPath('pi');
  if (!path) return { available: false, error: 'pi executable not found in PATH' };
  try {
    // The probe gets the shell's PATH in place of the one this process was started with.
    const environment = { ...process.env, PATH: getShellPath() };
    const version = (await probeCliVersion(path, environment)).version.trim();
    const { ok, aboveTested, reason } = evaluatePiVersionPolicy(version);
    if (!ok) {
      const error =
        reason === 'below-floor'
          ? `pi ${version} is ${TOO_OLD} ${PI_MIN_SUPPORTED_VERSION}`
          : `could not parse pi version output "${version}"`;
      // Version and path are given even though pi can't be used, so the caller can tell which
      // installation was turned down.
      return { available: false, error, version, path };
    }
    if (aboveTested && !hasWarned) {
      hasWarned = true;
      logger?.warn(
        `[PI] detected version ${version} is newer than the last tested version (${PI_TESTED_VERSION}); proceeding unverified.`,
      );
    }
    return { available: true, version, path };
  } catch (error) {
    return { available: false, error: `Failed to run "${path} --version": ${errorMessage(error)}`, path };
  }
}

const INSTALL = 'npm install -g @earendil-works/pi-coding-agent';

export function piNotAvailableMessage(error: string): string {
  const names = { tool: 'Pi', name: 'pi', command: 'pi' };
  // Two ways to update: by pi itself, or by installing the latest package over it.
  const update = ['pi update self', `${INSTALL}@latest`];
  return ownToolUnavailable(error, { ...names, install: INSTALL, update });
}
