/*
 * Keeps a project's connections and their conflicts up to date, and changes or resumes a single
 * connection. Both queries listen to the tracker's changes for the whole project, although
 * conflicts are asked for by connection. The small helpers draw a place, a name and a time from a
 * connection.
 */
import {
  type ConnectionSettingsPatch,
  type ConnectionSummary,
  TRACKER_NAMES,
} from '../../../shared/types/trackerSync';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { useLiveQuery } from '../data/useLiveQuery';
import type { Place } from '../frame/place';
import { attempt } from '../overlays/toastMessages';

const { tracker } = mainProcess;

export const useConnections = (projectId: number) =>
  useLiveQuery(
    queries.tracker.connections.queryOptions({ projectId }),
    fromSubscription(tracker.onChanged, { projectId }),
  );

/** What the person has to decide, oldest first. */
export const useConflicts = ({ id: connectionId, projectId }: ConnectionSummary) =>
  useLiveQuery(
    queries.tracker.conflicts.queryOptions({ connectionId }),
    fromSubscription(tracker.onChanged, { projectId }),
  );

/**
 * Needs no more than the two ids, so it serves for a connection that was made a moment ago and of
 * which nothing else is at hand.
 */
export const placeOfConnection = ({ id, projectId }: Pick<ConnectionSummary, 'id' | 'projectId'>): Place => ({
  view: 'tracker',
  item: id,
  tab: String(projectId),
});

export const nameOf = ({ provider }: Pick<ConnectionSummary, 'provider'>): string => TRACKER_NAMES[provider];

/** Milliseconds since 1970; undefined before the first sync has ended. */
export const lastSyncOf = ({ lastSyncAt }: ConnectionSummary): number | undefined =>
  lastSyncAt === null ? undefined : parseTimestamp(lastSyncAt).getTime();

export const changeConnection = (
  { id: connectionId }: ConnectionSummary,
  patch: ConnectionSettingsPatch,
): Promise<void> => attempt(() => tracker.updateSettings.mutate({ connectionId, ...patch }));

/** Rejects with the reason when another computer runs the tracker. */
export async function resume({ id: connectionId }: ConnectionSummary): Promise<void> {
  const decision = await tracker.resume.mutate({ connectionId });
  // A refusal comes back as an ordinary answer, so it is made an error here and the caller has to
  // catch it.
  if (!decision.allowed) throw new Error(decision.reason);
}
