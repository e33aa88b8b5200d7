import type { BacklogTaskItem } from '../../../shared/types/backlog';
import type { Action } from '../actions/action';
import { Value } from '../data/store';
import { openRunStart } from '../runs/starting/runRequest';

/** Cards that the person has ticked, to begin something with all of them. */
export const pickedCards = new Value<ReadonlySet<string>>(new Set());

export const pickAction = ({ id }: BacklogTaskItem): Action => ({
  id: 'backlog.pick',
  label: pickedCards.get().has(id) ? 'No longer pick the card' : 'Pick the card',
  keys: 'x',
  run: () => pickedCards.update((picked) => (picked.has(id) ? without(picked, id) : new Set(picked).add(id))),
});

/** With the picked cards, or with the open one. Tasks are done, also those of an idea; one without any is planned. */
export function startRunWith(items: readonly BacklogTaskItem[], open: BacklogTaskItem | undefined): void {
  const picked = items.filter(({ id }) => pickedCards.get().has(id));
  const chosen = picked.length > 0 ? picked : open ? [open] : [];
  const ideaIds = chosen.filter(({ type }) => type === 'idea').map(({ id }) => id);
  const isOfIdea = ({ originating_idea_id: idea }: BacklogTaskItem) =>
    idea !== null && ideaIds.includes(idea);
  const taskIds = items
    .filter((item) => item.type === 'task' && (chosen.includes(item) || isOfIdea(item)))
    .map(({ id }) => id);
  const isPlan = ideaIds.length > 0 && taskIds.length === 0;
  openRunStart(isPlan ? { ideaIds } : { taskIds });
  pickedCards.set(new Set());
}

const without = (picked: ReadonlySet<string>, id: string): ReadonlySet<string> =>
  new Set([...picked].filter((other) => other !== id));
