/*
 * Gives each run a supervisor session that people can talk to and that can act on the run. The
 * factory combines a history reader, the supervisor queries and a table of actions bound to one
 * run id. Each action calls the run executor, the run control, the backlog or the review items,
 * and turns the result into a message with an ok flag. A refusal thus comes back as text for the
 * chat, while an unexpected error still rejects the action's promise.
 */
import type { NoOp } from '../../../shared/types/noOp';
import type { DatabaseLike } from '../../../shared/types/seams';
import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import {
  findPendingSystemicPause,
  resolveSystemicPauseItem,
} from '../orchestrator/gates/systemicPauseGateWiring';
import type { ActionOutcome, MonitorActions } from '../orchestrator/programmatic/monitor/chatActions';
import type { MonitorContext } from '../orchestrator/programmatic/monitor/chatPrompts';
import { createHistoryReader } from '../orchestrator/programmatic/monitor/historyReader';
import { MonitorRegistry } from '../orchestrator/programmatic/monitor/monitorRegistry';
import { createMonitorLookup } from '../orchestrator/programmatic/monitor/monitorRehydration';
import {
  DefaultMonitorSession,
  type MonitorSession,
} from '../orchestrator/programmatic/monitor/monitorSession';
import { resolveReviewItem } from '../orchestrator/resolveReviewItemHandler';
import { ReviewItemRouter } from '../orchestrator/reviewItemRouter';
import { setMonitorRehydrator } from '../orchestrator/rpc/routers/monitor';
import { buildResolveDeps } from '../orchestrator/rpc/routers/reviewItems';
import type { RunControl } from '../orchestrator/rpc/routers/runs';
import { describeRewind } from '../orchestrator/runControl/rewindRunHandler';
import type { RunExecutor } from '../orchestrator/runExecutor';
import { readRunDefinition } from '../orchestrator/specHash';
import { SprintLaneStore } from '../orchestrator/sprintLaneStore';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import {
  addTaskToRun,
  describeTaskFailure,
  editRunTask,
  removeTaskFromRun,
  type TaskMutationResult,
} from '../orchestrator/taskMutationHandler';
import { selectRun } from '../orchestrator/workflowStore';
import { errorMessage } from '../utils/errorMessage';
import { createSupervisorQueries } from './supervisorQueries';

/** Lets people talk to the supervisor of a run, also after a restart. */
export function composeMonitors(services: AppServices): void {
  // Without an executor and a run control no rehydrator is set, so this has to run after both have
  // been put on the services.
  if (!services.runExecutor || !services.runControl) return;
  setMonitorRehydrator(
    createMonitorLookup(makeDatabaseLike(services.databaseService), createMonitorFactory(services)),
  );
}

/** Finds or makes the supervisor of a run. What it acts with is looked up only then: the services may be younger. */
export function createMonitorFactory(services: AppServices): (ctx: MonitorContext) => MonitorSession {
  const { databaseService, logger } = services;
  const db = makeDatabaseLike(databaseService);
  // Built once for each factory and shared by the sessions it makes. The lane store is fetched
  // right here, unlike the executor and the run control, so it must stand before the factory is
  // made.
  const shared = {
    history: createHistoryReader(db, SprintLaneStore.getInstance(), logger),
    ...createSupervisorQueries(services),
    logger,
  };
  return (ctx) =>
    MonitorRegistry.getInstance().getOrCreate(ctx.runId, () => {
      // Read when the session is made. If either is missing, the spread below adds nothing and the
      // session has no `actions`; it can still talk.
      const { runExecutor, runControl } = services;
      return new DefaultMonitorSession({
        ...{ ...shared, ctx },
        // Looks up the executor for each event. If there is none, the optional chain skips both
        // calls and the event is dropped.
        injectEvent: (event) => services.runExecutor?.ensureProgInjectEvent(ctx.runId)(event),
        ...(runExecutor &&
          runControl && { actions: actionsOf(ctx.runId, { db, runExecutor, runControl, logger }) }),
      });
    });
}

/**
 * Here the executor and run control are required, though optional on the services. The factory
 * checks for both before it builds the actions.
 */
interface ActionDeps extends Pick<AppServices, 'logger'> {
  db: DatabaseLike;
  runExecutor: RunExecutor;
  runControl: RunControl;
}

const done = (message: string): ActionOutcome => ({ ok: true, message });
const refused = (message: string): ActionOutcome => ({ ok: false, message });

/**
 * Binds the actions to one run, so the supervisor can name steps, tasks and review items but never
 * another run.
 */
function actionsOf(runId: string, deps: ActionDeps): MonitorActions {
  const { db, runExecutor, runControl, logger } = deps;
  const backlog = TaskChangeRouter.getInstance();
  // The backlog methods are handed over on their own, so they are bound; otherwise they would lose
  // their `this`.
  const taskDeps = {
    db,
    applyTaskChange: backlog.applyChange.bind(backlog),
    applyTaskDelete: backlog.applyDelete.bind(backlog),
    laneStore: SprintLaneStore.getInstance(),
    logger,
  };
  // Takes a task change already under way and waits for it. Success keeps its own message, while a
  // failure is put into words by `describeTaskFailure`.
  const told = async (change: Promise<TaskMutationResult>) => {
    const result = await change;
    return result.ok ? done(result.message) : refused(describeTaskFailure(result));
  };
  // Checks the step before acting: `act` runs only when there is no refusal, so an unknown step id
  // never reaches the executor. `act` returns the text for the person.
  const ofStep = async (stepId: string, act: () => string) => {
    const refusal = refuseStep(db, runId, stepId);
    return refusal ? refused(refusal) : done(act());
  };
  return {
    retryStep: (stepId) => retryStep(runId, stepId, deps),
    async switchToOrchestrated(reason) {
      // The answer either carries a `noOp` member, with the reason why nothing was done, or means
      // success. Retry and both rewinds are read the same way.
      const answer = await runControl.handOver(runId, reason);
      if ('noOp' in answer) return refused(refusalText(HANDOVER_REFUSALS, answer, 'Handover'));
      return done(
        'Handing the run over to an interactive agent — it will address your request and continue the remaining workflow steps in this chat.',
      );
    },
    addTask: (input) => told(addTaskToRun(runId, input, taskDeps)),
    removeTask: (input) => told(removeTaskFromRun(runId, input, taskDeps)),
    editTask: (input) => told(editRunTask(runId, input, taskDeps)),
    // Only notes the wish with the executor. The check does not ask whether the step has already
    // run, so the message says that the skip may have no effect.
    skipStep: ({ stepId }) =>
      ofStep(stepId, () => {
        runExecutor.addUserSkip(runId, stepId);
        return `Step '${stepId}' will be skipped when the run reaches it (no effect if it has already run).`;
      }),
    unskipStep: ({ stepId }) =>
      ofStep(stepId, () => {
        runExecutor.removeUserSkip(runId, stepId);
        return `Cleared the pending skip on step '${stepId}'.`;
      }),
    steerStep: ({ stepId, guidance, taskRef }) =>
      ofStep(stepId, () => {
        // Guidance is stored by run and step; a task is only named in its text. With the task
        // 'T-3' and the guidance 'keep the port', the agent is told 'For T-3: keep the port'.
        runExecutor.setStepGuidance(runId, stepId, taskRef ? `For ${taskRef}: ${guidance}` : guidance);
        return `The agent of step '${stepId}' will be told when it begins.`;
      }),
    async rewindToStep({ stepId }) {
      const answer = await runControl.rewind(runId, stepId);
      // `describeRewind` words both outcomes, so only the ok flag depends on `noOp`.
      const message = describeRewind(stepId, answer);
      return 'noOp' in answer ? refused(message) : done(message);
    },
    async rewindLaneToStep({ taskRef, stepId }) {
      const answer = await runControl.rewindLane(runId, taskRef, stepId);
      if ('noOp' in answer) return refused(refusalText(laneRefusals(taskRef, stepId), answer, 'Lane rewind'));
      return done(`${taskRef} goes back to step '${stepId}'. The other tasks keep going.`);
    },
    async resolveReviewItem({ reviewItemId, outcome, resolution }) {
      // The project comes from the run's row, not from the supervisor. A run that has no row is
      // refused before anything is written.
      const projectId = selectRun(db, runId)?.project_id;
      if (projectId === undefined) return refused('Run not found.');
      const decision = { projectId, reviewItemId, outcome, resolution, surface: 'monitor' } as const;
      const answer = await resolveReviewItem(decision, buildResolveDeps(db));
      return answer.ok ? done(`Resolved the review item: ${outcome}.`) : refused(answer.message);
    },
    async fileNote({ title, body }) {
      const projectId = selectRun(db, runId)?.project_id;
      if (projectId === undefined) return refused('Run not found.');
      const note = { op: 'create', actor: 'monitor', kind: 'notification', title, body, runId } as const;
      // Awaited, so that the note is reported as filed only after the write has succeeded. If it
      // fails, the error goes to the caller.
      await ReviewItemRouter.getInstance().applyReviewItem(projectId, note);
      return done(`Filed the note "${title}".`);
    },
  };
}

/**
 * Tries an ordinary retry first. Without a step id the run control chooses the step, and its
 * answer names it. If the run is not retryable, it may be resting on a usage-limit pause;
 * resolving that pause then sets it going again. When neither works, the person hears why the
 * first retry was refused.
 */
async function retryStep(
  runId: string,
  stepId: string | undefined,
  { runControl, logger }: ActionDeps,
): Promise<ActionOutcome> {
  const answer = await runControl.retry(runId, stepId);
  if (!('noOp' in answer)) return done(`Retrying the run from step '${answer.stepId}'.`);
  if (answer.reason === 'not_retryable') {
    // Looking for the pause is an extra attempt. Should it throw, the error is logged and the
    // original refusal is still given.
    try {
      const pause = await findPendingSystemicPause(runId);
      // Any result other than 'resolved' falls through to the refusal, so success is not claimed
      // for a pause that this call did not resolve.
      if (pause && (await resolveSystemicPauseItem(pause, 'retry now (via monitor)')) === 'resolved') {
        return done('Resolved the usage-limit pause — the run is resuming from the interrupted step.');
      }
    } catch (error) {
      const context = { runId, error: errorMessage(error) };
      logger.warn('[Main] monitor retry_step pause-resolution fallback failed', context);
    }
  }
  return refused(refusalText(retryRefusals(stepId), answer, 'Retry'));
}

/** Undefined when the step is one of the graph that the run executes. */
function refuseStep(db: DatabaseLike, runId: string, stepId: string): string | undefined {
  const run = selectRun(db, runId);
  if (!run) return 'Run not found.';
  if (run.execution_model !== 'programmatic') return 'Only programmatic runs support step control.';
  // Reads the definition that belongs to this run, so the step is checked against the run's own
  // graph.
  const definition = readRunDefinition(db, runId);
  if (!definition) return "This run's workflow definition could not be resolved.";
  const steps = definition.phases.flatMap((phase) => phase.steps);
  // Steps inside a fan-out can be named as well. A step 'build' with the inner steps 'code' and
  // 'test' yields 'build', 'code' and 'test'.
  const ids = steps.flatMap((step) => [step.id, ...(step.fanOut?.inner.map(({ id }) => id) ?? [])]);
  return ids.includes(stepId) ? undefined : `Step '${stepId}' isn't part of this workflow.`;
}

/**
 * Partial, because each action words only some of the reasons; the keys are still checked against
 * the reasons that `NoOp` knows.
 */
type Refusals = Partial<Record<NoOp['reason'], string>>;

/**
 * A reason without its own text still gets an answer. `laneRefusals` has no entry for 'race', so
 * that reason would read 'Lane rewind refused (race).'
 */
function refusalText(refusals: Refusals, { reason }: NoOp, what: string): string {
  return refusals[reason] ?? `${what} refused (${reason}).`;
}

/**
 * A function, because one text quotes the step that was asked for. The default covers a retry that
 * names no step.
 */
const retryRefusals = (stepId = ''): Refusals => ({
  not_found: 'Run not found.',
  not_programmatic: 'Only programmatic runs support step retry.',
  not_retryable: "The run isn't in a retryable state — it must be failed or resting.",
  no_target_step: 'No failed step to retry — name the step id to re-run.',
  unknown_step: `Step '${stepId}' is not part of this workflow.`,
  race: 'The run changed state mid-retry — try again.',
});

/**
 * A constant is enough here, as no text depends on the call.
 */
const HANDOVER_REFUSALS: Refusals = {
  not_found: 'Run not found.',
  not_programmatic: 'This run is already running as an interactive agent.',
  not_switchable:
    "The run isn't in a state that can be handed over — it must be running, resting, or failed.",
  race: 'The run changed state mid-handover — try again.',
};

/**
 * Two of these concern the task's progress: an integrated task cannot go back, and a task can only
 * go back to a step it has already come to.
 */
const laneRefusals = (taskRef: string, stepId: string): Refusals => ({
  not_found: 'Run not found.',
  not_programmatic: 'Only programmatic runs can send a task back.',
  not_live: "The run isn't at work, so no task of it can be sent back.",
  no_batch: 'This run has no sprint.',
  no_chain: "This run's tasks have no steps of their own.",
  unknown_step: `Step '${stepId}' is not one of a task's steps.`,
  task_not_found: `No task matching '${taskRef}' in this sprint.`,
  integrated: `${taskRef} is integrated already.`,
  target_not_prior: `${taskRef} has not come to step '${stepId}' yet.`,
});
