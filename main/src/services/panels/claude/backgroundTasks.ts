/**
 * Agents go on working after they have answered: sub-agents and commands run in the background, and the agent
 * takes a turn of its own for each that ends. These rules tell whether a run's turn is really over.
 */
import { isTerminalTaskStatus } from '../../../../../shared/streamParser/backgroundTasks';
import { isRecord } from '../../../../../shared/utils/isRecord';

export interface BackgroundTasks {
  readonly live: Set<string>;
  /** Tasks that the agent waits for. Their end is no reason for another turn. */
  readonly foreground: Set<string>;
  /** True while the agent owes a turn for a task that has reported its end. */
  continuationPending: boolean;
}

export function noBackgroundTasks(): BackgroundTasks {
  return { live: new Set(), foreground: new Set(), continuationPending: false };
}

export function trackBackgroundTasks(message: unknown, tasks: BackgroundTasks): void {
  if (!isRecord(message) || message['type'] !== 'system') return;
  const { subtype, task_id: id, patch } = message;
  if (subtype === 'init') tasks.continuationPending = false;
  if (typeof id !== 'string') return;
  switch (subtype) {
    case 'task_started':
      tasks.live.add(id);
      if (message['is_backgrounded'] === false) tasks.foreground.add(id);
      break;
    case 'task_notification':
      tasks.live.delete(id);
      if (!tasks.foreground.delete(id)) tasks.continuationPending = true;
      break;
    case 'task_updated':
      if (!isRecord(patch)) break;
      if (patch['is_backgrounded'] === true) tasks.foreground.delete(id);
      if (typeof patch['status'] === 'string' && isTerminalTaskStatus(patch['status'])) tasks.live.delete(id);
  }
}

export function shouldHoldFlowTurnOpen({ live, continuationPending }: BackgroundTasks): boolean {
  return live.size > 0 || continuationPending;
}
