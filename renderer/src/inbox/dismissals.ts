/*
 * Hides items at once by putting their ids into `leaving`, and leaves the rest to a toast. Its
 * undo takes the ids out again, while its `settle` tells the main process about each item in turn.
 * If that fails, the items come back and a second toast gives the reason.
 */
import type { ReviewItem } from '../../../shared/types/reviews';
import { reasonOf } from '../data/answers';
import { mainProcess } from '../data/mainProcess';
import { Value } from '../data/store';
import { showToast } from '../overlays/toastMessages';

/**
 * Gone from the screen. An item that was settled never comes back, so it is only done once "Undo" has gone.
 */
export const leaving = new Value<ReadonlySet<string>>(new Set());

const { reviewItems } = mainProcess;

export const dismiss = (items: readonly ReviewItem[]): void =>
  leave(items, 'set aside', (item) => reviewItems.dismiss.mutate(item));

/** For what only a person could do. */
export const markDone = (item: ReviewItem): void =>
  leave([item], 'done', (one) => reviewItems.resolve.mutate({ ...one, resolution: 'done' }));

function leave(
  items: readonly ReviewItem[],
  how: string,
  settle: (item: { projectId: number; reviewItemId: string }) => Promise<unknown>,
): void {
  const ids = items.map(({ id }) => id);
  // Starts from the current set, so items that another call has hidden stay hidden.
  leaving.update((now) => new Set([...now, ...ids]));
  const bringBack = () => leaving.update((now) => new Set([...now].filter((id) => !ids.includes(id))));
  showToast({
    text: `${items.length === 1 ? `“${items[0]?.title}”` : items.length} ${how}.`,
    undo: bringBack,
    settle: async () => {
      try {
        // One after the other: the first failure ends the loop, and later items are not sent.
        for (const { id, project_id } of items) await settle({ projectId: project_id, reviewItemId: id });
      } catch (error) {
        bringBack();
        showToast({ text: `Not everything is ${how}. ${reasonOf(error)}` });
      }
    },
  });
}
