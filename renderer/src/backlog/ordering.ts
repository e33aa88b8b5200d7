import type { BacklogTaskItem } from '../../../shared/types/backlog';

/**
 * The places that cards get by hand, so that `moved` stands before the card with `nextId`, or last without one. Placed
 * cards come first, so whatever stands above it needs a place, too. `cards` is the column as it is.
 */
export function placeByHand(
  cards: readonly BacklogTaskItem[],
  moved: BacklogTaskItem,
  nextId: string | undefined,
): { item: BacklogTaskItem; sortOrder: number }[] {
  const others = cards.filter(({ id }) => id !== moved.id);
  const index = others.findIndex(({ id }) => id === nextId);
  const above = index < 0 ? others : others.slice(0, index);
  const next = others[index]?.sort_order ?? null;
  const last = above.findLast(({ sort_order }) => sort_order !== null)?.sort_order ?? null;
  if (next !== null) return [{ item: moved, sortOrder: last === null ? next - 1 : (last + next) / 2 }];
  return [...above.filter(({ sort_order }) => sort_order === null), moved].map((item, place) => ({
    item,
    sortOrder: (last ?? 0) + place + 1,
  }));
}
