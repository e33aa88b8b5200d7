/*
 * Lays out the stages as columns, open or folded, with the panel of the open card beside them.
 * Items, stages and words are arranged into columns once, and folding, keyboard walking, moving
 * and dropping work on that same array. A drop can change the stage of a card, its order by hand,
 * or both. The parent owns the words and the request for a new idea, and this component reports
 * through `onAdded` when that entry is closed.
 */
import { useMemo } from 'react';
import type { BacklogTaskItem, BoardStage } from '../../../shared/types/backlog';
import { useActions } from '../actions/keyboard';
import { classes } from '../components/classes';
import { Quiet } from '../components/states/Quiet';
import { BoardColumn, ShutColumn } from './BoardColumn';
import { arrangeBoard, type Column, factsOf } from './board';
import { moveActions, walkActions } from './boardActions';
import { moveCard, placeCards } from './deeds';
import { partsInShort, useIdeaParts } from './idea/partsData';
import { NewEntityField } from './NewEntityField';
import { placeByHand } from './ordering';
import { EntityPanel } from './panel/EntityPanel';
import { pickAction } from './picking';
import { useFolding } from './useFolding';

interface BoardProps {
  projectId: number;
  items: readonly BacklogTaskItem[];
  stages: readonly BoardStage[];
  /** Typed by the person, to see only some of the cards. */
  words: string;
  openItem: BacklogTaskItem | undefined;
  /** How often the entry for one more idea was asked for; 0 once it is closed. */
  timesAsked: number;
  onAdded: () => void;
}

/** The stages from left to right, and all there is to the open card. */
export function Board({ projectId, items, stages, words, openItem, timesAsked, onAdded }: BoardProps) {
  // Lets `facts` look up parents and blocking tasks by id without searching the list for each
  // card. It holds all items, also those without a card.
  const byId = useMemo(() => new Map(items.map((item) => [item.id, item])), [items]);
  const columns = useMemo(() => arrangeBoard(items, stages, words), [items, stages, words]);
  const { isOpen: isUnfolded, toggle } = useFolding(columns, openItem?.stage_id);
  // The entry field lives in the first column, so a request for it holds that column open even if
  // the person has folded it.
  const isOpen = (column: Column) => isUnfolded(column) || (timesAsked > 0 && column === columns[0]);
  const parts = useIdeaParts(projectId);
  const fold = (column: Column) => {
    // A first column that is folded but held open by the entry shuts as soon as `onAdded` brings
    // `timesAsked` to 0. Toggling it as well would unfold it for good.
    const isHeldOpen = isOpen(column) && !isUnfolded(column);
    if (column === columns[0]) onAdded();
    if (!isHeldOpen) toggle(column);
  };
  // Folded columns are left out of walking, but a card can still be moved into them.
  useActions([
    ...walkActions(columns.filter(isOpen), openItem?.id),
    ...moveActions(columns, openItem),
    ...(openItem ? [pickAction(openItem)] : []),
  ]);

  // Empty columns count as a failed search only while there are words; otherwise they are drawn as
  // they are.
  if (words && columns.every(({ cards }) => cards.length === 0)) {
    return <Quiet title={`Nothing is called “${words}”`} about="Esc in the field above shows everything." />;
  }
  const facts = (item: BacklogTaskItem) => ({
    ...factsOf(item, (id) => byId.get(id ?? '')),
    ...(item.type === 'idea' && { parts: partsInShort(item, parts?.get(item.id)) }),
  });
  // `cards` are those of the column it falls on. Without `nextId` only the stage may change, and a
  // card dropped before itself keeps its order.
  const drop = (item: BacklogTaskItem, { stage, cards }: Column, nextId: string | undefined) => {
    if (item.stage_id !== stage.id) moveCard(item, stage, stages);
    if (nextId && nextId !== item.id) void placeCards(placeByHand(cards, item, nextId));
  };
  // With the last of four columns folded, three share the width at no less than 168px each, and
  // the fourth takes 34px.
  const widths = columns.map((column): string => (isOpen(column) ? 'minmax(168px, 1fr)' : '34px'));
  return (
    <div className={classes('split', openItem && 'beside-entity')}>
      <div className="split board" style={{ gridTemplateColumns: widths.join(' ') }}>
        {columns.map((column, index) => {
          const { id } = column.stage;
          const shared = { column, onFold: () => fold(column), onDrop: drop };
          return isOpen(column) ? (
            <BoardColumn key={id} {...shared} openId={openItem?.id} factsOf={facts}>
              {index === 0 && timesAsked > 0 && (
                <NewEntityField
                  key={timesAsked} // brings the focus back
                  label="An idea"
                  entity={{ projectId, entityType: 'idea' }}
                  hasFocus
                  onClose={onAdded}
                />
              )}
            </BoardColumn>
          ) : (
            <ShutColumn key={id} {...shared} />
          );
        })}
      </div>
      {openItem && <EntityPanel key={openItem.id} item={openItem} items={items} stages={stages} />}
    </div>
  );
}
