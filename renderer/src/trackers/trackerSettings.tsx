/*
 * Lists the tracker connections of the open project in the settings and starts the making of a new
 * one. The heading's button only puts the project into `connecting`; the dialog itself lives
 * elsewhere. The list comes from `useConnections`, and each row sums up one connection and leads
 * to its own place. Without an open project the button is gone and a sentence takes the place of
 * the list.
 */
import { Plus } from 'lucide-react';
import type { ConnectionSummary } from '../../../shared/types/trackerSync';
import { Ago } from '../components/basics/Ago';
import { Button } from '../components/basics/Button';
import { Mark } from '../components/basics/Mark';
import { Placeholder } from '../components/states/Placeholder';
import { goTo } from '../frame/journey';
import { useCurrentProject } from '../projects/projects';
import type { SettingsSection } from '../settings/setting';
import { connecting } from './connect/opened';
import { lastSyncOf, nameOf, placeOfConnection, useConnections } from './connections';

/** The connections of the open project. */
export const trackers: SettingsSection = {
  title: 'Issue trackers',
  Head: Connect,
  settings: [
    {
      id: 'trackers',
      name: 'Issue trackers',
      about: 'Ideas and tasks follow the issues of a tracker, and they follow the backlog.',
      words: 'linear plane dart beads issues sync integrations',
      // The project is looked up here and handed on as an id, so the query in Connections does not
      // run without one.
      Entry: function Trackers() {
        const project = useCurrentProject();
        return project ? (
          <Connections projectId={project.id} />
        ) : (
          <p className="dim">They belong to a project.</p>
        );
      },
    },
  ],
};

function Connect() {
  const project = useCurrentProject();
  if (!project) return null;
  return (
    <Button look="bare" isSmall icon={Plus} onClick={() => connecting.set(project)}>
      Connect
    </Button>
  );
}

function Connections({ projectId }: { projectId: number }) {
  const query = useConnections(projectId);
  // No data can mean that it is still loading or that loading failed, so Placeholder gets the
  // whole query and not just a flag. An empty list is an answer of its own and is handled after
  // this.
  if (!query.data) return <Placeholder what="The connections" query={query} />;
  if (query.data.length === 0)
    return (
      <p className="dim">
        None yet. Once one is connected, its issues arrive as ideas, and both sides stay equal.
      </p>
    );
  return query.data.map((connection) => <ConnectionRow key={connection.id} connection={connection} />);
}

function ConnectionRow({ connection }: { connection: ConnectionSummary }) {
  // Several of these can hold at once, and the mark and the sentence below rank them alike: a
  // refused key goes before a pause, and a pause before a running sync. A connection that is
  // paused and has its key refused thus shows 'ask' and speaks of the key. `holdReason` is heard
  // only for a pause without a refused key.
  const { status, isSyncing, isKeyRefused, holdReason, workspaceName, sourceLabel } = connection;
  const lastSync = lastSyncOf(connection);
  const isPaused = status === 'paused';
  return (
    <div className="agent-tool">
      <Mark kind={isKeyRefused ? 'ask' : isPaused ? 'pause' : isSyncing ? 'run' : 'done'} label={status} />
      <div className="grow">
        <b>{nameOf(connection)}</b>
        <p>
          {workspaceName}, {sourceLabel}.{' '}
          {isKeyRefused ? (
            'It no longer takes the key.'
          ) : isPaused ? (
            (holdReason ?? 'Paused.')
          ) : isSyncing || lastSync === undefined ? (
            'Syncing.'
          ) : (
            <>
              Synced <Ago then={lastSync} isInSentence />.
            </>
          )}
        </p>
      </div>
      <Button isSmall onClick={() => goTo(placeOfConnection(connection))}>
        Open
      </Button>
    </div>
  );
}
