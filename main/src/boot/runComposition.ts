/*
 * Joins the parts that launch, execute, steer and recover runs. A launcher and an executor share
 * one publisher, whose events pass the trust prompt and then a pacing buffer on their way to the
 * page. Both also share the queue registry, which has to exist before runs are composed, as do the
 * trust wrapper and the registry of workflows. The executor is put on the services as soon as it
 * is built, and the launcher and the orchestrator are built around it. The returned hooks recover
 * old runs, pause the executor, repeat output to a page that starts listening and stop the
 * orchestrator.
 */
import { isUnknownStreamEvent } from '../../../shared/streamParser/claudeStreamEvent';
import type { RunStreamEnvelope } from '../../../shared/types/runStream';
import { managerOfLane } from '../ipc/chat/laneManagers';
import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { DynamicWorkflowTracker } from '../orchestrator/dynamicWorkflows';
import { GateSideEffects } from '../orchestrator/gateSideEffects';
import { selectFindingForSeed } from '../orchestrator/inbox/findings';
import { Orchestrator } from '../orchestrator/orchestrator';
import { hasPendingQuestionRecovery } from '../orchestrator/reviewItemListing';
import { RunExecutor } from '../orchestrator/runExecutor';
import { RunLauncher } from '../orchestrator/runLauncher';
import { RunQueueRegistry } from '../orchestrator/runQueueRegistry';
import { registerStepTool } from '../orchestrator/runs/agentTools';
import type { RunStreamPublisher } from '../orchestrator/runs/runEventBridge';
import { redrive } from '../orchestrator/runs/runQueueDiscipline';
import { buildStepTransitionEvent, resolveRunLevelStepId } from '../orchestrator/runs/stepTransitionBridge';
import { resolveRunFrozenSpec } from '../orchestrator/specHash';
import { SprintLaneStore } from '../orchestrator/sprintLaneStore';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import { VariantResolver } from '../orchestrator/variantResolver';
import { readWorkflowPromptForRow } from '../orchestrator/workflowPrompt';
import { pushToPage } from '../pushToPage';
import { PacedOutput } from '../services/chats/pacedOutput';
import { ensureGitExcludeEntries } from '../services/git/gitExclude';
import { AGENT_LANES } from '../services/panelLanes';
import type { BootHooks } from './bootStep';
import { composeProgrammaticRunner } from './programmaticRunnerComposition';
import { recoverRuns } from './recoverRuns';
import { makeRunExecutorSeams } from './runLiveComposition';

declare module '../ipc/services' {
  interface AppServices {
    /** Where everybody who changes a run takes their turn. */
    runQueues: RunQueueRegistry;
    /** Absent where runs could not be composed; the program works without them. */
    runExecutor?: RunExecutor;
    runLauncher?: RunLauncher;
  }
}

export function createRunQueues(services: AppServices): void {
  // Stands apart from composing runs so that other services can take the registry earlier; a
  // second call would replace it and split the turns over two registries.
  services.runQueues = new RunQueueRegistry();
}

/** For services that stand before the executor does. */
export function isExecuting(services: AppServices, runId: string): boolean {
  // Before the executor is composed, or where it is absent, the answer is false instead of an
  // error.
  return services.runExecutor?.hasActiveExecution(runId) ?? false;
}

export function composeRuns(services: AppServices): BootHooks {
  const { databaseService, workflowRegistry, worktreeManager, runQueues, logger } = services;
  const db = makeDatabaseLike(databaseService);
  // Items are kept by run id and sent on a channel of their own per run. On sending, the
  // envelope's payload is replaced by `data`, which may be the raw form of an event.
  const output = new PacedOutput<{ runId: string; data: object; envelope: RunStreamEnvelope }>(
    ({ runId, data: payload, envelope }) => pushToPage(`halvoran:stream:${runId}`, { ...envelope, payload }),
  );
  // Wrapped before anything gets it, so the launcher and the executor cannot publish past the
  // trust prompt.
  const publisher = services.permissionTrust.wrapRunPublisher({
    publish(runId, envelope) {
      const { payload } = envelope;
      // The page knows more of what agents say than is stored: that their model does not answer.
      const data = isUnknownStreamEvent(payload) ? Object(payload.raw) : payload;
      // The original envelope goes along for its other fields; only its payload is swapped, at the
      // moment of sending.
      output.take(runId, { runId, data, envelope });
    },
  } satisfies RunStreamPublisher);
  const board = TaskChangeRouter.getInstance();
  registerStepTool({ db, logger });
  const runExecutor = createExecutor(services, publisher);
  // From here on `isExecuting` can answer with more than false.
  services.runExecutor = runExecutor;
  services.runLauncher = new RunLauncher({
    ...{ db, workflowRegistry, worktreeManager, logger, publisher, runExecutor, runQueues },
    sprintBatchCreator: SprintLaneStore.getInstance(),
    sessionPermission: services,
    variantResolver: new VariantResolver(db),
    board,
    excludeFromGit: (path, lines) => ensureGitExcludeEntries(path, lines, { logger, label: 'RunLauncher' }),
  });
  const orchestrator = new Orchestrator({
    ...{ db, logger, runQueues },
    claudeManager: {
      // A run is active if the manager of any agent lane says so; a lane without a manager is
      // skipped. A programmatic run may have no agent at work between two steps, so for that kind
      // alone the executor is asked too.
      hasActiveRunForId: (runId) =>
        AGENT_LANES.some((lane) => managerOfLane(services, lane)?.hasActiveRunForId(runId)) ||
        (workflowRegistry.getRunById(runId)?.execution_model === 'programmatic' &&
          runExecutor.hasActiveExecution(runId)),
    },
    // An execution that is cut off goes on after the next start. Only what is being written has to come to an end.
    shouldWait: (runId) => !runExecutor.hasActiveExecution(runId),
  });
  orchestrator.start();
  return {
    recover: { runs: () => recoverRuns(db, { runExecutor, runQueues, logger }) },
    pause: () => runExecutor.pause(),
    // Cuts the prefix to get back the key used above: 'halvoran:stream:r1' repeats the output of
    // 'r1'. A channel without the prefix is passed on unchanged.
    pageListens: (channel) => output.repeat(channel.replace(/^halvoran:stream:/, '')),
    settle: () => orchestrator.stop(),
  };
}

/**
 * Works with the same publisher as the launcher. The seams made first supply the status changes,
 * the step emitter and the idea reader; that reader also serves the programmatic runner as its
 * backlog.
 */
function createExecutor(services: AppServices, publisher: RunStreamPublisher): RunExecutor {
  const { databaseService, workflowRegistry, dispatchFacade, configManager, runQueues, logger } = services;
  const db = makeDatabaseLike(databaseService);
  const { lifecycleTransitions, stepTransitionEmitter, ideaBodyReader } = makeRunExecutorSeams({
    db,
    backlog: TaskChangeRouter.getInstance(),
    resolveRunLevelStepId,
    recordStep: (runId, stepId, status) => buildStepTransitionEvent(runId, stepId, status, db, logger),
    logger,
  });
  // The nudge delivery below refers to this constant from within its own initializer. That works
  // because it is called later; a call during construction would fail, as the constant is not yet
  // set.
  const runExecutor: RunExecutor = new RunExecutor({
    ...{ db, logger, publisher, lifecycleTransitions, ideaBodyReader },
    spawner: dispatchFacade,
    source: dispatchFacade,
    registry: workflowRegistry,
    stepEmitter: stepTransitionEmitter,
    programmaticRunner: composeProgrammaticRunner(services, ideaBodyReader),
    sprintLaneTaskIds: SprintLaneStore.getInstance(),
    findingReader: { read: (id) => selectFindingForSeed(db, id) },
    promptReader: {
      // The prompt follows the spec frozen with the run, not just the workflow row. Without a
      // frozen spec `specJson` is undefined, and the reader is left to deal with that.
      read: (workflow, { id, tuning_level: tuningLevel }) =>
        readWorkflowPromptForRow(workflow, { specJson: resolveRunFrozenSpec(db, id)?.specJson, tuningLevel }),
    },
    getDefaultAgentPermissionMode: () => configManager.getDefaultAgentPermissionMode(),
    queuedInputDeliverer: {
      deliver(runId, text) {
        const failureText = '[RunExecutor] what was said during a turn could not become the next one';
        const deps = { runQueues, runExecutor, logger, failureText };
        // The text becomes a pending nudge and the run takes its turn in the queue again, as after
        // a restart. Nobody waits for the outcome; `failureText` is there for the case that it
        // fails.
        void redrive(runId, (executor) => executor.setPendingNudge(runId, text), deps);
      },
    },
    // The tracker is looked up at call time and may not exist; then no dynamic workflow counts as
    // running, and likewise nothing is reconciled below.
    hasRunningDynamicWorkflow: (runId) =>
      DynamicWorkflowTracker.tryGetInstance()?.hasRunningForRun(runId) ?? false,
    reconcileAtSettle: (runId) => GateSideEffects.tryGetInstance()?.reconcileAtSettle(runId),
    hasOpenQuestion: (runId) => hasPendingQuestionRecovery(db, runId),
  });
  return runExecutor;
}
