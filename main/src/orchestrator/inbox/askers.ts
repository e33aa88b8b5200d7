/**
 * Who asks, of all agents of a run. They go by their spawn keys: that of a lane is "<run>:<task>". The source of an ask
 * begins with it; what stands behind a "#" tells the asks of one agent apart.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

export const sourceOfAsk = (spawnKey: string, ask: string): string => `${spawnKey}#${ask}`;

export function askerOf(source: string | undefined): string | null {
  return source?.split('#')[0] || null;
}

const nameOfTask = statement<[taskId: string], { name: string }>(
  `SELECT COALESCE(NULLIF(ref, ''), title) AS name FROM tasks WHERE id = ?`,
);

/** What the agent of a lane works on, as people know it: "TASK-12". */
export function taskOfAsker(db: DatabaseLike, runId: string, asker: string | null): string | undefined {
  const lane = `${runId}:`;
  return asker?.startsWith(lane) ? nameOfTask(db).get(asker.slice(lane.length))?.name : undefined;
}
