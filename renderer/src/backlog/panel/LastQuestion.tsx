/*
 * Asks for a last confirmation before an item is deleted or an idea is left to its epics.
 * `LastQuestion` chooses the question by `step`; for a deletion, `DeletionQuestion` also counts
 * what goes along and may offer to cancel linked issues. Either way `onClose` is called first and
 * the deed runs afterwards without being awaited, so the question does not stay open while it
 * works.
 */
import { useState } from 'react';
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import type { EntityTrackerLink } from '../../../../shared/types/trackerSync';
import { Confirmation } from '../../components/asks/Confirmation';
import { Choice } from '../../components/basics/Choice';
import { attempt } from '../../overlays/toastMessages';
import { cancelIssuesToo, useHasLinkedParts } from '../../trackers/linkedIssues';
import { deleteForGood, leaveToEpics } from '../deeds';

/** What cannot be undone: to delete something with all below it, and to take an idea off the board. */
export type LastStep = 'delete' | 'leaveToEpics';

interface LastQuestionProps {
  step: LastStep;
  item: BacklogTaskItem;
  items: readonly BacklogTaskItem[];
  /** The issues that it is. */
  links: readonly EntityTrackerLink[];
  /** The person has decided, either way. */
  onClose: () => void;
}

export function LastQuestion({ step, item, items, links, onClose }: LastQuestionProps) {
  // Returns the handler for a confirmation. The item is taken from this render, so the deed still
  // has it after the question has closed.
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
  return <DeletionQuestion item={item} items={items} links={links} onClose={onClose} />;
}

/**
 * A component of its own, so that its hooks run only when the question is about deleting and not
 * behind a condition in `LastQuestion`.
 */
function DeletionQuestion({ item, items, links, onClose }: Omit<LastQuestionProps, 'step'>) {
  const hasLinkedParts = useHasLinkedParts(item);
  const [cancelsIssues, setCancelling] = useState(false);
  const below = countBelow(item, items);
  // Links without a removal action are neither named in the choice nor a reason to offer it.
  const told = links.filter(({ removalAction }) => removalAction !== null);
  // The issues come first, while the item still exists. If cancelling them throws, the deletion is
  // not reached and the item stays.
  const remove = () =>
    attempt(async () => {
      if (cancelsIssues) await cancelIssuesToo(item);
      await deleteForGood(item);
    });
  return (
    <Confirmation
      question={`Delete “${item.title}”?`}
      confirm="Delete"
      keep="Keep"
      onConfirm={() => {
        onClose();
        void remove();
      }}
      onKeep={onClose}
    >
      It cannot be brought back
      {below > 0 && `, and neither can the ${below === 1 ? 'one thing' : `${below} things`} below it`}.
      {(told.length > 0 || hasLinkedParts) && (
        <Choice isPicked={cancelsIssues} onChange={setCancelling}>
          {cancelWords(told, hasLinkedParts)}
        </Choice>
      )}
    </Confirmation>
  );
}

/**
 * With the identifiers A-1 and A-2, both to be cancelled, and linked parts below, it reads "Cancel
 * A-1 and A-2 and the issues of what is below it, too". One link whose action is `archive` changes
 * the verb for all of them. Without identifiers only the parts below are mentioned.
 */
function cancelWords(links: readonly EntityTrackerLink[], hasLinkedParts: boolean): string {
  const issues = links.map(({ identifier }) => identifier).join(' and ');
  if (!issues) return 'Cancel the issues of what is below it, too';
  const verb = links.some(({ removalAction }) => removalAction === 'archive') ? 'Archive' : 'Cancel';
  return `${verb} ${issues}${hasLinkedParts ? ' and the issues of what is below it' : ''}, too`;
}

/**
 * Takes the direct children, then adds whatever lies under an epic among them. Say an idea has an
 * epic, one task tied to both, and one tied only to the epic: the children are the epic and the
 * first task, the loop adds the second, and the set keeps the first from counting twice, which
 * makes 3. Archived items count too.
 */
function countBelow({ id }: BacklogTaskItem, items: readonly BacklogTaskItem[]): number {
  const children = items.filter((one) => one.parent_epic_id === id || one.originating_idea_id === id);
  const family = new Set(children.map((child) => child.id));
  for (const one of items) if (one.parent_epic_id && family.has(one.parent_epic_id)) family.add(one.id);
  return family.size;
}
