/** What becomes of the epics and tasks of a plan once a person has decided about it. */
import { ORCHESTRATOR_ACTOR } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { listRunCreatedEpicIds, listRunCreatedTaskIds } from '../runEntityOwnership';
import type { WrittenChange } from './changes';
import { awaitsPlanApproval } from './planGate';
import { updateEntity } from './updateEntity';

const stampRun = statement<[now: string, runId: string]>(
  'UPDATE workflow_runs SET plan_approved_at = ? WHERE id = ?',
);

/** Part of a transaction. Does nothing where no plan waits for its approval. */
export function approveDrafts(db: DatabaseLike, projectId: number, runId: string): WrittenChange[] {
  if (!awaitsPlanApproval(db, runId)) return [];
  const now = new Date().toISOString();
  const { epics, tasks } = draftsOf(db, runId);
  stampRun(db).run(now, runId);
  const approval = { actor: ORCHESTRATOR_ACTOR, runId, approved: true, kind: 'plan-approved' } as const;
  return [...epics, ...tasks].map((taskId) => updateEntity(db, projectId, { ...approval, taskId }, now));
}

const tasksOfEpic = statement<[epicId: string], { id: string }>(
  'SELECT id FROM tasks WHERE parent_epic_id = ?',
);

/**
 * The drafts that go with a rejected plan; an epic takes its tasks along. The ideas stay for another plan, and so does
 * what the run has drafted since `rejectedAt`.
 */
export function rejectedDrafts(db: DatabaseLike, runId: string, rejectedAt?: string): string[] {
  if (!awaitsPlanApproval(db, runId)) return [];
  const { epics, tasks } = draftsOf(db, runId, rejectedAt);
  const tasksIn = (epicId: string) => tasksOfEpic(db).all(epicId);
  // One that holds anything else than drafts stays.
  const leaving = epics.filter((epicId) => tasksIn(epicId).every(({ id }) => tasks.includes(id)));
  const taken = leaving.flatMap(tasksIn).map(({ id }) => id);
  return [...leaving, ...tasks.filter((id) => !taken.includes(id))];
}

const draftEpic = statement<[id: string, until?: string]>(
  'SELECT 1 FROM epics WHERE id = ? AND approved_at IS NULL AND created_at <= coalesce(?, created_at)',
);
const draftTask = statement<[id: string, until?: string]>(
  'SELECT 1 FROM tasks WHERE id = ? AND approved_at IS NULL AND created_at <= coalesce(?, created_at)',
);

const draftsOf = (db: DatabaseLike, runId: string, until?: string) => ({
  epics: listRunCreatedEpicIds(db, runId).filter((id) => draftEpic(db).get(id, until)),
  tasks: listRunCreatedTaskIds(db, runId).filter((id) => draftTask(db).get(id, until)),
});
