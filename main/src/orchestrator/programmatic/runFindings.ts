/** Files what a run has to say about itself. None of it holds the run up. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { ReviewItemRouter } from '../reviewItemRouter';
import type { RunCard } from './hostCards';

const projectOfRun = statement<[runId: string], { projectId: number }>(
  'SELECT project_id AS projectId FROM workflow_runs WHERE id = ?',
);

const FINDING = { op: 'create', kind: 'finding', severity: 'info', blocking: false } as const;

/** Of an open card with the same source, there is only one. */
export async function fileRunCard(db: DatabaseLike, runId: string, card: RunCard): Promise<void> {
  const projectId = projectOfRun(db).get(runId)?.projectId;
  if (projectId === undefined) return;
  const change = { ...FINDING, ...card, actor: 'orchestrator', runId };
  await ReviewItemRouter.getInstance().createIfNoPending(projectId, change);
}
