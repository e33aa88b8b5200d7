/*
 * Turns the board's columns and one card into actions with keys. Walking looks up the card beside
 * the open one and goes to it; moving finds another stage or a new sort order and hands the write
 * to deeds.ts. Nothing is kept here: the actions hold the columns and the item they were built
 * from, so they have to be built again when either changes.
 */
import type { BacklogTaskItem } from '../../../shared/types/backlog';
import type { Action } from '../actions/action';
import { goTo } from '../frame/journey';
import { type Column, nextStage } from './board';
import { moveCard, placeCards } from './deeds';
import { placeByHand } from './ordering';
import { placeOfEntity } from './place';
import { cardBeside, type Direction } from './walk';

const STEPS: readonly { direction: Direction; keys: string; label: string }[] = [
  { direction: 'down', keys: 'j', label: 'Next card' },
  { direction: 'up', keys: 'k', label: 'The card before' },
  { direction: 'left', keys: 'arrowleft', label: 'To the column at the left' },
  { direction: 'right', keys: 'arrowright', label: 'To the column at the right' },
];

/** From card to card. `columns` are those that are unfolded. */
export const walkActions = (columns: readonly Column[], openId: string | undefined): Action[] =>
  STEPS.map(({ direction, keys, label }) => ({
    id: `backlog.${direction}`,
    label,
    keys,
    isOnlyKey: true,
    run: () => {
      const next = cardBeside(columns, openId, direction);
      // Where no card lies in that direction, the key does nothing.
      if (next) goTo(placeOfEntity(next));
    },
  }));

export function moveActions(columns: readonly Column[], item: BacklogTaskItem | undefined): Action[] {
  if (!item) return [];
  const stages = columns.map(({ stage }) => stage);
  const move = (step: 1 | -1) => () => {
    const to = nextStage(stages, item, step);
    if (to) moveCard(item, to, stages);
  };
  const cards = columns.find(({ stage }) => stage.id === item.stage_id)?.cards ?? [];
  const place = cards.findIndex(({ id }) => id === item.id);
  // The card is put before `next`. In A, B, C, D, raising C passes `cards[1]`, so it lands before
  // B. Lowering B passes `cards[3]`, skipping C, and gives A, C, B, D. Lowering C passes
  // `cards[4]`, which is undefined and means last.
  const reorder = (next: BacklogTaskItem | undefined) => () => placeCards(placeByHand(cards, item, next?.id));
  return [
    { id: 'backlog.moveOn', label: 'Move the card on', keys: 'shift+arrowright', run: move(1) },
    { id: 'backlog.moveBack', label: 'Move the card back', keys: 'shift+arrowleft', run: move(-1) },
    ...(place > 0
      ? [
          {
            id: 'backlog.raise',
            label: 'Move the card up',
            keys: 'shift+arrowup',
            run: reorder(cards[place - 1]),
          },
        ]
      : []),
    ...(place < cards.length - 1
      ? [
          {
            id: 'backlog.lower',
            label: 'Move the card down',
            keys: 'shift+arrowdown',
            run: reorder(cards[place + 2]),
          },
        ]
      : []),
  ];
}
