/*
 * Shows the additions and deletions that totalOf gives for the groups of a session's changes, and
 * nothing while there is no data.
 */
import type { Session } from '../../../../shared/types/session';
import { Counts } from '../../components/basics/Counts';
import { useChanges } from './changeQueries';
import { totalOf } from './changes';

/** On the tab: all that the session changed. */
export function ChangeCounts({ session }: { session: Session }) {
  const { data } = useChanges(session);
  if (!data) return null;
  const { additions, deletions } = totalOf(data.groups);
  return <Counts added={additions} removed={deletions} />;
}
