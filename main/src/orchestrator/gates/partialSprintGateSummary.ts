/*
 * Writes the summary for a sprint that ended with failed lanes, and finds the step that ran its
 * tasks. The run leads to its batch, the batch to its lanes, and the lanes are sorted by status
 * into failed, waiting and integrated. Null stands for "no such sprint", and `stepWithFailedTasks`
 * uses that same answer as its test.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { SprintLane } from '../../../../shared/types/sprintBatch';
import { flattenSteps } from '../../../../shared/types/workflows';
import { statement } from '../../database/statement';
import { readRunDefinition } from '../specHash';
import { type LaneRow, selectBlockedByRefs, selectLaneRows } from '../sprintLanes/laneTable';

const batchOfRun = statement<[runId: string], { batchId: string | null }>(
  'SELECT batch_id AS batchId FROM workflow_runs WHERE id = ?',
);

/** For the last gate of a sprint that has left tasks undone. Null for every other run. */
export function composePartialSprintGateBody(db: DatabaseLike, runId: string): string | null {
  const batchId = batchOfRun(db).get(runId)?.batchId;
  const lanes = batchId ? selectLaneRows(db, batchId) : [];
  const failed = lanes.filter(({ status }) => status === 'failed');
  // Also narrows `batchId` to a string for the lookup of blockers below.
  if (!batchId || failed.length === 0) return null;

  // `satisfies` makes the compiler reject this literal if the lane status is ever renamed.
  const waiting = lanes.filter(({ status }) => status === ('queued' satisfies SprintLane['status']));
  const blockedBy = readBlockedByRefs(db, batchId);
  const integrated = lanes.filter(({ status }) => status === 'integrated').length;
  // With one failed and one queued lane this reads "1 failed lane" and "0 of 2 tasks are done".
  // Lanes in other states count in the total but get no line of their own.
  return [
    `**The sprint ended with ${plural(failed.length, 'failed lane')}.** ${integrated} of ${lanes.length} tasks are done.`,
    '',
    ...failed.map((lane) => {
      const step = lane.currentStepId ? ` (stopped at \`${lane.currentStepId}\`)` : '';
      return `- ${laneLabel(lane)}${step}`;
    }),
    ...(waiting.length > 0 ? ['', `**${plural(waiting.length, 'lane')} never started:**`, ''] : []),
    ...waiting.map((lane) => {
      const refs = blockedBy.get(lane.taskId) ?? [];
      return `- ${laneLabel(lane)}${refs.length > 0 ? `, waiting on ${refs.join(', ')}` : ''}`;
    }),
  ].join('\n');
}

/** The step that does the tasks of a sprint, when some of them have failed. */
export function stepWithFailedTasks(db: DatabaseLike, runId: string): string | undefined {
  if (!composePartialSprintGateBody(db, runId)) return undefined;
  // Takes the first step that has a `fanOut`; a definition without one gives undefined.
  return flattenSteps(readRunDefinition(db, runId)).find(({ fanOut }) => fanOut)?.id;
}

function readBlockedByRefs(db: DatabaseLike, batchId: string): Map<string, string[]> {
  try {
    return selectBlockedByRefs(db, batchId);
  } catch {
    return new Map(); // an older database knows no dependencies; the rest of the text still stands
  }
}

/**
 * An empty ref falls back to the task id, and an empty title drops the dash as well.
 */
function laneLabel({ ref, title, taskId }: LaneRow): string {
  return `\`${ref || taskId}\`${title ? ` — ${title}` : ''}`;
}

function plural(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}
