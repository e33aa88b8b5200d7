import { existsSync } from 'node:fs';
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { statement } from '../../../database/statement';
import type { MonitorContext } from './chatPrompts';
import { MonitorRegistry } from './monitorRegistry';
import type { MonitorSession } from './monitorSession';

// A run that was handed over talks for itself, and one whose session is put away has nothing left to look into.
const revivable = statement<
  [runId: string],
  { projectId: number; workflowName: string; worktreePath: string }
>(`
  SELECT runs.project_id AS projectId, workflows.name AS workflowName, runs.worktree_path AS worktreePath
  FROM workflow_runs runs
  JOIN workflows ON workflows.id = runs.workflow_id
  LEFT JOIN sessions ON sessions.id = runs.session_id
  WHERE runs.id = ? AND runs.execution_model = 'programmatic' AND runs.worktree_path IS NOT NULL
    AND COALESCE(sessions.archived, 0) = 0`);

/** The supervisor of a run, made anew after a restart. Undefined for runs that have none. */
export function createMonitorLookup(
  db: DatabaseLike,
  summon: (ctx: MonitorContext) => MonitorSession,
): (runId: string) => MonitorSession | undefined {
  return (runId) => {
    const known = MonitorRegistry.getInstance().get(runId);
    if (known) return known;
    const run = revivable(db).get(runId);
    return run && existsSync(run.worktreePath) ? summon({ runId, ...run }) : undefined;
  };
}
