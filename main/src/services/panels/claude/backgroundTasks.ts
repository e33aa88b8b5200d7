/**
 * Agents go on working after they have answered: sub-agents and commands run in the background, and the agent
 * takes a turn of its own for each that ends. These rules tell what is still under way in a process.
 */
import {
  isTerminalTaskStatus,
  resolveTaskKind,
  type TaskKind,
} from '../../../../../shared/streamParser/backgroundTasks';
import { isRecord } from '../../../../../shared/utils/isRecord';

export interface BackgroundTask {
  kind?: TaskKind;
  description: string;
}

export interface BackgroundTasks {
  /** By their ids. */
  readonly live: Map<string, BackgroundTask>;
  /** Tasks that the agent waits for. Their end is no reason for another turn. */
  readonly foreground: Set<string>;
  /** True while the agent owes a turn for a task that has reported its end. */
  continuationPending: boolean;
  /** From the beginning of any turn to its result, also of one that the agent takes by itself. */
  isInTurn: boolean;
}

export function noBackgroundTasks(): BackgroundTasks {
  return { live: new Map(), foreground: new Set(), continuationPending: false, isInTurn: false };
}

export function trackBackgroundTasks(message: unknown, tasks: BackgroundTasks): void {
  if (!isRecord(message)) return;
  if (message['type'] === 'result') tasks.isInTurn = false;
  if (message['type'] !== 'system') return;
  const { subtype, task_id: id, patch } = message;
  if (subtype === 'init') {
    tasks.continuationPending = false;
    tasks.isInTurn = true;
  }
  if (typeof id !== 'string') return;
  switch (subtype) {
    case 'task_started':
      tasks.live.set(id, describeTask(message));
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

/** They may run for ever, as a server does. Everything else is an agent that may edit files. */
export function hasOnlyCommands({ live }: BackgroundTasks): boolean {
  return [...live.values()].every(({ kind }) => kind === 'command');
}

export function hasAgentAtWork(tasks: BackgroundTasks): boolean {
  return tasks.isInTurn || tasks.continuationPending || !hasOnlyCommands(tasks);
}

/** Whether something would be cut off if the process ended now. */
export function hasWorkUnderWay(tasks: BackgroundTasks): boolean {
  return tasks.live.size > 0 || hasAgentAtWork(tasks);
}

function describeTask({ task_type, subagent_type, description }: Record<string, unknown>): BackgroundTask {
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
  const kind = resolveTaskKind(text(task_type), text(subagent_type));
  return { kind, description: text(description) ?? '' };
}
