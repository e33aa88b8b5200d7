import { type DragEvent, type ReactNode, useState } from 'react';
import type { BacklogTaskItem, BoardStage } from '../../../shared/types/backlog';
import { Card } from '../components/board/Card';
import { classes } from '../components/classes';
import { VisibleRows } from '../components/lists/VisibleRows';
import { useValue, Value } from '../data/store';
import { goTo } from '../frame/journey';
import { type CardFacts, type Column, whyNotTo } from './board';
import { placeOfEntity } from './place';

/** The card that is on its way from one column to another. */
const dragged = new Value<BacklogTaskItem | undefined>(undefined);

interface BoardColumnProps {
  column: Column;
  openId: string | undefined;
  factsOf: (item: BacklogTaskItem) => CardFacts;
  onDrop: (item: BacklogTaskItem, stage: BoardStage) => void;
  onFold: () => void;
  /** Above the cards. */
  children?: ReactNode;
}

const CARD_PX = 72;
const keyOf = ({ id }: BacklogTaskItem): string => id;

export function BoardColumn(props: BoardColumnProps) {
  const { column, openId, factsOf, onDrop, onFold, children } = props;
  const { stage, cards } = column;
  const [isOver, setOver] = useState(false);
  const card = useValue(dragged);
  const isElsewhere = card !== undefined && card.stage_id !== stage.id;
  const refusal = isElsewhere ? whyNotTo(stage, card) : undefined;
  const follow = (event: DragEvent) => {
    if (!isElsewhere) return;
    setOver(true);
    if (!refusal) event.preventDefault(); // which lets it fall here
  };
  return (
    <section
      className={classes('col', isOver && (refusal ? 'refuses' : 'takes'))}
      aria-label={stage.label}
      onDragOver={follow}
      onDragLeave={() => setOver(false)}
      onDrop={() => {
        setOver(false);
        if (card) onDrop(card, stage);
      }}
    >
      <h2>
        <button type="button" title="Fold it up" onClick={onFold}>
          {stage.label} <span>{cards.length}</span>
        </button>
      </h2>
      {isOver && refusal && <p className="why-not">{refusal}</p>}
      {children}
      <VisibleRows rows={cards} keyOf={keyOf} estimatePx={CARD_PX} currentKey={openId} className="cards">
        {(item) => <DraggableCard item={item} facts={factsOf(item)} isOpen={item.id === openId} />}
      </VisibleRows>
    </section>
  );
}

interface DraggableCardProps {
  item: BacklogTaskItem;
  facts: CardFacts;
  isOpen: boolean;
}

function DraggableCard({ item, facts, isOpen }: DraggableCardProps) {
  return (
    <div
      draggable
      onDragStart={({ dataTransfer }) => {
        dataTransfer.effectAllowed = 'move';
        dataTransfer.setData('text/plain', item.ref);
        dragged.set(item);
      }}
      onDragEnd={() => dragged.set(undefined)}
    >
      <Card
        reference={item.ref}
        priority={item.priority}
        title={item.title}
        isOpen={isOpen}
        onOpen={() => goTo(placeOfEntity(item.id))}
        {...facts}
      />
    </div>
  );
}

/** A column that is folded up, since one seldom looks there. */
export function ShutColumn({ column: { stage, cards }, onOpen }: { column: Column; onOpen: () => void }) {
  return (
    <button type="button" className="col shut" onClick={onOpen}>
      {stage.label} <span>{cards.length}</span>
    </button>
  );
}
