/*
 * Turns a review item into an ask with two fixed answers, and passes the item to the callback that
 * belongs to the chosen one.
 */
import type { ReviewItem } from '../../../../shared/types/reviews';
import { parseTimestamp } from '../../../../shared/utils/timestamps';
import type { Ask } from '../../asks/ask';
import { titleOf } from '../itemInWords';
import type { AskOrigin } from './origin';

interface SizeGuardAnswers {
  planAlone: (item: ReviewItem) => Promise<unknown>;
  putBack: (item: ReviewItem) => Promise<unknown>;
}

/** An idea that is too large to be planned together with others. */
export const sizeGuardAsk = (
  item: ReviewItem,
  origin: AskOrigin,
  { planAlone, putBack }: SizeGuardAnswers,
): Ask => ({
  ...origin,
  id: item.id,
  question: titleOf(item),
  isOfScreen: true,
  since: parseTimestamp(item.created_at).getTime(),
  answers: [
    { label: 'Plan it on its own', given: 'Planned on its own' },
    { label: 'Back to the backlog', given: 'Back in the backlog' },
  ],
  // Numbers count from 1 in the order of `answers`. Only 1 plans it alone; whatever else arrives,
  // even no number, puts it back.
  reply: ({ numbers: [number] }) => (number === 1 ? planAlone(item) : putBack(item)),
});
