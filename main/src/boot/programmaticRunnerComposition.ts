/*
 * Gathers what the step-by-step runner needs and hands it over as one bundle of functions and
 * stores: gates that hold a run, readers of its state, the fan-out over lanes, a monitor and the
 * filing of findings. Nearly all of it works on one database adapter, one lane store and one
 * logger, made or fetched at the top. Most entries are closures that take a run id and look things
 * up when they are called, so composing starts no run. The helpers at the end adapt git exclusion
 * and the verification stamp to the shapes that the runner expects.
 */
import { mkdir } from 'node:fs/promises';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import type { AppServices } from '../ipc/services';
import { createRunEffectiveAgentsResolver } from '../orchestrator/agents';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { readAdversarialReviewMarkdown } from '../orchestrator/gates/adversarialReviewGateBody';
import {
  buildBlockingItemsGate,
  buildReviewQueueHumanGate,
} from '../orchestrator/gates/reviewQueueHumanGateWiring';
import { buildSystemicPauseGate } from '../orchestrator/gates/systemicPauseGateWiring';
import { HumanStepManager } from '../orchestrator/humanStepManager';
import type { ProgrammaticRunner, VerificationPosture } from '../orchestrator/programmatic';
import { createLaneProbes } from '../orchestrator/programmatic/commitIntegrity';
import { DefaultProgrammaticRunner } from '../orchestrator/programmatic/defaultProgrammaticRunner';
import { createEnvironmentActions } from '../orchestrator/programmatic/environmentActions';
import { readLaneTask, readVerificationRunStamp } from '../orchestrator/programmatic/groundingReaders';
import type { RunCard } from '../orchestrator/programmatic/hostCards';
import { LaneBuildSlots, verifyLaneBuildSlotsIgnored } from '../orchestrator/programmatic/laneBuildSlots';
import { fileRunCard } from '../orchestrator/programmatic/runFindings';
import { createSprintFanOutDriver } from '../orchestrator/programmatic/sprintFanOutDriver';
import { reviewItemChangeEvents, reviewItemProjectChannel } from '../orchestrator/reviewItemRouter';
import { buildSeedTasksBlock, type SeedItemReader } from '../orchestrator/runs/seedTasksBlock';
import { StepResultStore } from '../orchestrator/runs/stepResultStore';
import { buildStepTransitionEvent } from '../orchestrator/runs/stepTransitionBridge';
import { resolveRunAgentPermissionMode } from '../orchestrator/sessions/sessionPermissionMode';
import { SprintLaneStore } from '../orchestrator/sprintLaneStore';
import { ensureGitExcludeEntries } from '../services/git/gitExclude';
import { readingEnv } from '../services/git/ownPrograms';
import { isPackaged } from '../shell';
import { runGitExit } from '../utils/commandRunner';
import { createMonitorFactory } from './monitorComposition';
import { monitorSinks } from './monitorSinkComposition';

/** Leads the runs whose steps we start ourselves. The executor of all runs gets it. */
export function composeProgrammaticRunner(
  services: AppServices,
  backlog: SeedItemReader,
): ProgrammaticRunner {
  const { databaseService, dispatchFacade, configManager, shell, logger } = services;
  const db = makeDatabaseLike(databaseService);
  // The seed block, the fan-out driver and the monitor sinks all get this same store, so what one
  // of them writes about a lane is what the others read.
  const lanes = SprintLaneStore.getInstance();
  const humanSteps = HumanStepManager.getInstance();
  const stepResults = new StepResultStore(db);
  // Three kinds of finding share this one function further down; what tells them apart has to be
  // in the card itself.
  const fileCard = (runId: string, card: RunCard) => fileRunCard(db, runId, card);
  return new DefaultProgrammaticRunner({
    ...{ db, logger, spawner: dispatchFacade },
    reporter: {
      // Goes through the same function that the executor's own step recording uses, so steps of
      // both kinds of run are reported in one way.
      report: (runId, stepId, status) => buildStepTransitionEvent(runId, stepId, status, db, logger),
    },
    stepResultRecorder: (runId, report) => stepResults.record({ runId, ...report }),
    // The result of the deletion is dropped, so the runner learns nothing from it about how many
    // results went.
    forgetStepResults: (runId, stepIds) => void stepResults.deleteForSteps(runId, stepIds),

    gate: buildReviewQueueHumanGate(logger),
    blockingGate: buildBlockingItemsGate(logger),
    systemicGate: buildSystemicPauseGate({
      events: reviewItemChangeEvents,
      channelFor: reviewItemProjectChannel,
      logger,
      // A wait can be checked again when the computer wakes from sleep, since the app's resume
      // event is passed on to the gate.
      onWake: (listener) => shell.app.on('resume', listener),
    }),
    // Wrapped in arrow functions, here and below, so that the methods keep their manager as `this`
    // when the runner calls them.
    clearPendingGateItems: (runId) => humanSteps.clearPendingGateItems(runId),
    maybeResumeRun: (runId) => humanSteps.maybeResumeRun(runId),
    readAdversarialReview: (runId, bound) => readAdversarialReviewMarkdown(db, runId, bound),

    resolveAgents: createRunEffectiveAgentsResolver(db, logger),
    // The default mode is passed as a function and so is read from the settings only if the
    // resolver asks for it, not when the runner is composed.
    resolvePermissionMode: (runId) =>
      resolveRunAgentPermissionMode(db, runId, () => configManager.getDefaultAgentPermissionMode()),
    seedTasksProvider: (batchId) => buildSeedTasksBlock(batchId, lanes, backlog, logger),
    // One driver per batch. The probes are spread last, so they would win over a driver member of
    // the same name; they look at the worktree, while the driver works on the database and the
    // lanes.
    fanOutDriverFactory: ({ batchId, worktreePath }) => ({
      ...createSprintFanOutDriver({ db, lanes, logger }, batchId),
      ...createLaneProbes(worktreePath, () => [], readingEnv),
    }),
    createLaneBuildSlots: (worktreePath) => createLaneBuildSlots(worktreePath, logger),
    createEnvironmentActions,

    monitorFactory: createMonitorFactory(services),
    // Tasks are found by their own id alone; the run id is accepted to fit the signature and then
    // ignored.
    readLaneTask: (_runId, taskId) => readLaneTask(db, taskId),
    ...monitorSinks(db, lanes, logger),
    fileRunScopedFinding: fileCard,
    fileVerificationSkippedFinding: fileCard,
    fileBuildBreakFinding: fileCard,
    // Read anew for whichever run asks, from the stamp stored with it.
    resolveVerificationPosture: (runId) => postureOf(db, runId),
    fakeSystemicStepIds: isPackaged() ? [] : process.env.HALVORAN_FAKE_SYSTEMIC_STEP?.split(','),
  });
}

function createLaneBuildSlots(worktreePath: string, logger: LoggerLike): LaneBuildSlots {
  return new LaneBuildSlots(worktreePath, {
    // Only null counts as failure. Any other answer, even one that lists nothing, becomes true.
    ensureExcluded: async (directory, lines) =>
      (await ensureGitExcludeEntries(directory, lines, { logger, label: '[LaneBuildSlots]' })) !== null,
    // Git is run in the same directory that is being checked, and its exit code is handed back for
    // the verdict.
    verifyIgnored: (directory, root) =>
      verifyLaneBuildSlotsIgnored(directory, root, (args) => runGitExit(directory, args)),
    // With `recursive`, missing parents are created and a directory that already exists is no
    // error, so the call can be repeated.
    mkdirp: (directory) => mkdir(directory, { recursive: true }),
  });
}

/** A run that wants its results looked at is told that nobody can do that yet. */
function postureOf(db: DatabaseLike, runId: string): VerificationPosture {
  // A run without a stamp and one with the option off both come out as 'available'; only a run
  // that asked for verification gets the reason text.
  return readVerificationRunStamp(db, runId)?.verifyEnabled
    ? { kind: 'unavailable', reason: 'this version of Halvoran cannot look at results by itself' }
    : { kind: 'available' };
}
