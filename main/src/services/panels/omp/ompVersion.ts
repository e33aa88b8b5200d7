/** Which releases of OMP can be used. It is the user's own, so no version is pinned. */
import { isNewerVersion } from '../../../../../shared/utils/versionOrder';

export const OMP_MIN_SUPPORTED_VERSION = '17.2.15';
export const OMP_TESTED_VERSION = '18.2.3';
/** The first that lets an extension take longer than 30 s. */
const CONFIGURABLE_HANDLER_TIMEOUT = '17.3.5';

export type OmpVersionVerdict =
  | { ok: true /** Newer than any that was tried with this program. */; aboveTested: boolean }
  | { ok: false; reason: 'unparseable' | 'below-floor' };

/** `printed` is what `omp --version` says: "omp/17.3.5". */
export function evaluateOmpVersionPolicy(printed: string): OmpVersionVerdict {
  const version = versionIn(printed);
  if (!version) return { ok: false, reason: 'unparseable' };
  if (isNewerVersion(OMP_MIN_SUPPORTED_VERSION, version)) return { ok: false, reason: 'below-floor' };
  return { ok: true, aboveTested: isNewerVersion(version, OMP_TESTED_VERSION) };
}

export function supportsConfigurableHandlerTimeout(printed: string): boolean {
  const version = versionIn(printed);
  return version !== undefined && !isNewerVersion(CONFIGURABLE_HANDLER_TIMEOUT, version);
}

export const versionIn = (printed: string): string | undefined => /\d+\.\d+\.\d+/.exec(printed)?.[0];
