/*
 * Builds the functions through which a programmatic run's supervisor files findings, adjusts tasks
 * and handles review items. All of them share one set of dependencies made from the review item
 * router, the backlog router and the lane store. The result is only a part of the runner's
 * dependencies, to be joined with the rest by the caller.
 */
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import type { DefaultProgrammaticRunnerDeps } from '../orchestrator/programmatic/defaultProgrammaticRunner';
import { ReviewItemRouter } from '../orchestrator/reviewItemRouter';
import {
  buildGateEscalationSinks,
  buildLaneTriageActions,
  buildMonitorFindingSink,
  buildSetAsideFindingSink,
  type MonitorActionSinkDeps,
} from '../orchestrator/runControl/monitorActionSinks';
import type { SprintLaneStore } from '../orchestrator/sprintLaneStore';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import { selectRun } from '../orchestrator/workflowStore';

/** What the supervisor of a run writes into the inbox and the backlog. */
export function monitorSinks(
  db: DatabaseLike,
  laneStore: SprintLaneStore,
  logger: LoggerLike,
): Partial<DefaultProgrammaticRunnerDeps> {
  // Both routers are fetched when this function is called, so they have to be initialized before
  // it.
  const reviewItems = ReviewItemRouter.getInstance();
  const backlog = TaskChangeRouter.getInstance();
  const deps: MonitorActionSinkDeps = {
    db,
    // Gives undefined for a run that has no row, so the sinks have to allow for a missing project.
    runProjectId: (runId) => selectRun(db, runId)?.project_id,
    applyReviewItem: reviewItems.applyReviewItem.bind(reviewItems),
    // The arrow calls the method on the router itself and so keeps its `this`, as `bind` does for
    // the methods passed on directly.
    awaitProjectWritesSettled: (projectId) => reviewItems.awaitProjectWritesSettled(projectId),
    taskMutations: {
      ...{ db, laneStore, logger },
      applyTaskChange: backlog.applyChange.bind(backlog),
      applyTaskDelete: backlog.applyDelete.bind(backlog),
    },
  };
  const lanes = buildLaneTriageActions(deps);
  const escalations = buildGateEscalationSinks(deps);
  // The builders' short names are mapped to those the runner expects; `adjustTask`, for instance,
  // becomes `adjustRunTask`.
  return {
    fileMonitorFinding: buildMonitorFindingSink(deps),
    fileSetAsideFinding: buildSetAsideFindingSink(deps),
    fileLaneTriageFinding: lanes.fileFinding,
    adjustRunTask: lanes.adjustTask,
    listRunReviewItems: escalations.listRunReviewItems,
    annotateReviewItem: escalations.annotate,
    resolveReviewItemAsMonitor: escalations.resolveAsMonitor,
    countMonitorResolves: escalations.countMonitorResolves,
    awaitReviewWritesSettled: escalations.awaitWritesSettled,
  };
}
