/**
 * The statuses of a run and the steps between them. Every guarded write of a status asks this table, or takes
 * its guard from it.
 *
 * A few operations bring a run back from where the table leads nowhere: reopening, rewinding, reviving a chat,
 * and starting a run again after a restart. Each has a guard of its own and does not ask here.
 */

export const RUN_STATUSES = [
  'queued',
  'starting',
  'running',
  'awaiting_review',
  'awaiting_input',
  'paused',
  'stuck',
  'completed',
  'failed',
  'canceled',
] as const;
export type RunStatus = (typeof RUN_STATUSES)[number];

export const ALLOWED_TRANSITIONS: Record<RunStatus, readonly RunStatus[]> = {
  queued: ['starting', 'canceled'], // a run is created so; nothing leads back
  starting: ['running', 'failed', 'canceled'],
  running: ['awaiting_review', 'awaiting_input', 'paused', 'stuck', 'completed', 'failed', 'canceled'],
  awaiting_review: ['running', 'paused', 'stuck', 'completed', 'failed', 'canceled'],
  awaiting_input: ['running', 'awaiting_review', 'canceled'],
  paused: ['running', 'canceled'],
  stuck: ['running', 'completed', 'failed', 'canceled'],
  completed: [],
  failed: [],
  canceled: [],
};

export const TERMINAL_RUN_STATUSES = [
  'completed',
  'failed',
  'canceled',
] as const satisfies readonly RunStatus[];

export function isTerminalStatus(status: RunStatus): boolean {
  return TERMINAL_RUN_STATUSES.some((terminal) => terminal === status);
}

/** For `status IN` and `status NOT IN`. */
export const TERMINAL_RUN_STATUSES_SQL_IN = sqlIn(TERMINAL_RUN_STATUSES);

/** The others. Few runs are live among all that ever were, and an index finds them by this list. */
export const LIVE_RUN_STATUSES_SQL_IN = sqlIn(RUN_STATUSES.filter((status) => !isTerminalStatus(status)));

export function isTransitionAllowed(from: RunStatus, to: RunStatus): boolean {
  return ALLOWED_TRANSITIONS[from].includes(to);
}

/** Throws before anything is written. */
export function assertTransitionAllowed(from: RunStatus, to: RunStatus, runId?: string): void {
  if (!isTransitionAllowed(from, to)) throw new IllegalTransitionError(from, to, runId);
}

/** For a write whose guard names several sources: each of them has to be allowed. */
export function assertTransitionAllowedFromAny(
  sources: readonly RunStatus[],
  to: RunStatus,
  runId?: string,
): void {
  for (const from of sources) assertTransitionAllowed(from, to, runId);
}

export function allowedSourcesFor(to: RunStatus): RunStatus[] {
  return RUN_STATUSES.filter((from) => isTransitionAllowed(from, to));
}

/** The sources as the list of an SQL guard, such as "('running', 'stuck')". */
export function allowedSourcesSqlIn(to: RunStatus): string {
  const sources = allowedSourcesFor(to);
  // An empty list would make a guard that never matches and never says so.
  if (sources.length === 0) throw new Error(`There is no workflow_run status that leads to "${to}".`);
  return sqlIn(sources);
}

export class IllegalTransitionError extends Error {
  override readonly name = 'IllegalTransitionError';

  constructor(
    readonly from: RunStatus,
    readonly to: RunStatus,
    readonly runId?: string,
  ) {
    const run = runId ? ` (runId=${runId})` : '';
    super(`Illegal workflow_run status transition: ${from} -> ${to}${run}`);
  }
}

function sqlIn(statuses: readonly RunStatus[]): string {
  return `(${statuses.map((status) => `'${status}'`).join(', ')})`;
}
