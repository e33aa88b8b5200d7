/**
 * The one place that writes the status of a run. Each write names the status it expects, so that of two people
 * who act at the same moment one is first and the other changes nothing.
 *
 * A write answers what has changed. Whoever commits it hands that to `announceRun` afterwards: in a transaction
 * there may be more to tell, and some of it comes first.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { HALVORAN_WORKFLOW_NAMES } from '../../../../shared/types/workflows';
import {
  allowedSourcesFor,
  assertTransitionAllowedFromAny,
  isTerminalStatus,
  type RunStatus,
} from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { emitRunStatusChanged } from '../rpc/events';
import { emitSeamError, emitUsage } from '../telemetrySink';

export interface RunMove {
  runId: string;
  from: RunStatus;
  to: RunStatus;
}

/** What a move may write beside the status. Times, and the traces of a status that the run leaves, follow by themselves. */
interface RunColumns {
  error_message: string | null;
  outcome: string | null;
  current_step_id: string | null;
  execution_model: 'orchestrated' | 'programmatic';
  claude_session_id: string | null;
  handed_over_at: string | null;
  plan_approved_at: string | null;
  gate_reached_at: string | null;
  agent_target_overrides_json: string | null;
  stuck_reason: string | null;
  stuck_detected_at: number | null;
}

export interface RunEdge {
  from: RunStatus | readonly RunStatus[];
  to: RunStatus;
  columns?: Partial<RunColumns>;
  /** Brings the run back from where the table of transitions leads nowhere, as reopening does. */
  isRevival?: boolean;
}

const statusOf = statement<[runId: string], { status: RunStatus }>(
  'SELECT status FROM workflow_runs WHERE id = ?',
);

export function readRunStatus(db: DatabaseLike, runId: string): RunStatus | undefined {
  return statusOf(db).get(runId)?.status;
}

/** Null when the run has another status by now, which then stays. */
export function moveRun(db: DatabaseLike, runId: string, edge: RunEdge): RunMove | null {
  const { to, columns = {}, isRevival = false } = edge;
  const sources = typeof edge.from === 'string' ? [edge.from] : edge.from;
  if (!isRevival) assertTransitionAllowedFromAny(sources, to, runId);
  const from = readRunStatus(db, runId);
  if (!from || !sources.includes(from)) return null;
  const write = writeOf(to, isRevival, Object.keys(columns).sort());
  return write(db).run({ ...columns, runId, from, to }).changes === 1 ? { runId, from, to } : null;
}

const writes = new Map<string, ReturnType<typeof statement<[Record<string, unknown>]>>>();

function writeOf(to: RunStatus, isRevival: boolean, columns: readonly string[]) {
  const assignments: Record<string, string> = {
    status: '@to',
    status_since: 'CURRENT_TIMESTAMP',
    updated_at: 'CURRENT_TIMESTAMP',
    stuck_reason: 'NULL',
    stuck_detected_at: 'NULL',
    ...(to === 'running' && { started_at: 'COALESCE(started_at, CURRENT_TIMESTAMP)' }),
    ...(isTerminalStatus(to) && { ended_at: 'CURRENT_TIMESTAMP' }),
    ...(isRevival && { ended_at: 'NULL', error_message: 'NULL', outcome: 'NULL' }),
    ...Object.fromEntries(columns.map((column) => [column, `@${column}`])),
  };
  const list = Object.entries(assignments).map(([column, value]) => `${column} = ${value}`);
  const sql = `UPDATE workflow_runs SET ${list.join(', ')} WHERE id = @runId AND status = @from`;
  const write = writes.get(sql) ?? statement<[Record<string, unknown>]>(sql);
  writes.set(sql, write);
  return write;
}

/** Comes directly after the run was created, so that a launch that fails later has a status to fail from. */
export function markRunStarting(db: DatabaseLike, runId: string): RunMove | null {
  return moveRun(db, runId, { from: 'queued', to: 'starting' });
}

/** Another actor moved the run first, or it is gone. Nothing was written. */
export class TransitionRejectedError extends Error {
  override readonly name = 'TransitionRejectedError';
  readonly code = 'TRANSITION_REJECTED';

  constructor(
    message: string,
    readonly details: {
      runId: string;
      expectedStatus: RunStatus;
      entity: 'workflow_run';
    },
  ) {
    super(message);
  }
}

/** With the first message of its agent. */
export function transitionToRunning(db: DatabaseLike, { runId }: { runId: string }): RunMove {
  const refusal = `Cannot transition run ${runId} to running: not in 'starting' state`;
  return required(db, runId, { from: 'starting', to: 'running' }, refusal);
}

/** The run rests: its turn has ended, and no approval is open. */
export function transitionRunningToAwaitingReview(db: DatabaseLike, { runId }: { runId: string }): RunMove {
  const refusal = `Cannot transition run ${runId} to awaiting_review: not in 'running' state`;
  return required(db, runId, { from: 'running', to: 'awaiting_review' }, refusal);
}

export function transitionToFailed(
  db: DatabaseLike,
  { runId, fromStatus, errorMessage }: { runId: string; fromStatus: RunStatus; errorMessage: string },
): RunMove {
  const refusal = `Cannot transition run ${runId} to failed: not in '${fromStatus}' state`;
  const columns = { error_message: errorMessage };
  return required(db, runId, { from: fromStatus, to: 'failed', columns }, refusal);
}

/** From wherever the run can still be canceled. Null when it has ended before. */
export function transitionToCanceled(
  db: DatabaseLike,
  { runId, outcome }: { runId: string; outcome?: string },
): RunMove | null {
  const columns = outcome === undefined ? {} : { outcome };
  return moveRun(db, runId, { from: allowedSourcesFor('canceled'), to: 'canceled', columns });
}

function required(
  db: DatabaseLike,
  runId: string,
  edge: RunEdge & { from: RunStatus },
  refusal: string,
): RunMove {
  const move = moveRun(db, runId, edge);
  if (move) return move;
  const details = { runId, expectedStatus: edge.from, entity: 'workflow_run' } as const;
  throw new TransitionRejectedError(refusal, details);
}

type TerminalListener = (runId: string, outcome: RunStatus) => unknown;
const terminalListeners = new Set<TerminalListener>();

/** Hears of every run that ends, once its end is stored. Answers the function that stops listening. */
export function onRunTerminal(listener: TerminalListener): () => void {
  terminalListeners.add(listener);
  return () => terminalListeners.delete(listener);
}

/** Call it once for each write, after the commit. */
export function announceRun(db: DatabaseLike, move: RunMove | null | undefined): void {
  if (!move) return;
  const { runId, to } = move;
  emitRunStatusChanged(runId, to);
  if (!isTerminalStatus(to)) return;
  notifyRunTerminal(runId, to);
  if (to === 'canceled') return;
  try {
    reportEnd(db, move);
  } catch {
    // The run has ended, whatever becomes of the report.
  }
}

export function notifyRunTerminal(runId: string, outcome: RunStatus): void {
  const report = (error: unknown) =>
    console.error(`[Runs] A listener for the end of run ${runId} failed: ${errorMessage(error)}`);
  for (const listener of terminalListeners) {
    try {
      Promise.resolve(listener(runId, outcome)).catch(report);
    } catch (error) {
      report(error);
    }
  }
}

const selectEnd = statement<
  [runId: string],
  { workflow: string | null; error: string | null; seconds: number | null }
>(`
  SELECT workflows.name AS workflow, runs.error_message AS error,
    (julianday('now') - julianday(runs.started_at)) * 86400 AS seconds
  FROM workflow_runs runs LEFT JOIN workflows ON workflows.id = runs.workflow_id
  WHERE runs.id = ?`);

function reportEnd(db: DatabaseLike, { runId, from, to }: RunMove): void {
  const end = selectEnd(db).get(runId);
  emitUsage('workflow_run_completed', {
    outcome: to,
    flow: HALVORAN_WORKFLOW_NAMES.find((name) => name === end?.workflow) ?? 'custom',
    ...(typeof end?.seconds === 'number' && { duration_seconds: Math.max(0, Math.round(end.seconds)) }),
  });
  if (to === 'failed') emitSeamError('run-finalize', new Error(end?.error ?? 'A run has failed'), { from });
}
