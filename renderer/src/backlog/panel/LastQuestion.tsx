import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { Confirmation } from '../../components/asks/Confirmation';
import { deleteForGood, leaveToEpics } from '../deeds';

/** What cannot be undone: to delete something with all below it, and to take an idea off the board. */
export type LastStep = 'delete' | 'leaveToEpics';

interface LastQuestionProps {
  step: LastStep;
  item: BacklogTaskItem;
  items: readonly BacklogTaskItem[];
  /** The person has decided, either way. */
  onClose: () => void;
}

export function LastQuestion({ step, item, items, onClose }: LastQuestionProps) {
  const close = (andThen: (item: BacklogTaskItem) => Promise<void>) => () => {
    onClose();
    void andThen(item);
  };
  if (step === 'leaveToEpics') {
    return (
      <Confirmation
        question={`Take “${item.title}” off the board?`}
        confirm="Take it off"
        keep="Keep"
        onConfirm={close(leaveToEpics)}
        onKeep={onClose}
      >
        Its epics and tasks carry it on. It does not come back as a card.
      </Confirmation>
    );
  }
  const below = countBelow(item, items);
  return (
    <Confirmation
      question={`Delete “${item.title}”?`}
      confirm="Delete"
      keep="Keep"
      onConfirm={close(deleteForGood)}
      onKeep={onClose}
    >
      It cannot be brought back
      {below > 0 && `, and neither can the ${below === 1 ? 'one thing' : `${below} things`} below it`}.
    </Confirmation>
  );
}

function countBelow({ id }: BacklogTaskItem, items: readonly BacklogTaskItem[]): number {
  const children = items.filter((one) => one.parent_epic_id === id || one.originating_idea_id === id);
  const family = new Set(children.map((child) => child.id));
  for (const one of items) if (one.parent_epic_id && family.has(one.parent_epic_id)) family.add(one.id);
  return family.size;
}
