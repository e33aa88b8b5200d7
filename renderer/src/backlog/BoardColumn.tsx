/*
 * Draws one stage of the board, either open with its cards or folded into a single button. Both
 * forms are drop targets through `useCardTarget` and report a drop together with their column, so
 * that the board decides what it changes. Which cards are picked comes from a shared store, while
 * the open card and the facts on the cards come from the board.
 */
import type { ReactNode } from 'react';
import type { BacklogTaskItem } from '../../../shared/types/backlog';
import { Button } from '../components/basics/Button';
import { Card } from '../components/board/Card';
import { classes } from '../components/classes';
import { VisibleRows } from '../components/lists/VisibleRows';
import { useValue } from '../data/store';
import { goTo } from '../frame/journey';
import type { CardFacts, Column } from './board';
import { draggable, useCardTarget } from './dragging';
import { openAction } from './idea/openIdea';
import { pickedCards } from './picking';
import { placeOfEntity } from './place';

interface ColumnProps {
  column: Column;
  /** Folds it up, or opens it again. */
  onFold: () => void;
  /** `nextId` is the card before which it falls. */
  onDrop: (item: BacklogTaskItem, column: Column, nextId: string | undefined) => void;
}

interface BoardColumnProps extends ColumnProps {
  openId: string | undefined;
  factsOf: (item: BacklogTaskItem) => CardFacts;
  /** Above the cards. */
  children?: ReactNode;
}

/**
 * Handed to VisibleRows as the estimated height of a card, in pixels.
 */
const CARD_PX = 72;
/**
 * Stands outside the component so that it remains the same function from render to render.
 */
const keyOf = ({ id }: BacklogTaskItem): string => id;

export function BoardColumn({ column, openId, factsOf, onDrop, onFold, children }: BoardColumnProps) {
  const { stage, cards } = column;
  const picked = useValue(pickedCards);
  // `nextId` serves twice: it marks the card before which the dragged one would fall, and the drop
  // hands it on as the place in the order. `refusal` is shown above the cards as the reason why
  // this stage does not take the card.
  const { isWelcome, refusal, nextId, handlers } = useCardTarget(stage, (item, next) =>
    onDrop(item, column, next),
  );
  return (
    <section className={classes('col', isWelcome && 'takes')} aria-label={stage.label} {...handlers}>
      <h2>
        <button type="button" title="Fold it up" onClick={onFold}>
          {stage.label} <span>{cards.length}</span>
        </button>
      </h2>
      {refusal && <p className="why-not">{refusal}</p>}
      {children}
      <VisibleRows rows={cards} keyOf={keyOf} estimatePx={CARD_PX} currentKey={openId} className="cards">
        {(item) => (
          <div {...draggable(item)} className={item.id === nextId ? 'falls-here' : undefined}>
            <Card
              reference={item.ref}
              priority={item.priority}
              title={item.title}
              isOpen={item.id === openId}
              isPicked={picked.has(item.id)}
              onOpen={() => goTo(placeOfEntity(item.id))}
              {...factsOf(item)}
            />
            {item.type === 'idea' && (
              <Button
                isSmall
                className="open-idea"
                aria-label={`Open ${item.ref}`}
                onClick={() => openAction(item).run()}
              >
                Open
              </Button>
            )}
          </div>
        )}
      </VisibleRows>
    </section>
  );
}

/** A column that is folded up, since one seldom looks there. */
export function ShutColumn({ column, onDrop, onFold }: ColumnProps) {
  const { stage, cards } = column;
  // No cards are drawn here, so there is none to fall before. With `undefined` the board changes
  // the stage and leaves the order by hand alone.
  const { isWelcome, handlers } = useCardTarget(stage, (item) => onDrop(item, column, undefined));
  return (
    <button
      type="button"
      className={classes('col shut', isWelcome && 'takes')}
      title="Open it"
      onClick={onFold}
      {...handlers}
    >
      {stage.label} <span>{cards.length}</span>
    </button>
  );
}
