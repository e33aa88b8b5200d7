import type { DatabaseLike } from '../../../shared/types/seams';
import { awaitsPlanApproval } from './backlog/planGate';
import { changeIdeaComponents } from './ideaComponents/ideaComponentRouter';
import { listRunDecomposedIdeaIds } from './runEntityOwnership';
import { TaskChangeRouter } from './taskChangeRouter';
import { selectRun } from './workflowStore';

/**
 * What a person decides about the plan of a run. It belongs into the transaction that stores their answer: whenever the
 * program ends, either both are there or the gate still stands open. Call what this answers after the commit.
 */
export function decidePlan(
  db: DatabaseLike,
  runId: string,
  verdict: 'approve' | 'reject',
): () => Promise<void> {
  const projectId = selectRun(db, runId)?.project_id;
  if (projectId === undefined) return async () => {};
  const parts = verdict === 'reject' ? unwindIdeas(db, projectId, runId) : []; // the drafts still tell which
  const tellOfPlan = TaskChangeRouter.getInstance().decidePlan(projectId, runId, verdict);
  return async () => {
    for (const tell of parts) tell();
    await tellOfPlan();
  };
}

/** The ideas that the plan had broken down are to be broken down again. */
function unwindIdeas(db: DatabaseLike, projectId: number, runId: string) {
  if (!awaitsPlanApproval(db, runId)) return [];
  return listRunDecomposedIdeaIds(db, runId).flatMap((ideaId) =>
    (['epics', 'stories'] as const).map((component) => {
      const undone = { ideaId, component, state: 'incomplete', source: 'flow', sourceRunId: runId } as const;
      return changeIdeaComponents(db, projectId, { op: 'set-component-state', ...undone });
    }),
  );
}
