/** Why a launch cannot have the level or mix it asks for. Each message begins with a code and the reason. */

export const TUNING_LEVEL_OVERRIDE_CODE = 'TUNING_LEVEL_OVERRIDE_REFUSED';
export const RUNTIME_MIX_OVERRIDE_CODE = 'RUNTIME_MIX_OVERRIDE_REFUSED';

/**
 * The keys are the reasons a caller may give, since the type below is taken from them. The texts
 * have no capital and no full stop because they end a longer sentence.
 */
const TUNING_REASONS = {
  invalid_level: 'there is no such level',
  not_built_in: 'only built-in workflows have levels',
  variant_conflict: 'the chosen variant does not belong to it',
  empty_custom_slot: 'the workflow has no definition of its own',
} as const;
export type TuningOverrideReason = keyof typeof TUNING_REASONS;

/**
 * A separate table, because variant_conflict is explained differently for mixes.
 */
const MIX_REASONS = {
  invalid_mix: 'there is no such runtime mix',
  not_built_in: 'only built-in workflows have a runtime mix',
  variant_conflict: 'a variant runs as it was written',
} as const;
export type RuntimeMixOverrideReason = keyof typeof MIX_REASONS;

export class LaunchOverrideError<Reason extends string = string> extends Error {
  override readonly name = 'LaunchOverrideError';

  constructor(
    readonly code: string,
    readonly reason: Reason,
    readonly requested: string,
    readonly workflowName: string,
    explanation: string,
  ) {
    // For example: TUNING_LEVEL_OVERRIDE_REFUSED:invalid_level — "sprint" cannot run at "turbo":
    // there is no such level. Code and reason are in the text as well as in fields, so they can be
    // read where only the message is kept.
    super(`${code}:${reason} — "${workflowName}" cannot run at "${requested}": ${explanation}.`);
  }
}

/**
 * Returns the error and leaves throwing it to the caller. The level is unknown because a refused
 * one may not even be a string.
 */
export function tuningOverrideRejection(
  reason: TuningOverrideReason,
  level: unknown,
  workflowName: string,
): LaunchOverrideError<TuningOverrideReason> {
  const explanation = TUNING_REASONS[reason];
  return new LaunchOverrideError(
    TUNING_LEVEL_OVERRIDE_CODE,
    reason,
    String(level),
    workflowName,
    explanation,
  );
}

export function runtimeMixOverrideRejection(
  reason: RuntimeMixOverrideReason,
  mix: unknown,
  workflowName: string,
): LaunchOverrideError<RuntimeMixOverrideReason> {
  const explanation = MIX_REASONS[reason];
  return new LaunchOverrideError(RUNTIME_MIX_OVERRIDE_CODE, reason, String(mix), workflowName, explanation);
}
