/**
 * What the status of an agent's background task means. The chat and the runtime that keeps a turn open for
 * its tasks both ask here; if they disagreed, a failed task could end a turn and never show.
 */
export const LIVE_TASK_STATUSES = ['running', 'pending', 'queued', 'in_progress', 'paused'] as const;

/** An unfamiliar word settles a task too, so that none can hold a turn open for ever. */
export function isTerminalTaskStatus(status: string): boolean {
  return !LIVE_TASK_STATUSES.some((live) => live === status);
}

export function isFailedTaskStatus(status: string): boolean {
  return isTerminalTaskStatus(status) && status !== 'completed';
}

export type TaskKind = 'agent' | 'command';

/** Undefined when nothing is known, for which the page has a neutral label. */
export function resolveTaskKind(taskType?: string, subagentType?: string): TaskKind | undefined {
  if (taskType === 'local_agent' || taskType === 'in_process_teammate') return 'agent';
  if (taskType === 'local_bash') return 'command';
  return subagentType ? 'agent' : undefined;
}
