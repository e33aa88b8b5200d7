import type { ReactNode } from 'react';
import type { BacklogTaskItem, BoardStage } from '../../../shared/types/backlog';
import { Card } from '../components/board/Card';
import { classes } from '../components/classes';
import { VisibleRows } from '../components/lists/VisibleRows';
import { goTo } from '../frame/journey';
import type { CardFacts, Column } from './board';
import { draggable, useCardTarget } from './dragging';
import { placeOfEntity } from './place';

interface ColumnProps {
  column: Column;
  /** Folds it up, or opens it again. */
  onFold: () => void;
  onDrop: (item: BacklogTaskItem, stage: BoardStage) => void;
}

interface BoardColumnProps extends ColumnProps {
  openId: string | undefined;
  factsOf: (item: BacklogTaskItem) => CardFacts;
  /** Above the cards. */
  children?: ReactNode;
}

const CARD_PX = 72;
const keyOf = ({ id }: BacklogTaskItem): string => id;

export function BoardColumn({ column, openId, factsOf, onDrop, onFold, children }: BoardColumnProps) {
  const { stage, cards } = column;
  const { isWelcome, refusal, handlers } = useCardTarget(stage, onDrop);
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
          <div {...draggable(item)}>
            <Card
              reference={item.ref}
              priority={item.priority}
              title={item.title}
              isOpen={item.id === openId}
              onOpen={() => goTo(placeOfEntity(item.id))}
              {...factsOf(item)}
            />
          </div>
        )}
      </VisibleRows>
    </section>
  );
}

/** A column that is folded up, since one seldom looks there. */
export function ShutColumn({ column: { stage, cards }, onDrop, onFold }: ColumnProps) {
  const { isWelcome, handlers } = useCardTarget(stage, onDrop);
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
