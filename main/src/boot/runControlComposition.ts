/*
 * Builds the operations that act on runs already under way and puts them on the shared services
 * object. One set of stopping dependencies is made once and spread into the handlers that end,
 * cancel, pause, rewind or hand over a run. The executor is looked up on services at the time of a
 * call instead, so it may be attached after composition. Operations that cannot do without it
 * reject, while the others fall back to the dispatch facade or to an empty answer. Two functions
 * for whole sessions walk the unfinished runs of a session one after another on top of this.
 */
import { TERMINAL_RUN_STATUSES_SQL_IN } from '../../../shared/workflows/runStateMachine';
import { statement } from '../database/statement';
import type { AppServices } from '../ipc/services';
import { ApprovalRouter } from '../orchestrator/approvalRouter';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { HumanStepManager } from '../orchestrator/humanStepManager';
import { isChatRun } from '../orchestrator/inbox/gateRunStatus';
import { QuestionRouter } from '../orchestrator/questionRouter';
import type { RunControl } from '../orchestrator/rpc/routers/runs';
import {
  addressFindingsHandler,
  canAddressFindings,
} from '../orchestrator/runControl/addressFindingsHandler';
import { answerRecoveryGateHandler } from '../orchestrator/runControl/answerRecoveryGateHandler';
import { cancelAndRestartHandler } from '../orchestrator/runControl/cancelAndRestartHandler';
import { cancelRunHandler } from '../orchestrator/runControl/cancelRunHandler';
import { endRunHandler } from '../orchestrator/runControl/endRunHandler';
import { handoverRunHandler } from '../orchestrator/runControl/handoverRunHandler';
import { interruptAndSendHandler } from '../orchestrator/runControl/interruptAndSendHandler';
import { laneRewindHandler } from '../orchestrator/runControl/laneRewindHandler';
import { nudgeRunHandler } from '../orchestrator/runControl/nudgeRunHandler';
import { pauseRunHandler } from '../orchestrator/runControl/pauseRunHandler';
import { reopenRunHandler } from '../orchestrator/runControl/reopenRunHandler';
import { resumeRunHandler } from '../orchestrator/runControl/resumeRunHandler';
import { retryRunHandler } from '../orchestrator/runControl/retryRunHandler';
import { rewindRunHandler } from '../orchestrator/runControl/rewindRunHandler';
import type { RunExecutor } from '../orchestrator/runExecutor';
import { isLatestRunTurnCompleted } from '../orchestrator/runs/runListings';
import { selectSessionRuns } from '../orchestrator/runs/sessionRunOutcomes';
import { StepResultStore } from '../orchestrator/runs/stepResultStore';
import { updateSessionAgentPermissionMode } from '../orchestrator/sessions/sessionPermissionMode';
import { SprintLaneStore } from '../orchestrator/sprintLaneStore';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import { selectRun } from '../orchestrator/workflowStore';
import { isTurnRelay } from '../services/panels/laneSeams';
import { errorMessage } from '../utils/errorMessage';

import { awaitTurnStart } from './runLiveComposition';

declare module '../ipc/services' {
  // Declaration merging adds these fields to the shared interface. Two of them are optional and
  // have to be tested before use; cancelHostedRuns is not, so the type only holds once
  // composeRunControl has run.
  interface AppServices {
    runControl?: RunControl;
    /** For a session that goes. Resolves when every run in it was tried. */
    cancelHostedRuns: (sessionId: string) => Promise<void>;
    /**
     * For a session whose work is delivered. Its chat goes on, as do runs that began after `until`. False when one of
     * the others could not be ended.
     */
    endHostedRuns?: (sessionId: string, outcome: 'merged' | 'completed', until?: string) => Promise<boolean>;
  }
}

/**
 * The list of terminal statuses is a constant spliced into the SQL text, while the session id is
 * bound as a parameter.
 */
const hostedRuns = statement<[sessionId: string], { id: string }>(
  `SELECT id FROM workflow_runs WHERE session_id = ? AND status NOT IN ${TERMINAL_RUN_STATUSES_SQL_IN}`,
);

/**
 * The database service, logger, dispatch facade and run queues are read from services right here,
 * so they have to be in place before this call. The executor, the launcher and the workflow
 * registry are read only when an operation needs them.
 */
export function composeRunControl(services: AppServices): void {
  const { databaseService, logger } = services;
  const stopping = stoppingDeps(services);
  services.runControl = createRunControl(services, stopping);
  // Awaits the work on one run before it begins the next. The ids are fetched in full beforehand,
  // so the work may change statuses without disturbing the loop. A failure is logged and
  // remembered but ends nothing: if the second of three runs throws, the third is still tried and
  // the result is false. A session without unfinished runs gives true.
  const forEachHosted = async (sessionId: string, what: string, work: (runId: string) => unknown) => {
    let hasWorked = true;
    for (const { id: runId } of hostedRuns(databaseService.getDb()).all(sessionId)) {
      try {
        await work(runId);
      } catch (error) {
        hasWorked = false;
        logger.error(`[Main] ${what} failed`, { sessionId, runId, error: errorMessage(error) });
      }
    }
    return hasWorked;
  };
  services.cancelHostedRuns = async (sessionId) => {
    // The result is dropped on purpose of the contract: a failed cancel has been logged by then,
    // and the monitors below are disposed of all the same.
    await forEachHosted(sessionId, 'session dismiss: cancel of hosted run', (runId) =>
      services.runControl?.cancel(runId),
    );
    // Also those that had ended: people could still talk to their supervisor.
    for (const { id } of selectSessionRuns(databaseService.getDb(), sessionId)) {
      services.runExecutor?.disposeMonitorResources(id);
    }
  };
  services.endHostedRuns = (sessionId, outcome, until) =>
    forEachHosted(sessionId, 'session delivered: end of hosted run', async (runId) => {
      const db = databaseService.getDb();
      // Read again for each run, since ending the one before it takes time. A run outside the
      // `until` selection and a chat run are passed over, and that counts as success: only an
      // error thrown in here turns the result to false.
      const isAtRest = selectSessionRuns(db, sessionId, until).some(({ id }) => id === runId);
      if (isAtRest && !isChatRun(db, runId)) await endRunHandler(runId, outcome, stopping);
    });
}

/** What it takes to stop whatever a run does at the moment. */
function stoppingDeps(services: AppServices) {
  const { databaseService, dispatchFacade, runQueues, logger } = services;
  return {
    db: makeDatabaseLike(databaseService),
    runQueues,
    logger,
    // Without an executor the answer is false.
    isGoingOn: (runId: string) => services.runExecutor?.isGoingOn(runId) ?? false,
    // Without an executor the left side is undefined, and the abort goes straight to the facade
    // under the run id.
    stopLiveRun: (runId: string) => services.runExecutor?.stopRun(runId) ?? dispatchFacade.abort(runId),
    // The singletons here and below are fetched inside the functions, so they need not exist yet
    // when this record is built.
    clearPendingApprovalsForRun: (runId: string) => ApprovalRouter.getInstance().clearPendingForRun(runId),
    clearPendingQuestionsForRun: (runId: string) => QuestionRouter.getInstance().clearPendingForRun(runId),
    clearPendingHumanGatesForRun: (runId: string) =>
      HumanStepManager.getInstance().clearPendingHumanGatesForRun(runId),
  };
}

/** What the page, a dismissed session and the supervisor of a run do to runs that are under way. */
function createRunControl(services: AppServices, stopping: ReturnType<typeof stoppingDeps>): RunControl {
  const { dispatchFacade } = services;
  const { db, runQueues, logger } = stopping;
  // The operations that call this directly are async functions, so the error reaches their callers
  // as a rejected promise and not as a synchronous throw. Keep the `async` on one-line operations
  // such as resume and retry for that reason.
  const requireExecutor = (): RunExecutor => {
    if (services.runExecutor) return services.runExecutor;
    throw new Error('Runs are not available in this start of the program.');
  };
  // A function and not a shared object, so that the executor is looked up anew for each operation.
  const telling = () => ({
    ...{ db, runQueues, logger },
    runExecutor: requireExecutor(),
    // The waiter subscribes at the moment of this call, so it must be made before the turn is set
    // off, or the event could pass unheard. Whoever makes it has to cancel it when no turn
    // follows, since its listeners stay on the facade otherwise.
    awaitTurnStart: (runId: string) => awaitTurnStart(dispatchFacade, runId),
  });
  // Kept as a constant because say, answerRecoveryGate and addressFindings use the same function.
  const nudge: RunControl['nudge'] = async (runId, text, options) =>
    nudgeRunHandler(runId, text, telling(), options);
  // Also handed to addressFindings. It takes the stopping dependencies as well as the executor,
  // the step results and the lanes.
  const rewind: RunControl['rewind'] = async (runId, stepId) =>
    rewindRunHandler(runId, stepId, {
      ...stopping,
      runExecutor: requireExecutor(),
      stepResults: new StepResultStore(db),
      lanes: SprintLaneStore.getInstance(),
      clearPendingGateItems: (id) => HumanStepManager.getInstance().clearPendingGateItems(id),
    });
  return {
    nudge,
    // Tries four ways in a fixed order: relay into a live terminal, nudge the run into a new turn,
    // refuse, or queue the text. The terminal comes first because its execution stays active while
    // it lives, so the later checks could send the text to the queue instead.
    async say(runId, text) {
      // Held in a constant so that the check on the active execution also proves to the compiler
      // that it is defined where the text is queued.
      const { runExecutor } = services;
      const terminal = dispatchFacade.resolveManager(runId);
      // Both conditions count: the panel must be running, and its manager must be one that can
      // relay. The run id serves as the panel id here.
      if (terminal.isPanelRunning(runId) && isTurnRelay(terminal)) {
        terminal.relayUserTurn(runId, text); // its execution goes on for as long as the terminal lives
        return { delivered: true };
      }
      // An execution outlives its last turn by a moment, in which nothing would be delivered any more.
      if (!runExecutor?.hasActiveExecution(runId) || isLatestRunTurnCompleted(db, runId)) {
        // Without an executor this branch is taken too, since the negated undefined is true. The
        // nudge then rejects because it requires one.
        return nudge(runId, text, { deliveredAt: 'turn-start' });
      }
      // Nobody would read it there: each agent does one step, and the last one may be days away.
      if (selectRun(db, runId)?.execution_model === 'programmatic') return { noOp: true, reason: 'not_idle' };
      // At this point an execution is active, its latest turn is not completed and the run is not
      // programmatic, so the text is left with the executor.
      runExecutor.queueInput(runId, text);
      return { queued: true };
    },
    resume: async (runId) => resumeRunHandler(runId, telling()),
    reopen: async (runId, text) => reopenRunHandler(runId, text, telling()),
    rewind,
    // Reading and taking back need no executor: without one there is nothing queued, so the
    // answers are an empty list and false.
    listQueued: (runId) => services.runExecutor?.listQueuedInput(runId) ?? [],
    takeBack: (runId, text) => services.runExecutor?.dequeueInput(runId, text) ?? false,
    interruptAndSend: async (runId, text) =>
      interruptAndSendHandler(runId, text, {
        ...telling(),
        // These two work with spawn keys, so a single agent can be aborted, whereas stopLiveRun
        // aborts by run id.
        listLiveSpawnKeys: (id) => dispatchFacade.listLiveSpawnKeys(id),
        abortRunSpawn: (spawnKey) => dispatchFacade.abort(spawnKey),
        // The executor returns a function for the given run, which is called at once with the
        // event.
        injectEvent: (id, event) => requireExecutor().ensureProgInjectEvent(id)(event),
      }),
    answerRecoveryGate: (projectId, reviewItemId, answerText) =>
      answerRecoveryGateHandler(projectId, reviewItemId, answerText, {
        ...{ db, nudge, logger },
        resolveReviewItem: (...answered) => QuestionRouter.getInstance().closeRecovered(...answered),
      }),
    // Needs no executor, because stopLiveRun has the facade to fall back on. A run can therefore
    // be cancelled even in a start where nudge would reject.
    cancel: (runId) =>
      cancelRunHandler(runId, {
        ...stopping,
        reapPrototypeServers: (id) => services.reapPrototypeServers?.(id),
        markBatchTerminal: (batchId, status) =>
          SprintLaneStore.getInstance().markBatchTerminal(batchId, status),
      }),
    cancelAndRestart: (runId) =>
      cancelAndRestartHandler(runId, {
        ...stopping,
        reapPrototypeServers: (id) => services.reapPrototypeServers?.(id),
        async deletePendingDraftsForRun(id) {
          // The deletion is done by project and run together, so the project is looked up first. A
          // run that is not found, or that has no project, is skipped silently.
          const projectId = services.workflowRegistry.getRunById(id)?.project_id;
          if (projectId) await TaskChangeRouter.getInstance().deleteRunCreatedEntities(projectId, id);
        },
        startRun: (newRunId) => services.runLauncher?.startCopy(newRunId),
      }),
    pause: (runId) =>
      pauseRunHandler(runId, {
        ...stopping,
        // False tells the handler that no walk was asked to stop, as is the case without an
        // executor.
        abortProgrammaticWalk: (id) => services.runExecutor?.requestProgrammaticCancel(id) ?? false,
      }),
    addressFindings: async (runId) =>
      addressFindingsHandler(runId, { db, runExecutor: requireExecutor(), nudge, rewind }),
    // Only asks, and so manages without an executor, unlike the operation it belongs to.
    canAddressFindings: (runId) => canAddressFindings(runId, { db, lanes: SprintLaneStore.getInstance() }),
    setPermissionMode(runId, mode) {
      // The run only serves to find its session, and the session is what gets the mode. An unknown
      // run, a run without a session and a refused update all give the same `not_found` answer.
      const sessionId = selectRun(db, runId)?.session_id;
      const isUpdated = sessionId && updateSessionAgentPermissionMode(services, sessionId, mode).ok;
      return isUpdated ? { updated: true } : { noOp: true, reason: 'not_found' };
    },
    // Gets the queues but none of the means to stop a live run, in contrast to rewind.
    retry: async (runId, stepId) =>
      retryRunHandler(runId, stepId, {
        ...{ db, runQueues, logger },
        runExecutor: requireExecutor(),
        reopenBatch: (batchId) => SprintLaneStore.getInstance().reopenBatch(batchId),
        resetFailedLanes: (batchId) => SprintLaneStore.getInstance().resetFailedLanes(batchId),
      }),
    async handOver(runId, reason, context) {
      // Fetched once, so that every function in the record below works with the same executor.
      const runExecutor = requireExecutor();
      const deps = {
        ...{ ...stopping, runExecutor },
        clearPendingGateItems: (id: string) => HumanStepManager.getInstance().clearPendingGateItems(id),
        disposeMonitor: (id: string) => runExecutor.disposeMonitorResources(id),
        readWorkflowPrompt: (id: string) => runExecutor.composeLaunchPrompt(id),
      };
      // The dependencies come before the context here, although the context is the last thing this
      // method itself receives.
      return handoverRunHandler(runId, reason, deps, context);
    },
    rewindLane: async (runId, taskRef, stepId) => {
      const runExecutor = requireExecutor();
      // The handler gets no way to stop the whole run: it can see the live spawns, abort one of
      // them by its key and file a request with the executor.
      return laneRewindHandler(runId, taskRef, stepId, {
        ...{ db, logger },
        hasActiveExecution: (id) => runExecutor.hasActiveExecution(id),
        requestLaneRewind: (...request) => runExecutor.requestLaneRewind(...request),
        listLiveSpawnKeys: (id) => dispatchFacade.listLiveSpawnKeys(id),
        abortLaneSpawn: (spawnKey) => dispatchFacade.abort(spawnKey),
      });
    },
  };
}
