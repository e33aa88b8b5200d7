/*
 * Checks how launches are divided between a workflow and its variants, running each case's shares
 * through to the words a person reads.
 */
import { expect, test } from 'vitest';
import type { WorkflowVariantRow } from '../../../../shared/types/workflowRows';
import { shareInWords, sharesOf } from './shares';

const variant = (id: string, more: Partial<WorkflowVariantRow> = {}) =>
  ({
    id,
    weight: 1,
    status: 'active',
    archived_at: null,
    tuning_level: 'standard',
    ...more,
  }) as WorkflowVariantRow;

test.each([
  ['a workflow and one variant', { inRotation: true, weight: 1 }, [variant('a')], ['half', 'half']],
  ['weights', { inRotation: true, weight: 1 }, [variant('a', { weight: 6 })], ['14%', '86%']],
  ['a workflow that stands back', { inRotation: false, weight: 5 }, [variant('a')], ['0%', 'all']],
  [
    'variants that cannot be drawn',
    { inRotation: false, weight: 1 },
    [
      variant('a', { status: 'paused' }),
      variant('b', { tuning_level: 'custom' }),
      variant('c', { archived_at: 'x' }),
    ],
    ['all', '0%', '0%', '0%'],
  ],
])('%s', (_, baseline, variants, words) => {
  // The map keeps insertion order, so the workflow's words come first and the variants follow as
  // given: weights 1 and 6 make 1/7 and 6/7, hence 14% and 86%.
  expect([...sharesOf(baseline, variants, 'standard').values()].map(shareInWords)).toEqual(words);
});
