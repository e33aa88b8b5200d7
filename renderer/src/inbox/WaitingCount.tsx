import { useCurrentProject } from '../projects/projects';
import { countWaiting } from './groups';
import { useInboxItems } from './inboxData';

/** How much waits in the chosen project. */
export function WaitingCount() {
  const project = useCurrentProject();
  return project ? <CountOfProject projectId={project.id} /> : null;
}

function CountOfProject({ projectId }: { projectId: number }) {
  const count = countWaiting(useInboxItems(projectId, 'pending').data ?? []);
  return count > 0 ? <small>{count}</small> : null;
}
