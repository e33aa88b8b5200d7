/** What becomes of the epics and tasks of a plan once a person has decided about it. */
import { ORCHESTRATOR_ACTOR } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import {
  listRunCreatedEpicIds,
  listRunCreatedTaskIds,
  listRunDecomposedIdeaIds,
} from '../runEntityOwnership';
import type { WrittenChange } from './changes';
import { awaitsPlanApproval } from './planGate';
import { updateEntity } from './updateEntity';

const stampRun = statement<[now: string, runId: string]>(
  'UPDATE workflow_runs SET plan_approved_at = ? WHERE id = ?',
);

/** Part of a transaction. The epics and tasks are drafts no longer, and the ideas that they carry on leave the board. */
export function approvePlan(db: DatabaseLike, projectId: number, runId: string): WrittenChange[] {
  const now = new Date().toISOString();
  const ideaIds = listRunDecomposedIdeaIds(db, runId).filter((id) => openIdea(db).get(id, projectId));
  const retired = { actor: ORCHESTRATOR_ACTOR, entityType: 'idea', decomposed: true } as const;
  return [
    ...approveDrafts(db, projectId, runId, now),
    ...ideaIds.map((taskId) => updateEntity(db, projectId, { ...retired, taskId }, now)),
  ];
}

const openIdea = statement<[id: string, projectId: number]>(
  'SELECT 1 FROM ideas WHERE id = ? AND project_id = ? AND decomposed_at IS NULL',
);

/** Does nothing where no plan waits for its approval. */
function approveDrafts(db: DatabaseLike, projectId: number, runId: string, now: string): WrittenChange[] {
  if (!awaitsPlanApproval(db, runId)) return [];
  const { epics, tasks } = draftsOf(db, runId);
  stampRun(db).run(now, runId);
  const approval = { actor: ORCHESTRATOR_ACTOR, runId, approved: true, kind: 'plan-approved' } as const;
  return [...epics, ...tasks].map((taskId) => updateEntity(db, projectId, { ...approval, taskId }, now));
}

const tasksOfEpic = statement<[epicId: string], { id: string }>(
  'SELECT id FROM tasks WHERE parent_epic_id = ?',
);

/** The drafts that go with a rejected plan; an epic takes its tasks along. The ideas stay for another plan. */
export function rejectedDrafts(db: DatabaseLike, runId: string): string[] {
  if (!awaitsPlanApproval(db, runId)) return [];
  const { epics, tasks } = draftsOf(db, runId);
  const tasksIn = (epicId: string) => tasksOfEpic(db).all(epicId);
  // One that holds anything else than drafts stays.
  const leaving = epics.filter((epicId) => tasksIn(epicId).every(({ id }) => tasks.includes(id)));
  const taken = leaving.flatMap(tasksIn).map(({ id }) => id);
  return [...leaving, ...tasks.filter((id) => !taken.includes(id))];
}

const draftEpic = statement<[id: string]>('SELECT 1 FROM epics WHERE id = ? AND approved_at IS NULL');
const draftTask = statement<[id: string]>('SELECT 1 FROM tasks WHERE id = ? AND approved_at IS NULL');

const draftsOf = (db: DatabaseLike, runId: string) => ({
  epics: listRunCreatedEpicIds(db, runId).filter((id) => draftEpic(db).get(id)),
  tasks: listRunCreatedTaskIds(db, runId).filter((id) => draftTask(db).get(id)),
});
