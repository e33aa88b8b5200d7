/*
 * Renders one small button for each connection of a project, which leads to its stage. Until the
 * connections are loaded there are none.
 */
import { Ago } from '../components/basics/Ago';
import { Button } from '../components/basics/Button';
import { goTo } from '../frame/journey';
import { lastSyncOf, nameOf, placeOfConnection, useConnections } from './connections';

/** Above the board: with what it is kept equal, and since when. */
export function SyncedWith({ projectId }: { projectId: number }) {
  const { data = [] } = useConnections(projectId);
  // Being paused comes first, even if there was a sync before. Without a last sync the first
  // reading is assumed to be going on, so `Synced with` needs a time to show.
  return data.map((connection) => {
    const lastSync = lastSyncOf(connection);
    return (
      <Button
        key={connection.id}
        look="bare"
        isSmall
        className="wide-only"
        title={connection.sourceLabel}
        onClick={() => goTo(placeOfConnection(connection))}
      >
        {connection.status === 'paused' ? (
          `${nameOf(connection)} is paused`
        ) : lastSync === undefined ? (
          `Reading ${nameOf(connection)}`
        ) : (
          <span>
            Synced with {nameOf(connection)} <Ago then={lastSync} isInSentence />
          </span>
        )}
      </Button>
    );
  });
}
