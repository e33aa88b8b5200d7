import { type DragEvent, useState } from 'react';
import type { BacklogTaskItem, BoardStage } from '../../../shared/types/backlog';
import { useValue, Value } from '../data/store';
import { whyNotTo } from './board';

/** The card that is on its way from one column to another. */
const dragged = new Value<BacklogTaskItem | undefined>(undefined);

/** What makes an element movable by the pointer. */
export const draggable = (item: BacklogTaskItem) => ({
  draggable: true,
  onDragStart: ({ dataTransfer }: DragEvent) => {
    dataTransfer.effectAllowed = 'move';
    dataTransfer.setData('text/plain', item.ref);
    dragged.set(item);
  },
  onDragEnd: () => dragged.set(undefined),
});

/** What makes an element a place where cards are put, and why the one above it cannot fall there. */
export function useCardTarget(stage: BoardStage, onDrop: (item: BacklogTaskItem, stage: BoardStage) => void) {
  const [isOver, setOver] = useState(false);
  const card = useValue(dragged);
  const isElsewhere = card !== undefined && card.stage_id !== stage.id;
  const refusal = isElsewhere ? whyNotTo(stage, card) : undefined;
  return {
    isWelcome: isOver && isElsewhere && !refusal,
    refusal: isOver ? refusal : undefined,
    handlers: {
      onDragOver: (event: DragEvent) => {
        setOver(true);
        if (isElsewhere && !refusal) event.preventDefault(); // which lets it fall here
      },
      onDragLeave: () => setOver(false),
      onDrop: () => {
        setOver(false);
        if (card) onDrop(card, stage);
      },
    },
  };
}
