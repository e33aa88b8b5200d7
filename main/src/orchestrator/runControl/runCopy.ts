import { randomUUID } from 'node:crypto';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import { statement } from '../../database/statement';
import { CREATION_COLUMNS } from '../workflowStore';

/** What a run is to do, with what and where. How far it has come is the old run's own. */
const COPIED = [
  ...CREATION_COLUMNS.filter((column) => column !== 'id'),
  'worktree_path',
  'branch_name',
  'base_branch',
  'base_sha',
  'task_id',
  'batch_id',
  'seed_idea_id',
  'seed_idea_ids',
  'seed_finding_ids',
  'seed_prompt',
  'steps_snapshot_json',
  'policy_json',
  'host_id',
  'agent_target_overrides_json',
] as const satisfies readonly (keyof WorkflowRunRow)[];

const copy = statement<[newRunId: string, runId: string]>(`
  INSERT INTO workflow_runs (id, status, ${COPIED.join(', ')})
  SELECT ?, 'queued', ${COPIED.join(', ')} FROM workflow_runs WHERE id = ?`);

const moveSession = statement<[newRunId: string, runId: string]>(
  'UPDATE sessions SET run_id = ? WHERE run_id = ?',
);

/**
 * A new run in the place of the old one, with the same graph: a definition that was changed since counts for new runs
 * only. Belongs into a transaction.
 */
export function insertRunCopy(db: DatabaseLike, runId: string): string {
  const newRunId = randomUUID().replaceAll('-', '');
  copy(db).run(newRunId, runId);
  moveSession(db).run(newRunId, runId);
  return newRunId;
}
