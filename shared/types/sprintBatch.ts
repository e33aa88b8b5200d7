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

export const SPRINT_LANE_STATUSES = ['queued', 'running', 'integrated', 'failed', 'blocked'] as const;
export type SprintLaneStatus = (typeof SPRINT_LANE_STATUSES)[number];

export type SprintBatchEnd = 'completed' | 'failed' | 'canceled';

/** What is done for each task of a sprint, unless its workflow was edited. */
export const SPRINT_LANE_STEP_IDS = [
  'implement',
  'write-tests',
  'code-review',
  'task-verify',
  'visual-verify',
] as const;

/** The agents that do them, for runs whose own chain cannot be read. */
export const SPRINT_SUBAGENT_TO_LANE_STEP: Readonly<Record<string, string>> = Object.fromEntries(
  SPRINT_LANE_STEP_IDS.map((stepId) => [`halvoran-${stepId}`, stepId]),
);

export const SPRINT_VISUAL_VERIFY_STEP = 'visual-verify' satisfies (typeof SPRINT_LANE_STEP_IDS)[number];

/** Where a lane stands while it waits for the verdict on what can be seen of its work. No chain has such a step. */
export const AWAITING_VERIFY_STEP = 'awaiting-verify';

/** One task of a sprint, and how far it has come. */
export interface SprintLane {
  batchId: string;
  taskId: string;
  status: SprintLaneStatus;
  /** Null until somebody reports one. */
  currentStepId: string | null;
  /** Null when the task is gone. */
  ref: string | null;
  title: string | null;
  /** 0 on the first pass; 2 and 3 once the work was given back. */
  attempts: number;
  /** Tasks of the same sprint that have to be integrated first. */
  blockedByRefs: string[];
  visualVerification: LaneVerification | null;
  updatedAt: string;
}

/** The latest verification of a lane's work. */
export interface LaneVerification {
  status: string;
  failureClass: string | null;
  errorMessage: string | null;
  /** The attempt that was verified. */
  laneAttempt: number;
  /** The lane has begun another attempt since. */
  stale: boolean;
}

export interface SprintLaneChangedEvent {
  runId: string;
  batchId: string;
  taskId: string;
  /** Null once the task has left the sprint. */
  lane: SprintLane | null;
}
