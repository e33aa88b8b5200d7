import type { AppServices } from '../ipc/services';
import { ApprovalRouter } from '../orchestrator/approvalRouter';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { GateSideEffects } from '../orchestrator/gateSideEffects';
import { IdeaComponentRouter } from '../orchestrator/ideaComponents';
import { setFinalGateHandover } from '../orchestrator/rpc/routers/monitor';
import { setReviewItemsDeps } from '../orchestrator/rpc/routers/reviewItems';
import { setRunCloseoutDeps, setRunControlDeps, setStartRunDeps } from '../orchestrator/rpc/routers/runs';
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
  setFinalGateHandover(
    runExecutor &&
      runControl &&
      createFinalGateHandover({
        db: makeDatabaseLike(databaseService),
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
