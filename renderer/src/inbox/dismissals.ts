import type { ReviewItem } from '../../../shared/types/reviews';
import { reasonOf } from '../data/answers';
import { mainProcess } from '../data/mainProcess';
import { Value } from '../data/store';
import { showToast } from '../overlays/toastMessages';

/** Set aside on the screen. What is dismissed never comes back, so it is only done once "Undo" has gone. */
export const leaving = new Value<ReadonlySet<string>>(new Set());

export function dismiss(items: readonly ReviewItem[]): void {
  const ids = items.map(({ id }) => id);
  leaving.update((now) => new Set([...now, ...ids]));
  const bringBack = () => leaving.update((now) => new Set([...now].filter((id) => !ids.includes(id))));
  showToast({
    text: items.length === 1 ? `“${items[0]?.title}” set aside.` : `${items.length} set aside.`,
    undo: bringBack,
    settle: async () => {
      try {
        for (const { id, project_id: projectId } of items)
          await mainProcess.reviewItems.dismiss.mutate({ projectId, reviewItemId: id });
      } catch (error) {
        bringBack();
        showToast({ text: `Not everything could be set aside. ${reasonOf(error)}` });
      }
    },
  });
}
