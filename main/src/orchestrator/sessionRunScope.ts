import type { DatabaseLike } from '../../../shared/types/seams';
import { statement } from '../database/statement';

const runsOfSameSession = statement<[runId: string], { id: unknown }>(`
  SELECT id FROM workflow_runs
  WHERE session_id = (SELECT session_id FROM workflow_runs WHERE id = ?)
  ORDER BY created_at, id`);

/**
 * The run and then every other one of its session, the oldest first. A chat has a run of its own, but what it is
 * asked about belongs to the workflow runs beside it. Never throws.
 */
export function selectSessionRunScope(db: DatabaseLike, runId: string): string[] {
  try {
    const ids = runsOfSameSession(db)
      .all(runId)
      .flatMap(({ id }) => (typeof id === 'string' && id ? [id] : []));
    return [...new Set([runId, ...ids])];
  } catch {
    return [runId]; // older databases do not know the session of a run
  }
}
