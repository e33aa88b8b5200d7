/** How exactly a run's usage is known, the least exact last. */
export const USAGE_COVERAGES = [
  'complete',
  'codex-run-level',
  'codex-model-inferred',
  'claude-segments-inferred',
  'codex-root-only',
  'legacy',
] as const;
export type UsageCoverage = (typeof USAGE_COVERAGES)[number];

export function isUsageCoverage(value: unknown): value is UsageCoverage {
  return USAGE_COVERAGES.some((coverage) => coverage === value);
}

/**
 * Compares places in USAGE_COVERAGES, so reordering that list changes the answer:
 * "codex-run-level" (1) and "codex-root-only" (4) give "codex-root-only", whichever comes first.
 */
export function mostSevereCoverage(one: UsageCoverage, other: UsageCoverage): UsageCoverage {
  return USAGE_COVERAGES.indexOf(one) > USAGE_COVERAGES.indexOf(other) ? one : other;
}
