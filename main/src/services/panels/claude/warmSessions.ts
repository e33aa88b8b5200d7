/**
 * Between two turns an agent process stays alive, so that the next turn need not start one. These rules say which
 * turn it may take.
 */
import type { Options } from '@anthropic-ai/claude-agent-sdk';
import { isPermissionMode } from '../../../../../shared/types/permissionMode';
import type { CliSpawnOptions } from '../cli/AbstractCliManager';
import { changedFingerprintFields, type OptionsFingerprint } from '../cli/optionsFingerprint';
import { isWarmSdkEnabled } from '../cli/warmSwitch';
import type { SdkRun } from './sdkRun';

export const SDK_WARM_SESSION_TTL_MS = 900_000;
export const WARM_CLOSE_REASON_CAP = 256;

/** `changed` names the options in which the turn differs from the process, when only they stand in its way. */
export type WarmReuse = { eligible: true } | { eligible: false; reason: string; changed?: string[] };

/** `storedConversationId` is the conversation that the panel shows. */
export function judgeWarmReuse(
  { fingerprint: known, conversationId, isEnding, state, options }: SdkRun,
  spawn: CliSpawnOptions,
  storedConversationId: string | null | undefined,
  fingerprint: OptionsFingerprint,
): WarmReuse {
  const refused = (reason: string): WarmReuse => ({ eligible: false, reason });
  if (!known || !isWarmSdkEnabled()) return refused('disabled');
  if (isEnding) return refused('no-warm');
  const wanted = spawn.isResume ? storedConversationId : spawn.resumeSessionId;
  const isAtHand =
    state.name === 'starting'
      ? (wanted ?? undefined) === options.resume
      : Boolean(wanted) && wanted === conversationId;
  if (!isAtHand) return refused('fresh');
  const changed = changedFingerprintFields(known, fingerprint);
  return changed.length === 0
    ? { eligible: true }
    : { eligible: false, reason: `fingerprint:${changed[0]}`, changed };
}

/** Reasons that explain the next cold start. The others are known to whoever starts it. */
export function isWarmCloseReason(reason: string): boolean {
  return ['ttl-expired', 'evicted', 'error'].includes(reason);
}

const ADOPTABLE = ['model', 'effort', 'permissionMode'];

/**
 * Lets a living process take over what a person has chosen anew, so that what it does in the background goes on. False
 * when something else has changed too, which only a new process can have.
 */
export async function adoptChoices(
  run: SdkRun,
  { model, effort, permissionMode }: Options,
  changed: readonly string[],
): Promise<boolean> {
  const { query } = run;
  if (!query || !changed.every((name) => ADOPTABLE.includes(name))) return false;
  if (changed.includes('model')) await query.setModel(model);
  if (changed.includes('effort')) await query.applyFlagSettings({ effortLevel: effort ?? null });
  if (changed.includes('permissionMode') && isPermissionMode(permissionMode)) {
    await query.setPermissionMode(permissionMode);
    run.agentMode = permissionMode;
  }
  run.options = { ...run.options, model, effort, permissionMode };
  return true;
}
