/*
 * Draws the inbox as one flat list of group heads and items, with buttons below it for the picked
 * findings. The groups come in ready made and are flattened into rows, so that one VisibleRows can
 * hold both kinds. The list keeps no state: the open item arrives as currentId, a click only
 * navigates to the item's place, and being picked is a field of the item itself.
 */
import { ArrowRight, Check } from 'lucide-react';
import { useMemo } from 'react';
import type { ReviewItem } from '../../../shared/types/reviews';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { Ago } from '../components/basics/Ago';
import { Button } from '../components/basics/Button';
import { classes } from '../components/classes';
import { VisibleRows } from '../components/lists/VisibleRows';
import { RailItem } from '../components/rail/RailItem';
import { goTo } from '../frame/journey';
import { openRunStart } from '../runs/starting/runRequest';
import { startWith } from '../starting/startWith';
import type { AskOrigin } from './asks/origin';
import { useOrigins } from './asks/useOrigins';
import { dismiss } from './dismissals';
import { promptToFix } from './findingActions';
import type { InboxGroup } from './groups';
import { aboutOf, markOf, titleOf } from './itemInWords';
import { placeOfItem } from './place';

type Row = InboxGroup | ReviewItem;

/**
 * Tells the two kinds of row apart by the presence of an items property, so a ReviewItem must
 * never get a property of that name.
 */
const isGroup = (row: Row): row is InboxGroup => 'items' in row;
/**
 * Group names and item ids share one set of keys. Two named groups therefore need different names,
 * and currentId can only match an item as long as no group is named like an id.
 */
const keyOf = (row: Row): string => (isGroup(row) ? row.name : row.id);

const ROW_PX = 46;

export function InboxList({ groups, currentId }: { groups: readonly InboxGroup[]; currentId?: string }) {
  // A named group with two items gives three rows, its head and then the items; a group without a
  // name gives only its items. The memo keeps the same array until groups itself is another one.
  const rows = useMemo(
    () => groups.flatMap((group): Row[] => (group.name ? [group, ...group.items] : group.items)),
    [groups],
  );
  const originOf = useOrigins();
  // Looks through all rows, so a picked item counts even when it is scrolled out of sight. Both
  // buttons below work on this list, and with none picked they are not drawn.
  const picked = rows.filter((row): row is ReviewItem => !isGroup(row) && row.selected);
  return (
    <div className="inbox">
      <VisibleRows rows={rows} keyOf={keyOf} estimatePx={ROW_PX} currentKey={currentId} className="grow">
        {(row) =>
          isGroup(row) ? (
            <GroupHead group={row} />
          ) : (
            <ItemRow
              item={row}
              origin={originOf(row.run_id, placeOfItem(row), row.payload?.task)}
              isOpen={row.id === currentId}
            />
          )
        }
      </VisibleRows>
      {picked.length > 0 && (
        <div className="row-x">
          <Button onClick={() => startWith(promptToFix(picked))}>
            Fix {picked.length === 1 ? 'the picked finding' : `${picked.length} picked findings`}
            <ArrowRight aria-hidden />
          </Button>
          <Button look="bare" onClick={() => openRunStart({ findingIds: picked.map(({ id }) => id) })}>
            As a workflow
          </Button>
        </div>
      )}
    </div>
  );
}

/**
 * The button for the whole group appears only for news with at least two items; a single one is
 * set aside from its own view. The items of the group are handed over as they are, with no
 * question asked first.
 */
function GroupHead({ group: { name, items, holdsWorkUp, isNews } }: { group: InboxGroup }) {
  return (
    <h2 className={classes('group', holdsWorkUp && 'ask')}>
      {name} <span className="n">{items.length}</span>
      <span className="grow" />
      {isNews && items.length > 1 && (
        <Button look="bare" isSmall aria-label="Set aside all of these" onClick={() => dismiss(items)}>
          Set aside
        </Button>
      )}
    </h2>
  );
}

interface ItemRowProps {
  item: ReviewItem;
  origin: AskOrigin;
  isOpen: boolean;
}

function ItemRow({ item, origin, isOpen }: ItemRowProps) {
  const { mark, label } = markOf(item);
  // Only a finding that is still pending shows its priority and the check mark. Any other item, a
  // settled finding included, shows how long ago it was updated.
  const isFinding = item.kind === 'finding' && item.status === 'pending';
  return (
    <RailItem
      mark={mark}
      markLabel={label}
      title={titleOf(item)}
      meta={
        isFinding ? (
          <>
            {item.selected && <Check className="picked" role="img" aria-label="Picked" />} {item.priority}
          </>
        ) : (
          <Ago then={parseTimestamp(item.updated_at).getTime()} />
        )
      }
      about={aboutOf(item, origin)}
      isOpen={isOpen}
      isUnseen={item.blocking && item.status === 'pending'}
      onOpen={() => goTo(placeOfItem(item))}
    />
  );
}
