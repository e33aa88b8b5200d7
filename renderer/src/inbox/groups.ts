import type { ReviewItem } from '../../../shared/types/reviews';

export interface InboxGroup {
  name: string;
  /** Work stands still until these are answered. */
  holdsWorkUp?: boolean;
  /** Nobody waits for an answer to these. */
  isNews?: boolean;
  items: ReviewItem[];
}

/** What waits, in the order in which it matters. Within a group nothing moves while one works through it. */
export function groupWaiting(items: readonly ReviewItem[]): InboxGroup[] {
  const calm = items.filter(({ blocking }) => !blocking);
  const groups: InboxGroup[] = [
    { name: 'Holds work up', holdsWorkUp: true, items: items.filter(({ blocking }) => blocking) },
    { name: 'Findings', items: calm.filter(({ kind }) => kind === 'finding') },
    { name: 'Only you can do it', items: calm.filter(({ kind }) => kind === 'human_task') },
    {
      name: 'For your information',
      isNews: true,
      items: calm.filter(({ kind }) => kind !== 'finding' && kind !== 'human_task'),
    },
  ];
  return groups.filter((group) => group.items.length > 0);
}

/** News need no answer, so nobody has to come for them. */
export const countWaiting = (items: readonly ReviewItem[]): number =>
  items.filter(({ kind, blocking }) => blocking || kind === 'finding' || kind === 'human_task').length;

/** The newest first: what one has just settled is what one looks for. */
export const newestFirst = (items: readonly ReviewItem[]): ReviewItem[] =>
  [...items].sort((first, second) => second.updated_at.localeCompare(first.updated_at));
