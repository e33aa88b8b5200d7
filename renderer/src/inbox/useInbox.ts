/*
 * Supplies the inbox with its groups, the open item and a way to step through them. Items in
 * `leaving` are dropped before anything else is derived, so that groups, current item and steps
 * agree on one list.
 */
import { useMemo } from 'react';
import type { ReviewItem, ReviewItemStatus } from '../../../shared/types/reviews';
import { useCurrent } from '../components/lists/useCurrent';
import { useValue } from '../data/store';
import { goTo } from '../frame/journey';
import { leaving } from './dismissals';
import { groupWaiting, type InboxGroup, newestFirst } from './groups';
import { useInboxItems } from './inboxData';
import { placeOfItem } from './place';

interface OpenInbox {
  query: ReturnType<typeof useInboxItems>;
  groups: readonly InboxGroup[];
  /** The one that is read. Undefined when there is none. */
  current: ReviewItem | undefined;
  /** Opens the one that stands so many places further on. */
  move: (steps: number) => void;
}

export function useInbox(projectId: number, status: ReviewItemStatus, itemId: string | undefined): OpenInbox {
  const query = useInboxItems(projectId, status);
  const gone = useValue(leaving);
  const groups = useMemo(() => {
    const items = (query.data ?? []).filter(({ id }) => !gone.has(id));
    // Only pending items are grouped; others form a single group without a name.
    return status === 'pending' ? groupWaiting(items) : [{ name: '', items: newestFirst(items) }];
  }, [query.data, gone, status]);
  // Laid end to end, so a step from the last item of a group reaches the next group.
  const inOrder = useMemo(() => groups.flatMap(({ items }) => items), [groups]);
  const ids = useMemo(() => inOrder.map(({ id }) => id), [inOrder]);
  const currentId = useCurrent(ids, itemId);
  const move = (steps: number) => {
    // Beyond either end nothing is found and the place stays. Without a current item the index is
    // -1, so one step on opens the first.
    const next = inOrder[ids.indexOf(currentId ?? '') + steps];
    if (next) goTo(placeOfItem(next));
  };
  return { query, groups, current: inOrder.find(({ id }) => id === currentId), move };
}
