/*
 * Creates the writers for tasks and for sprint lanes and registers the backlog's agent tools.
 * Changes to the board reach the inbox and the artifacts through callbacks that look up the other
 * routers when they are called. The recovery pass is only handed over here and runs later, while
 * the link that closes reminders is attached at once.
 */
import type { AppServices } from '../ipc/services';
import { ArtifactRouter } from '../orchestrator/artifactRouter';
import { handleEntityWrite } from '../orchestrator/autoMintArtifacts';
import { registerBacklogTools } from '../orchestrator/backlog';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { humanPrerequisiteSink } from '../orchestrator/gates/humanPrerequisites';
import { attachHumanTaskReviewItemCloser } from '../orchestrator/humanTaskReviewItemCloser';
import { IdeaComponentRouter, resolveIdeaComponents } from '../orchestrator/ideaComponents';
import {
  type DismissReviewItem,
  type ResolveReviewItem,
  ReviewItemRouter,
} from '../orchestrator/reviewItemRouter';
import { SprintLaneStore } from '../orchestrator/sprintLaneStore';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import type { BootHooks } from './bootStep';

/** The writers of the board and of its sprints. Everybody else reaches them through `getInstance()`. */
export function createBacklog({ databaseService, logger }: AppServices): BootHooks {
  const db = makeDatabaseLike(databaseService);
  // Shared by the task router and the reminder closer. The instance is fetched inside the function
  // because the review item router may be initialised after this step.
  const applyReviewItem = (projectId: number, change: ResolveReviewItem | DismissReviewItem) =>
    ReviewItemRouter.getInstance().applyReviewItem(projectId, change);
  const router = TaskChangeRouter.initialize(db, {
    logger,
    resolveIdeaComponents,
    dismissReviewItem: applyReviewItem,
    // This and the next callback also fetch their router late; both must be initialised before the
    // first change that needs them.
    reapArtifactsOfRun: (projectId, runId) => ArtifactRouter.getInstance().reapForRun(projectId, runId),
    markIdeaComponentsStale: (projectId, change) =>
      IdeaComponentRouter.getInstance().applyChange(projectId, change),
  });
  SprintLaneStore.initialize(db, {
    logger,
    onBatchMinted: humanPrerequisiteSink(db, () => ReviewItemRouter.getInstance(), logger),
  });
  registerBacklogTools({
    db,
    logger,
    handleEntityWrite: (runId, type) => handleEntityWrite(db, runId, type, logger),
  });
  // Attaching the closer answers the function that detaches it, and that function becomes the stop
  // hook.
  return {
    recover: { backlog: () => router.sweepStaleDerivedStageTasks() },
    stop: attachHumanTaskReviewItemCloser({ db, logger, reviewItems: { applyReviewItem } }),
  };
}
