/**
 * Between two turns an agent process stays alive, so that the next turn need not start one. These rules say which
 * turn it may take and how many processes may rest at once.
 */
import type { CliSpawnOptions } from '../cli/AbstractCliManager';
import { firstChangedFingerprintField, type OptionsFingerprint } from '../cli/optionsFingerprint';
import { isWarmSdkEnabled, maxIdleSessions } from '../cli/warmSwitch';
import { hasWorkUnderWay } from './backgroundTasks';
import type { SdkRun } from './sdkRun';

export const SDK_WARM_SESSION_TTL_MS = 900_000;
export const WARM_CLOSE_REASON_CAP = 256;

export type WarmReuse = { eligible: true } | { eligible: false; reason: string };

/** `storedConversationId` is the conversation that the panel shows. */
export function judgeWarmReuse(
  { warm, closing }: SdkRun,
  spawn: CliSpawnOptions,
  storedConversationId: string | null | undefined,
  fingerprint: OptionsFingerprint,
): WarmReuse {
  const refused = (reason: string): WarmReuse => ({ eligible: false, reason });
  if (!warm || !isWarmSdkEnabled()) return refused('disabled');
  if (closing) return refused('no-warm');
  const wanted = spawn.isResume ? storedConversationId : spawn.resumeSessionId;
  if (!wanted || wanted !== warm.claudeSessionId) return refused('fresh');
  if (fingerprint.combined === warm.fingerprint.combined) return { eligible: true };
  return refused(`fingerprint:${firstChangedFingerprintField(warm.fingerprint, fingerprint)}`);
}

/** Nobody speaks to it, and it does nothing by itself. */
export function isResting({ warm, turnInFlight, closing, tasks }: SdkRun): boolean {
  return warm !== null && !turnInFlight && !closing && !hasWorkUnderWay(tasks);
}

/** The resting processes above the limit, the one that has rested longest first. */
export function sessionsToEvict(runs: Iterable<SdkRun>): SdkRun[] {
  const resting = [...runs].filter(isResting);
  resting.sort((one, other) => one.warm!.parkSeq - other.warm!.parkSeq);
  return resting.slice(0, Math.max(0, resting.length - maxIdleSessions()));
}

/** Reasons that explain the next cold start. The others are known to whoever starts it. */
export function isWarmCloseReason(reason: string): boolean {
  return ['ttl-expired', 'evicted', 'error'].includes(reason);
}
