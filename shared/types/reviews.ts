/** Highest first. A finding that nobody has judged yet has none. */
export const FINDING_PRIORITIES = ['P0', 'P1', 'P2'] as const;
export type FindingPriority = (typeof FINDING_PRIORITIES)[number];

export function isFindingPriority(value: unknown): value is FindingPriority {
  return FINDING_PRIORITIES.some((priority) => priority === value);
}
