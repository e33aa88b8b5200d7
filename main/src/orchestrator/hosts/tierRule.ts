import type { CapabilityTier, PreflightCheck, PreflightRuntimes } from '../../../../shared/types/hosts';
import { HostsError } from './hostsError';

/** What a machine may be used for: no more than it can, and no more than the user wants. */
export function effectiveTier(
  detected: CapabilityTier | null,
  cap: CapabilityTier | null,
): CapabilityTier | null {
  if (detected === null) return null;
  return cap === 'cli' ? 'cli' : detected;
}

/** The cap to store. It only ever takes away, so "full" is none. */
export function clampUserCap(
  _detected: CapabilityTier | null,
  requested: CapabilityTier | null,
): 'cli' | null {
  if (requested !== 'full') return requested;
  throw new HostsError('capAboveDetected', 'A machine can be limited, but not given more than it can do.');
}

export function computeDetectedTier(
  results: readonly Pick<PreflightCheck, 'status' | 'tierImpact'>[],
  runtimes: PreflightRuntimes,
): CapabilityTier | null {
  if (results.some(({ tierImpact, status }) => tierImpact === 'blocks-cli' && status !== 'pass')) return null;
  const isWithoutSdk = results.some(
    ({ tierImpact, status }) => tierImpact === 'blocks-full' && (status === 'fail' || status === 'skipped'),
  );
  return !isWithoutSdk && (runtimes.claudeSdk || runtimes.codexSdk) ? 'full' : 'cli';
}
