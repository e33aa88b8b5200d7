import { isAgentProviderAllowed, RUNTIMES_OF } from '../../../shared/agents';
import { managerOfLane } from '../ipc/chat/laneManagers';
import type { AppServices } from '../ipc/services';
import { listRunAgentTargets } from '../orchestrator/agents/runAgents';
import { ApprovalRouter } from '../orchestrator/approvalRouter';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { GateSideEffects } from '../orchestrator/gateSideEffects';
import {
  findPendingSystemicPause,
  resolveSystemicPauseItem,
} from '../orchestrator/gates/systemicPauseGateWiring';
import { IdeaComponentRouter } from '../orchestrator/ideaComponents';
import { setFinalGateHandover } from '../orchestrator/rpc/routers/monitor';
import { setReviewItemsDeps } from '../orchestrator/rpc/routers/reviewItems';
import {
  setAgentTargetDeps,
  setRunCloseoutDeps,
  setRunControlDeps,
  setStartRunDeps,
} from '../orchestrator/rpc/routers/runs';
import { createFinalGateHandover } from '../orchestrator/runControl/finalGateHandover';
import { checkAgentTools } from './agentToolsComposition';
import { isExecuting } from './runComposition';

/** Lets the page start and steer runs. Each setter replaces its whole record, so each is called here and only once. */
export function connectRunRouters(services: AppServices): void {
  const { runLauncher, runExecutor, sessionManager, databaseService, logger } = services;
  if (runLauncher) setStartRunDeps({ runLauncher, sessionManager });
  setRunControlDeps(services.runControl);
  const { runControl } = services;
  setRunCloseoutDeps({
    worktreeManager: services.worktreeManager,
    sessionManager,
    async endProcesses(runId) {
      await services.runExecutor?.stopRun(runId);
      await services.killLiveSession(runId);
      await services.runShellManager.close(runId);
    },
    clearPendingApprovalsForRun: (runId) => ApprovalRouter.getInstance().clearPendingForRun(runId),
    disposeMonitorResources: (runId) => services.runExecutor?.disposeMonitorResources(runId),
    reapRunArtifacts: (projectId, runId) => services.reapRunArtifacts?.(projectId, runId),
    logger: services.logger,
  });
  const db = makeDatabaseLike(databaseService);
  setAgentTargetDeps({
    db,
    logger,
    isProviderEnabled: isAgentProviderAllowed,
    async isProviderReady(provider) {
      const manager = managerOfLane(services, RUNTIMES_OF[provider].sdk);
      return (await manager?.getCachedAvailability())?.available ?? false;
    },
    listRunAgentTargets: (runId) => listRunAgentTargets(db, runId, logger),
    findPendingPause: findPendingSystemicPause,
    resolveItem: resolveSystemicPauseItem,
  });
  setFinalGateHandover(
    runExecutor &&
      runControl &&
      createFinalGateHandover({
        db,
        getInjectEvent: (runId) => runExecutor.ensureProgInjectEvent(runId),
        handover: (runId, text, context) => runControl.handOver(runId, text, context),
        logger,
      }),
  );
  setReviewItemsDeps({
    nudgeRun: runControl && ((...told) => runControl.nudge(...told)),
    hasActiveExecution: (runId) => isExecuting(services, runId),
    setIdeaComponentState: (projectId, change) =>
      IdeaComponentRouter.getInstance().applyChange(projectId, change),
    applyGateSideEffects: async (gate) => GateSideEffects.tryGetInstance()?.apply(gate),
  });
  checkAgentTools();
}
