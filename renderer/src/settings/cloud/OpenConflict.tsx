/*
 * Puts a note on a card whose entity has an open conflict, with a button that leads to the cloud
 * settings. OpenConflict looks at the project's count first and mounts Note, with its query for
 * conflicts, just when there are some. Note then looks for the entity among them.
 */
import { Button } from '../../components/basics/Button';
import { Line } from '../../components/basics/Line';
import { openSettings } from '../sought';
import { useConflicts, useSync } from './cloudData';

interface OpenConflictProps {
  projectId: number;
  entityId: string;
}

/** Says of a card that another computer has a different text for it. */
export function OpenConflict({ projectId, entityId }: OpenConflictProps) {
  const project = useSync()?.projects.find((one) => one.projectId === projectId);
  return project && project.openConflicts > 0 && <Note projectId={projectId} entityId={entityId} />;
}

function Note({ projectId, entityId }: OpenConflictProps) {
  const isOpen = useConflicts(projectId).some((conflict) => conflict.entityId === entityId);
  if (!isOpen) return null;
  return (
    <Line
      mark="pause"
      label="Undecided"
      meta={
        <Button look="bare" isSmall onClick={() => openSettings('cloud')}>
          Compare
        </Button>
      }
    >
      Changed on two computers
    </Line>
  );
}
