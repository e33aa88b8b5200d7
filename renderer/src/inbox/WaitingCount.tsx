/*
 * Shows how many pending items wait in the open project, and nothing when no project is chosen or
 * the count is zero.
 */
import { classes } from '../components/classes';
import { useCurrentProject } from '../projects/projects';
import { countWaiting } from './groups';
import { useInboxItems } from './inboxData';

/** How much waits in the chosen project. */
export function WaitingCount() {
  const project = useCurrentProject();
  return project ? <CountOfProject projectId={project.id} /> : null;
}

/**
 * It stands apart so that the hook runs only with a project id.
 */
function CountOfProject({ projectId }: { projectId: number }) {
  const items = useInboxItems(projectId, 'pending').data ?? [];
  const count = countWaiting(items);
  // One blocking item is enough to take the calm look away.
  const isCalm = !items.some(({ blocking }) => blocking);
  return count > 0 ? <small className={classes(isCalm && 'calm')}>{count}</small> : null;
}
