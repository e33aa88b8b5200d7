import { type DragEvent, useState } from 'react';
import type { BacklogTaskItem, BoardStage } from '../../../shared/types/backlog';
import { useValue, Value } from '../data/store';
import { whyNotTo } from './board';

/** The card that is on its way from one column to another. */
const dragged = new Value<BacklogTaskItem | undefined>(undefined);

/** What makes an element movable by the pointer. */
export const draggable = (item: BacklogTaskItem) => ({
  draggable: true,
  'data-card': item.id,
  onDragStart: ({ dataTransfer }: DragEvent) => {
    dataTransfer.effectAllowed = 'move';
    dataTransfer.setData('text/plain', item.ref);
    dragged.set(item);
  },
  onDragEnd: () => dragged.set(undefined),
});

/** Where a card falls: before the one with this id or, without one, wherever it belongs. */
type Drop = (item: BacklogTaskItem, nextId: string | undefined) => void;

/** What makes an element a place where cards are put, and why the one above it cannot fall there. */
export function useCardTarget(stage: BoardStage, onDrop: Drop) {
  const [over, setOver] = useState<{ nextId?: string }>();
  const card = useValue(dragged);
  const refusal = card && card.stage_id !== stage.id ? whyNotTo(stage, card) : undefined;
  return {
    isWelcome: over !== undefined && card !== undefined && !refusal,
    refusal: over && refusal,
    nextId: refusal ? undefined : over?.nextId,
    handlers: {
      onDragOver: (event: DragEvent) => {
        const nextId = cardBelow(event);
        setOver((before) => (before && before.nextId === nextId ? before : { nextId }));
        if (card && !refusal) event.preventDefault(); // which lets it fall here
      },
      onDragLeave: () => setOver(undefined),
      onDrop: () => {
        setOver(undefined);
        if (card) onDrop(card, over?.nextId);
      },
    },
  };
}

/** The card before which one drops: the one under the pointer or, over its lower half, the one after it. */
function cardBelow({ target, clientY }: DragEvent): string | undefined {
  const row = target instanceof Element ? target.closest<HTMLElement>('[data-card]') : null;
  if (!row) return undefined;
  const { top, height } = row.getBoundingClientRect();
  const below = row.closest('[data-index]')?.nextElementSibling?.querySelector<HTMLElement>('[data-card]');
  return (clientY > top + height / 2 ? below : row)?.dataset.card;
}
