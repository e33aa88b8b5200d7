import { EventEmitter } from 'node:events';
import type { BacklogEntityType, BacklogTaskItem, TaskChangedEvent } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { emitGuarded } from '../rpc/events';
import { selectItem } from './items';
import type { BacklogNeighbours } from './neighbours';

/** Every committed change of the backlog, on the channel of its project and on the one for all. */
export const taskChangeEvents = new EventEmitter().setMaxListeners(0);

export const TASK_ALL_CHANNEL = 'tasks-all-projects';

export function taskProjectChannel(projectId: number): string {
  return `tasks-project-${projectId}`;
}

export function announce(event: TaskChangedEvent): void {
  emitGuarded(taskChangeEvents, taskProjectChannel(event.projectId), event);
  emitGuarded(taskChangeEvents, TASK_ALL_CHANNEL, event);
}

/** The entity as its listeners get it. An idea tells how far its parts have come. */
export function selectAnnouncedItem(
  db: DatabaseLike,
  { resolveIdeaComponents }: BacklogNeighbours,
  type: BacklogEntityType,
  id: string,
): BacklogTaskItem | null {
  const item = selectItem(db, type, id);
  if (!item || type !== 'idea' || !resolveIdeaComponents) return item;
  const componentStates = readIfThere(() => resolveIdeaComponents(db, id));
  return componentStates ? { ...item, componentStates } : item;
}
