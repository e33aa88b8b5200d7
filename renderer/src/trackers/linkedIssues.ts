/*
 * Reads which issues an item has in outside trackers, and offers to archive the item together with
 * them. The two hooks ask the main process about the item by its type and id, and the links are
 * kept current by the tracker's change events of the item's project. The action announces the
 * cancelling first and archives second.
 */
import { useQuery } from '@tanstack/react-query';
import { Archive } from 'lucide-react';
import type { BacklogTaskItem } from '../../../shared/types/backlog';
import type { EntityTrackerLink } from '../../../shared/types/trackerSync';
import type { Action } from '../actions/action';
import { archive } from '../backlog/deeds';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { useLiveQuery } from '../data/useLiveQuery';
import { attempt } from '../overlays/toastMessages';

const { tracker } = mainProcess;

/**
 * The tracker calls know an item's `type` and `id` as `entityType` and `entityId`.
 */
const entityOf = ({ type: entityType, id: entityId }: BacklogTaskItem) => ({ entityType, entityId });

/** The issues that the item is in its trackers. */
export const useIssueLinks = (item: BacklogTaskItem): readonly EntityTrackerLink[] =>
  useLiveQuery(
    queries.tracker.linksForEntity.queryOptions(entityOf(item)),
    fromSubscription(tracker.onChanged, { projectId: item.project_id }),
  ).data ?? [];

/** Whether others with an issue would go along. */
export const useHasLinkedParts = (item: BacklogTaskItem): boolean =>
  useQuery({ ...queries.tracker.hasLinkedDescendants.queryOptions(entityOf(item)), staleTime: 0 }).data ??
  false;

/** To be said just before the item goes. */
export const cancelIssuesToo = (item: BacklogTaskItem): Promise<unknown> =>
  tracker.stageUnlinkRuling.mutate({ ...entityOf(item), cancelRemote: true });

/** Where the tracker can be told. */
export function archiveWithIssue(item: BacklogTaskItem, links: readonly EntityTrackerLink[]): Action[] {
  const told = links.filter(({ removalAction }) => removalAction !== null);
  if (told.length === 0) return [];
  // The first link gives the verb for all of them, as the label has room for one: two links with
  // 'archive' first read "Archive it and archive A-1, A-2".
  const verb = told[0]?.removalAction === 'archive' ? 'archive' : 'cancel';
  return [
    {
      id: 'backlog.archiveWithIssue',
      label: `Archive it and ${verb} ${told.map(({ identifier }) => identifier).join(', ')}`,
      icon: Archive,
      run: () =>
        attempt(async () => {
          // The order matters, since the ruling has to be there when the item goes. If staging it
          // fails, the throw skips the archiving and the item stays.
          await cancelIssuesToo(item);
          await archive(item);
        }),
    },
  ];
}
