/*
 * Lists archived backlog items as rail rows and marks the open one. A click travels to the place
 * of the item, and that place comes back as `openId`.
 */
import type { BacklogTaskItem } from '../../../shared/types/backlog';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { Ago } from '../components/basics/Ago';
import { VisibleRows } from '../components/lists/VisibleRows';
import { RailItem } from '../components/rail/RailItem';
import { Quiet } from '../components/states/Quiet';
import { goTo } from '../frame/journey';
import { placeOfEntity } from './place';

/**
 * Handed to VisibleRows as the estimated height of a row, in pixels.
 */
const ROW_PX = 46;

/** What was put away. Each card returns to its stage when it is put back. */
export function ArchiveList({ items, openId }: { items: readonly BacklogTaskItem[]; openId?: string }) {
  // BacklogStage mounts this list only while something is archived, so an empty one means that the
  // typed words match nothing.
  if (items.length === 0) return <Quiet title="Nothing in the archive is called so" />;
  return (
    <VisibleRows
      rows={items}
      keyOf={({ id }) => id}
      estimatePx={ROW_PX}
      currentKey={openId}
      className="archive"
    >
      {(item) => (
        <RailItem
          mark="idle"
          markLabel="Put away"
          title={item.title}
          about={item.ref}
          meta={item.archived_at && <Ago then={parseTimestamp(item.archived_at).getTime()} />}
          isOpen={item.id === openId}
          onOpen={() => goTo(placeOfEntity(item.id))}
        />
      )}
    </VisibleRows>
  );
}
