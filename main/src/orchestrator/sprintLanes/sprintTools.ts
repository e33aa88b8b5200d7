/** What the agents' tools for sprints do. The sprint is always that of the caller's own run. */
import { z } from 'zod';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { SPRINT_LANE_STATUSES, type SprintLane } from '../../../../shared/types/sprintBatch';
import { statement } from '../../database/statement';
import { resolveRunFanOutInner } from '../laneChainResolution';
import type { RunCaller } from '../mcpServer/agentCaller';
import { ToolRefusal } from '../mcpServer/toolRegistry';
import { listRunCreatedTaskIds, listRunSeedIdeaIds } from '../runEntityOwnership';
import { SprintLaneStore } from '../sprintLaneStore';
import { TaskChangeRouter } from '../taskChangeRouter';
import { selectRun } from '../workflowStore';

export interface SprintToolsDeps {
  db: DatabaseLike;
}

export const createSprintBatchInput = z.object({
  task_ids: z.array(z.string()).optional().describe('Only these of the tasks that this run has created.'),
});

/**
 * The condition on NULL means that a run keeps the first batch it was linked to.
 */
const linkBatch = statement<[batchId: string, runId: string]>(
  'UPDATE workflow_runs SET batch_id = ? WHERE id = ? AND batch_id IS NULL',
);

/** The sprint of a run that plans its tasks itself. Asking again changes nothing. */
export async function createSprintBatch(
  { db }: SprintToolsDeps,
  { task_ids: wanted }: z.output<typeof createSprintBatchInput>,
  { runId, projectId }: RunCaller,
) {
  // The caller's run must exist: its row is read without a check.
  const run = selectRun(db, runId)!;
  if (run.batch_id) return { created: false, batch_id: run.batch_id };
  const store = SprintLaneStore.getInstance();
  // Ids and refs are both turned into ids here, because the filter below compares ids. Leaving out
  // `task_ids` takes all the tasks of the run, while an empty list takes none. A named task that
  // this run did not create is dropped without an error.
  const named = wanted?.map((task) => store.resolveTaskId(projectId, task));
  const taskIds = listRunCreatedTaskIds(db, runId).filter((id) => !named || named.includes(id));
  const { batchId } = store.createForRun(projectId, run.substrate, taskIds);
  // Nothing is awaited between reading `batch_id` above and this link, so a second call in the
  // same process cannot get in between and make another batch.
  linkBatch(db).run(batchId, runId);

  const router = TaskChangeRouter.getInstance();
  // One idea after the other, and only once the batch is linked. Ideas that are already decomposed
  // are passed over by the router.
  for (const ideaId of listRunSeedIdeaIds(db, runId)) await router.retireIdeaToDecomposed(projectId, ideaId);
  // The tasks now belong to a sprint, so their stages are derived anew before the agent gets its
  // answer.
  await router.recomputeTasksForBatch(batchId);
  return { created: true, batch_id: batchId };
}

export const updateSprintTaskInput = z.object({
  task_id: z.string().describe('An id or a ref, such as TASK-042.'),
  status: z.enum(SPRINT_LANE_STATUSES).optional(),
  current_step_id: z.string().optional().describe('The step that the task is at now.'),
  attempt: z.number().int().min(1).optional().describe('2 or more once the work was given back.'),
});

export function updateSprintTask(
  { db }: SprintToolsDeps,
  {
    task_id: taskId,
    status,
    current_step_id: currentStepId,
    attempt,
  }: z.output<typeof updateSprintTaskInput>,
  caller: RunCaller,
) {
  const { runId, programmatic } = caller;
  // A programmatic run is refused before anything is read or written, so that its agent does not
  // move lanes that are kept for it.
  if (programmatic)
    throw new ToolRefusal('not_available', 'The lanes of this run are kept for you. Just end your work.');
  // Undefined, rather than an empty list, when no inner steps can be resolved for the run.
  const allowedStepIds = resolveRunFanOutInner(db, runId)?.map(({ id }) => id);
  // Fields that the agent left out stay undefined here and are handed on like that.
  const fields = { status, currentStepId, attempt };
  const batchId = requireBatch(db, runId);
  return told(
    SprintLaneStore.getInstance().updateLane({ runId, batchId, taskId, allowedStepIds, ...fields }),
  );
}

export const listSprintTasksInput = z.object({});

export function listSprintTasks({ db }: SprintToolsDeps, { runId }: RunCaller) {
  return { tasks: SprintLaneStore.getInstance().listLanes(requireBatch(db, runId)).map(told) };
}

/**
 * Both lane tools get their batch here, from the caller's own run, so no agent can name another
 * run's sprint. An unknown run is refused just like one without a sprint.
 */
function requireBatch(db: DatabaseLike, runId: string): string {
  const batchId = selectRun(db, runId)?.batch_id;
  if (batchId) return batchId;
  throw new ToolRefusal('no_sprint', 'This run has no sprint yet. halvoran_create_sprint_batch makes one.');
}

/**
 * The shape in which agents see a lane, with the names that the inputs use. A lane with 0 attempts
 * is told as attempt 1, the lowest number that `updateSprintTask` accepts.
 */
function told({ taskId, ref, title, status, currentStepId, attempts, blockedByRefs }: SprintLane) {
  return {
    task_id: taskId,
    ref,
    title,
    status,
    current_step_id: currentStepId,
    attempt: Math.max(attempts, 1),
    blocked_by: blockedByRefs,
  };
}
