/** What becomes of the workflow runs in a session when its branch is delivered, or given up as it is. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

const merge = statement<[{ sessionId: string; mergeSha: string | null }]>(`
  UPDATE workflow_runs
  SET outcome = 'merged', merge_sha = COALESCE(@mergeSha, merge_sha), updated_at = CURRENT_TIMESTAMP
  WHERE session_id = @sessionId`);

/** Outranks whatever was recorded before: the work is on the main branch. Answers how many runs there are. */
export function stampSessionRunsMerged(db: DatabaseLike, sessionId: string, mergeSha: string | null): number {
  return merge(db).run({ sessionId, mergeSha }).changes;
}

const complete = statement<[sessionId: string]>(`
  UPDATE workflow_runs SET outcome = 'completed', updated_at = CURRENT_TIMESTAMP
  WHERE session_id = ? AND outcome IS NULL`);

export function stampSessionRunsCompleted(db: DatabaseLike, sessionId: string): number {
  return complete(db).run(sessionId).changes;
}

const selectBatches = statement<[sessionId: string], { batchId: string }>(`
  SELECT DISTINCT batch_id AS batchId FROM workflow_runs
  WHERE session_id = ? AND batch_id IS NOT NULL ORDER BY created_at`);

/** The sprints that ran in the session. */
export function selectSessionBatchIds(db: DatabaseLike, sessionId: string): string[] {
  return selectBatches(db)
    .all(sessionId)
    .map(({ batchId }) => batchId);
}

const selectRuns = statement<[sessionId: string], { id: string; projectId: number }>(
  'SELECT id, project_id AS projectId FROM workflow_runs WHERE session_id = ?',
);

export function selectSessionRuns(db: DatabaseLike, sessionId: string): { id: string; projectId: number }[] {
  return selectRuns(db).all(sessionId);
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
