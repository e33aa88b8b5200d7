import type { FindingPriority, ReviewItem } from '../../../shared/types/reviews';

export interface InboxGroup {
  name: string;
  /** Work stands still until these are answered. */
  holdsWorkUp?: boolean;
  /** Nobody waits for an answer to these. */
  isNews?: boolean;
  items: ReviewItem[];
}

/** What waits, in the order in which it matters. */
export function groupWaiting(items: readonly ReviewItem[]): InboxGroup[] {
  const groups: InboxGroup[] = [
    { name: 'Holds work up', holdsWorkUp: true, items: items.filter(({ blocking }) => blocking) },
    { name: 'Findings', items: findings(items, false) },
    { name: 'To be fixed', items: findings(items, true) },
    { name: 'Only you can do it', items: others(items, ({ kind }) => kind === 'human_task') },
    { name: 'For your information', isNews: true, items: others(items, ({ kind }) => kind !== 'human_task') },
  ];
  return groups.filter((group) => group.items.length > 0);
}

/** News need no answer, so nobody has to come for them. */
export const countWaiting = (items: readonly ReviewItem[]): number =>
  items.filter(({ kind, blocking }) => blocking || kind === 'finding' || kind === 'human_task').length;

/** The newest first: what one has just settled is what one looks for. */
export const newestFirst = (items: readonly ReviewItem[]): ReviewItem[] =>
  [...items].sort((first, second) => second.updated_at.localeCompare(first.updated_at));

const others = (items: readonly ReviewItem[], belongs: (item: ReviewItem) => boolean) =>
  items.filter((item) => !item.blocking && item.kind !== 'finding' && belongs(item));

const findings = (items: readonly ReviewItem[], isStaged: boolean) =>
  items
    .filter(
      ({ kind, blocking, staged_at }) => kind === 'finding' && !blocking && (staged_at !== null) === isStaged,
    )
    .sort((first, second) => rank(first.priority) - rank(second.priority));

/** Nobody has judged it yet, so it is no more urgent than the least. */
const rank = (priority: FindingPriority | null): number => Number((priority ?? 'P2').slice(1));
