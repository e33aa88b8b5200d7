import type { CliSubstrate } from './executionModel';

/** How many tasks of a sprint are worked on at once, unless its workflow says otherwise. */
export const SPRINT_BATCH_CAP = 5;

/** The bounds of what a user may set. */
export const SPRINT_MAX_TASKS_MIN = 1;
export const SPRINT_MAX_TASKS_MAX = 50;

/** A terminal agent loses the thread sooner. */
const SPRINT_MAX_TASKS: Record<CliSubstrate, number> = { sdk: 15, interactive: 10 };

/** The user's own caps, as far as there are any. */
export type SprintMaxTasks = Partial<Record<CliSubstrate, number>>;

/** Null for what is no number. */
export function clampSprintMaxTasks(value: unknown): number | null {
  if (typeof value !== 'number' || !Number.isFinite(value)) return null;
  return Math.min(Math.max(Math.trunc(value), SPRINT_MAX_TASKS_MIN), SPRINT_MAX_TASKS_MAX);
}

/** How many tasks one sprint may start with. */
export function resolveSprintMaxTasks(overrides: SprintMaxTasks, substrate: CliSubstrate): number {
  return overrides[substrate] ?? SPRINT_MAX_TASKS[substrate];
}
