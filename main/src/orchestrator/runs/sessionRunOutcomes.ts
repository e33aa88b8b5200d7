/**
 * What becomes of the workflow runs in a session when its branch is delivered, or given up as it is. Sessions from
 * before runs knew theirs name the run themselves, so most of this follows both links.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { hasWalkFinished } from './runRecovery';
import { announceRun, moveRun } from './transitions';

/** The work of such a run is there to stay. */
export const DELIVERED_OUTCOMES_SQL_IN = "('merged', 'pr_open', 'completed')";

const OF_SESSION = `
  (session_id = @sessionId OR id = (SELECT run_id FROM sessions WHERE sessions.id = @sessionId))`;

/** Between two of its steps a run has no agent, and works all the same. One that began during a landing goes on. */
const IS_FLOW_AT_WORK = `(
  status IN ('starting', 'running')
  AND workflow_id NOT IN (SELECT workflows.id FROM workflows WHERE name = '${QUICK_WORKFLOW_NAME}'))`;

/** What follows from a landing may be made up for days later. Without a moment all runs count. */
const HAD_BEGUN = '(@until IS NULL OR datetime(created_at) <= datetime(@until))';

const merge = statement<[{ sessionId: string; mergeSha: string | null; until: string | null }]>(`
  UPDATE workflow_runs
  SET outcome = 'merged', merge_sha = COALESCE(@mergeSha, merge_sha), updated_at = CURRENT_TIMESTAMP
  WHERE session_id = @sessionId AND NOT ${IS_FLOW_AT_WORK} AND ${HAD_BEGUN}`);

/** Outranks whatever was recorded before: the work is on the main branch. Answers how many runs there are. */
export function stampSessionRunsMerged(
  db: DatabaseLike,
  sessionId: string,
  mergeSha: string | null,
  until: string | null = null,
): number {
  return merge(db).run({ sessionId, mergeSha, until }).changes;
}

const unmerged = statement<[sessionId: string]>(
  `SELECT 1 FROM workflow_runs WHERE session_id = ? AND outcome IS NOT 'merged' AND NOT ${IS_FLOW_AT_WORK}`,
);

export function areSessionRunsMerged(db: DatabaseLike, sessionId: string): boolean {
  return unmerged(db).get(sessionId) === undefined;
}

const dismiss = statement<[{ sessionId: string }]>(`
  UPDATE workflow_runs SET outcome = 'dismissed', updated_at = CURRENT_TIMESTAMP
  WHERE session_id = @sessionId AND outcome IS NULL`);

/** Only where nothing was recorded yet. */
export function stampSessionRunsDismissed(db: DatabaseLike, sessionId: string): number {
  return dismiss(db).run({ sessionId }).changes;
}

const complete = statement<[{ sessionId: string }]>(`
  UPDATE workflow_runs SET outcome = 'completed', updated_at = CURRENT_TIMESTAMP
  WHERE ${OF_SESSION} AND (outcome IS NULL OR outcome IN ('canceled', 'interrupted'))
    AND NOT ${IS_FLOW_AT_WORK}`);

/** Also runs that were cut off: the person says that their work counts. */
export function stampSessionRunsCompleted(db: DatabaseLike, sessionId: string): number {
  return complete(db).run({ sessionId }).changes;
}

const restingFlows = statement<[{ sessionId: string }], { id: string }>(`
  SELECT id FROM workflow_runs
  WHERE ${OF_SESSION} AND status IN ('awaiting_review', 'stuck')
    AND workflow_id NOT IN (SELECT workflows.id FROM workflows WHERE name = '${QUICK_WORKFLOW_NAME}')`);

/**
 * Runs that rest are over with their pull request; one that works goes on, also while it waits at a gate. Answers how
 * many there were.
 */
export function stampSessionRunsPrOpen(
  db: DatabaseLike,
  sessionId: string,
  isExecuting: (runId: string) => boolean = () => false,
): number {
  const columns = { outcome: 'pr_open' };
  const moves = restingFlows(db)
    .all({ sessionId })
    .filter(({ id }) => !isExecuting(id))
    .map(({ id }) => moveRun(db, id, { from: ['awaiting_review', 'stuck'], to: 'completed', columns }));
  for (const move of moves) announceRun(db, move);
  return moves.filter((move) => move !== null).length;
}

const flowAtWork = statement<[{ sessionId: string }]>(
  `SELECT 1 FROM workflow_runs WHERE session_id = @sessionId AND ${IS_FLOW_AT_WORK}`,
);

export function hasFlowAtWork(db: DatabaseLike, sessionId: string): boolean {
  return flowAtWork(db).get({ sessionId }) !== undefined;
}

const delivered = statement<[{ sessionId: string }]>(
  `SELECT 1 FROM workflow_runs WHERE ${OF_SESSION} AND outcome IN ${DELIVERED_OUTCOMES_SQL_IN}`,
);

export function sessionDeliveredWork(db: DatabaseLike, sessionId: string): boolean {
  return delivered(db).get({ sessionId }) !== undefined;
}

const unstamped = statement<[{ sessionId: string }], { id: string; status: RunStatus }>(`
  SELECT id, status FROM workflow_runs
  WHERE ${OF_SESSION} AND outcome IS NULL
    AND (status = 'completed' OR (status = 'awaiting_review' AND execution_model = 'programmatic'))`);

/** Whether a run has finished without a landing, so that nobody has written down what it came to. */
export function sessionCompletedNoCodeWork(db: DatabaseLike, sessionId: string): boolean {
  const runs = unstamped(db).all({ sessionId });
  return runs.some(({ id, status }) => status === 'completed' || hasWalkFinished(db, id));
}

const selectBatches = statement<[{ sessionId: string; until: string | null }], { batchId: string }>(`
  SELECT DISTINCT batch_id AS batchId FROM workflow_runs
  WHERE session_id = @sessionId AND batch_id IS NOT NULL AND NOT ${IS_FLOW_AT_WORK} AND ${HAD_BEGUN}
  ORDER BY created_at`);

/** The sprints that ran in the session, without one that is at work. */
export function selectSessionBatchIds(
  db: DatabaseLike,
  sessionId: string,
  until: string | null = null,
): string[] {
  return selectBatches(db)
    .all({ sessionId, until })
    .map(({ batchId }) => batchId);
}

const selectRuns = statement<
  [{ sessionId: string; until: string | null }],
  { id: string; projectId: number }
>(`
  SELECT id, project_id AS projectId FROM workflow_runs
  WHERE session_id = @sessionId AND NOT ${IS_FLOW_AT_WORK} AND ${HAD_BEGUN}`);

/** Without a workflow that is at work. */
export function selectSessionRuns(
  db: DatabaseLike,
  sessionId: string,
  until: string | null = null,
): { id: string; projectId: number }[] {
  return selectRuns(db).all({ sessionId, until });
}

const selectCompletedSprints = statement<[before: string], { sessionId: string }>(`
  SELECT DISTINCT session_id AS sessionId FROM workflow_runs
  WHERE batch_id IS NOT NULL AND session_id IS NOT NULL AND outcome = 'completed' AND updated_at < ?`);

/** The sessions of sprints that somebody marked as complete before that moment, given in SQLite's form. */
export function selectSessionsOfCompletedSprints(db: DatabaseLike, before: string): string[] {
  return selectCompletedSprints(db)
    .all(before)
    .map(({ sessionId }) => sessionId);
}
