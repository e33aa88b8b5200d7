/** What stands where an experiment's arm would name a workflow variant. */

/** The workflow as it is now. */
export const BASELINE_VARIANT_SENTINEL = '__baseline__';

/** A quick session. The workflow behind quick sessions has the same name. */
export const QUICK_ARM_SENTINEL = '__quick__';

export function isBaselineArm(value: unknown): value is typeof BASELINE_VARIANT_SENTINEL {
  return value === BASELINE_VARIANT_SENTINEL;
}

export function isQuickArm(value: unknown): value is typeof QUICK_ARM_SENTINEL {
  return value === QUICK_ARM_SENTINEL;
}

export type ExperimentArm = 'A' | 'B';
