/*
 * Hands the routers that serve the page the functions they need, one record per setter. Services
 * that are destructured at the top are fixed at that moment, so the launcher, the executor and the
 * run control have to be on the services object before this runs. Closures that go through
 * `services` look again at each call. Where a part is absent, its record is left unset or
 * undefined is passed, and the rest is still connected. A helper plans the session that hosts a
 * run started for an idea.
 */
import { isAgentProviderAllowed, RUNTIMES_OF } from '../../../shared/agents';
import type { DatabaseLike } from '../../../shared/types/seams';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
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
import { setFinalGateHandover } from '../orchestrator/rpc/routers/monitor';
import { setReviewItemsDeps } from '../orchestrator/rpc/routers/reviewItems';
import {
  setAgentTargetDeps,
  setRunCloseoutDeps,
  setRunControlDeps,
  setStartRunDeps,
} from '../orchestrator/rpc/routers/runs';
import { createFinalGateHandover } from '../orchestrator/runControl/finalGateHandover';
import { createQuickSessionCore, type QuickSessionPlan } from '../services/quickSessionCore';
import { resolveIdeaSessionIdentity } from '../services/sessions/ideaSession';
import { checkAgentTools } from './agentToolsComposition';
import { quickSessionServices } from './chatComposition';
import { isExecuting } from './runComposition';

/** Lets the page start and steer runs. Each setter replaces its whole record, so each is called here and only once. */
export function connectRunRouters(services: AppServices): void {
  // The start record and the final gate handover depend on these constants, so a launcher or
  // executor that is attached later would not reach them.
  const { runLauncher, runExecutor, sessionManager, databaseService, logger } = services;
  const db = makeDatabaseLike(databaseService);
  const quickSessions = quickSessionServices(services);
  if (runLauncher) {
    setStartRunDeps({
      ...{ runLauncher, sessionManager },
      // Only the id of the new session is passed on. The parent run lends it the project, base
      // branch and agent settings, while the idea gives it its names.
      createHostSession: async (parent, ideaId) =>
        (await createQuickSessionCore(quickSessions, hostSessionPlan(db, parent, ideaId))).sessionId,
      discardSession: quickSessions.discardSession,
    });
  }
  // Undefined is passed through if composeRunControl has not run before this.
  setRunControlDeps(services.runControl);
  const { runControl } = services;
  setRunCloseoutDeps({
    worktreeManager: services.worktreeManager,
    sessionManager,
    // Goes from the executor to the live session and then to the shell, each awaited. If one of
    // them rejects, the later ones are not reached.
    async endProcesses(runId) {
      await services.runExecutor?.stopRun(runId);
      await services.killLiveSession(runId);
      await services.runShellManager.close(runId);
    },
    clearPendingApprovalsForRun: (runId) => ApprovalRouter.getInstance().clearPendingForRun(runId),
    disposeMonitorResources: (runId) => services.runExecutor?.disposeMonitorResources(runId),
    reapRunArtifacts: (projectId, runId) => services.reapRunArtifacts?.(projectId, runId),
    reapPrototypeServers: (runId) => services.reapPrototypeServers?.(runId),
    logger: services.logger,
  });
  setAgentTargetDeps({
    db,
    logger,
    isProviderEnabled: isAgentProviderAllowed,
    // Judged by the manager of the provider's `sdk` runtime, whichever runtime a run would use.
    // The cached availability is asked for, and a missing manager or a missing answer counts as
    // not ready.
    async isProviderReady(provider) {
      const manager = managerOfLane(services, RUNTIMES_OF[provider].sdk);
      return (await manager?.getCachedAvailability())?.available ?? false;
    },
    listRunAgentTargets: (runId) => listRunAgentTargets(db, runId, logger),
    findPendingPause: findPendingSystemicPause,
    resolveItem: resolveSystemicPauseItem,
  });
  // The chain yields undefined unless both the executor and the run control exist, so the setter
  // is called in either case.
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
  // Stays undefined without a run control, so the router can tell that nudging is impossible
  // before it tries.
  setReviewItemsDeps({
    nudgeRun: runControl && ((...told) => runControl.nudge(...told)),
    hasActiveExecution: (runId) => isExecuting(services, runId),
    // Uses the lookup that may return nothing, so a gate passes without side effects when no
    // instance has been set up.
    applyGateSideEffects: async (gate) => GateSideEffects.tryGetInstance()?.apply(gate),
  });
  checkAgentTools();
}

/** As the session of the run that has left the idea out, with a worktree of its own. */
function hostSessionPlan(db: DatabaseLike, parent: WorkflowRunRow, ideaId: string): QuickSessionPlan {
  // Both names come from the idea, everything else from the parent run. A base branch of null
  // becomes undefined, which the plan treats as not given.
  const { nameHint, displayName } = resolveIdeaSessionIdentity(db, ideaId);
  return {
    projectId: parent.project_id,
    worktreeName: nameHint,
    displayName,
    baseBranch: parent.base_branch ?? undefined,
    agentProvider: parent.agent_provider,
    agentRuntime: parent.agent_runtime,
    substrate: parent.substrate,
  };
}
