import type { SprintLaneStore } from '../sprintLaneStore';

const GENERAL_REASON = "must be approved + at 'Ready for development' or later, not archived/done";

/** Why these tasks cannot go into a sprint, one line for each; empty when they all can. */
export function rejectSprintSelection(
  lanes: Pick<
    SprintLaneStore,
    | 'findExperimentTaggedTaskIds'
    | 'filterEligibleTaskIds'
    | 'findActiveRunTaskIds'
    | 'findLiveExperimentSeedTaskIds'
    | 'findHumanTaskIds'
  >,
  projectId: number,
  taskIds: readonly string[],
): { taskId: string; reason: string }[] {
  // A copy that an experiment works on is eligible, for that experiment alone.
  const tagged = lanes.findExperimentTaggedTaskIds(projectId, taskIds);
  if (tagged.length > 0) return tagged.map((taskId) => ({ taskId, reason: 'belongs to an experiment' }));

  const eligible = new Set(lanes.filterEligibleTaskIds(projectId, taskIds));
  const rejected = taskIds.filter((taskId) => !eligible.has(taskId));
  if (rejected.length === 0) return [];
  const reasons = [
    [lanes.findActiveRunTaskIds(projectId, rejected), 'already in development'],
    [lanes.findLiveExperimentSeedTaskIds(projectId, rejected), 'reserved by a live experiment'],
    [lanes.findHumanTaskIds(projectId, rejected), 'is work for a person, which a sprint does not do'],
  ] as const;
  return rejected.map((taskId) => ({
    taskId,
    reason: reasons.find(([ids]) => ids.includes(taskId))?.[1] ?? GENERAL_REASON,
  }));
}
