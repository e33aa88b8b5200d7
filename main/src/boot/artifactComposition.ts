/*
 * Sets up the routers for artifacts and idea components, registers their agent tools and hooks
 * artifact making into the start of runs and the completion of steps. All of them work on one
 * database handle made here. The cleanup of a run is left in `services` for other features to
 * call.
 */
import type { AppServices } from '../ipc/services';
import { ArtifactRouter } from '../orchestrator/artifactRouter';
import { resolveArtifactCommitDir, safeRunId } from '../orchestrator/artifactSnapshots';
import { registerArtifactTool } from '../orchestrator/artifacts';
import { handleRunStart, handleStepCompletion } from '../orchestrator/autoMintArtifacts';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { IdeaComponentRouter, registerIdeaComponentTools } from '../orchestrator/ideaComponents';
import { setStepArtifactHooks } from '../orchestrator/runs/stepTransitionBridge';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';

/** The writers of what runs leave for people to read and look at. Everybody reaches them through `getInstance()`. */
export function createArtifacts(services: AppServices): void {
  const { databaseService, configManager, logger } = services;
  const db = makeDatabaseLike(databaseService);
  const resolveRunFolder = (runId: string) => getHalvoranSubdirectory('artifacts', 'runs', safeRunId(runId));
  const artifacts = ArtifactRouter.initialize(db, {
    resolveRunFolder,
    // Null for an unknown project as well as for one without a path; only a known path is combined
    // with the configured folder.
    resolveCommitStore(projectId) {
      const path = databaseService.getProject(projectId)?.path;
      return path ? resolveArtifactCommitDir(path, configManager.getArtifactCommitDir()) : null;
    },
  });
  IdeaComponentRouter.initialize(db);
  registerArtifactTool({ db, resolveRunFolder });
  registerIdeaComponentTools({ db });
  setStepArtifactHooks({
    // The database that the bridge passes is ignored in favour of the handle made above.
    handleRunStart: (_db, runId) => handleRunStart(db, runId, logger),
    handleStepCompletion: (_db, runId, stepId) => handleStepCompletion(db, runId, stepId, logger),
  });
  // Prototype servers end first, and are waited for, so that none still runs when the run's
  // artifacts are reaped. If ending them fails, the artifacts stay.
  services.reapRunArtifacts = async (projectId, runId) => {
    await services.reapPrototypeServers?.(runId);
    return artifacts.reapForRun(projectId, runId);
  };
}
