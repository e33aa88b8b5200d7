import type { TuningLevel } from '../../../../shared/tuning';
import type { WorkflowVariantRow } from '../../../../shared/types/workflowRows';

interface Baseline {
  inRotation: boolean;
  weight: number;
}

/** Whether launches of the workflow at this level may draw the variant. */
export const takesTurns = (variant: WorkflowVariantRow, level: TuningLevel | null): boolean =>
  variant.status === 'active' && variant.archived_at === null && variant.tuning_level === level;

/** Of all launches at a level, from 0 to 1: the workflow itself under "", each variant under its id. */
export function sharesOf(
  baseline: Baseline,
  variants: readonly WorkflowVariantRow[],
  level: TuningLevel | null,
): ReadonlyMap<string, number> {
  const weights = [
    ['', baseline.inRotation ? baseline.weight : 0] as const,
    ...variants.map((variant) => [variant.id, takesTurns(variant, level) ? variant.weight : 0] as const),
  ];
  const total = weights.reduce((sum, [, weight]) => sum + weight, 0);
  // Where nothing can be drawn, a launch runs the workflow itself.
  return new Map(weights.map(([id, weight]) => [id, total > 0 ? weight / total : id === '' ? 1 : 0]));
}

const FRACTIONS: readonly (readonly [share: number, words: string])[] = [
  [1, 'all'],
  [1 / 2, 'half'],
  [1 / 3, 'a third'],
  [2 / 3, 'two thirds'],
  [1 / 4, 'a quarter'],
  [3 / 4, 'three quarters'],
];

/** "half", "a third", "14%" */
export const shareInWords = (share: number): string =>
  FRACTIONS.find(([fraction]) => Math.abs(fraction - share) < 0.001)?.[1] ?? `${Math.round(share * 100)}%`;
