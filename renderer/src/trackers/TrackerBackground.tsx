/*
 * Stays mounted to feed the asks of all projects' connections and to hold the dialog for
 * connecting a tracker. It goes from projects to connections to asks, with a component at each
 * step, because hooks cannot be called in a loop. The asks themselves draw nothing here.
 */
import { useMemo } from 'react';
import type { ListedProject } from '../../../shared/types/project';
import type { ConnectionSummary } from '../../../shared/types/trackerSync';
import { useAskSource } from '../asks/useAsks';
import { useStages } from '../backlog/boardData';
import { useValue } from '../data/store';
import { useProjects } from '../projects/projects';
import { ConnectDialog } from './connect/ConnectDialog';
import { connecting } from './connect/opened';
import { useConflicts, useConnections } from './connections';
import { conflictAsk, keyAsk } from './trackerAsks';

/** What connections of any project want of the person, and the dialog that makes new ones. */
export function TrackerBackground() {
  // Holds the project to connect, and the dialog is open as long as there is one.
  const project = useValue(connecting);
  return (
    <>
      {useProjects()?.map((one) => (
        <ProjectAsks key={one.id} project={one} />
      ))}
      {project && <ConnectDialog key={project.id} project={project} />}
    </>
  );
}

function ProjectAsks({ project }: { project: ListedProject }) {
  const { data = [] } = useConnections(project.id);
  return data.map((connection) => (
    <ConnectionAsks key={connection.id} connection={connection} projectName={project.name} />
  ));
}

/** One at a time: the next one follows the answer. */
function ConnectionAsks({ connection, projectName }: { connection: ConnectionSummary; projectName: string }) {
  const { data: conflicts } = useConflicts(connection);
  const stages = useStages(connection.projectId);
  useAskSource(
    `tracker:${connection.id}`,
    useMemo(() => {
      // A refused key goes before any conflict. Otherwise the first conflict is asked with the
      // number of those behind it: of three, one is asked and 2 is passed on.
      if (connection.isKeyRefused) return [keyAsk(connection, projectName)];
      const [oldest, ...others] = conflicts ?? [];
      return oldest ? [conflictAsk(connection, oldest, projectName, stages, others.length)] : [];
    }, [connection, conflicts, projectName, stages]),
  );
  return null;
}
