import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import type { RunStatus } from '../../../shared/workflows/runStateMachine';
import { statement } from '../database/statement';
import { selectIdeaAttachments, selectTaskById } from '../orchestrator/backlogReadModel';
import { maybeResumeRun } from '../orchestrator/inbox/gateRunStatus';
import type { LifecycleTransitions } from '../orchestrator/runExecutor';
import type { SeedItem } from '../orchestrator/runs/seedTasksBlock';
import {
  announceRun,
  transitionRunningToAwaitingReview,
  transitionToCanceled,
  transitionToFailed,
  transitionToRunning,
} from '../orchestrator/runs/transitions';
import type { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import { isFailureNotice } from '../services/panels/ai/turnAcceptance';
import type { SubstrateDispatchFacade } from '../services/substrateDispatchFacade';
import { errorMessage } from '../utils/errorMessage';

type StepStatus = 'running' | 'done' | 'skipped' | 'failed';

export interface RunExecutorSeamsDeps {
  db: DatabaseLike;
  backlog: Pick<TaskChangeRouter, 'deleteRunCreatedEntities'>;
  /** The step that a message about the whole run is about; null where the flow begins at none we know. */
  resolveRunLevelStepId: (currentStepId: string | null, workflowName: string) => string | null;
  recordStep: (runId: string, stepId: string, status: StepStatus) => unknown;
  logger: LoggerLike;
}

const runOf = statement<
  [runId: string],
  { projectId: number | null; workflowName: string; currentStepId: string | null }
>(`
  SELECT runs.project_id AS projectId, workflows.name AS workflowName, runs.current_step_id AS currentStepId
  FROM workflow_runs runs JOIN workflows ON workflows.id = runs.workflow_id
  WHERE runs.id = ?`);

/** What the run executor asks of the rest of the program. */
export function makeRunExecutorSeams(deps: RunExecutorSeamsDeps) {
  const { db, backlog, logger } = deps;
  /** What the run had drafted for a plan that nobody has approved belongs to nobody now. */
  const sweepDrafts = async (runId: string) => {
    const projectId = runOf(db).get(runId)?.projectId;
    if (typeof projectId === 'number') await backlog.deleteRunCreatedEntities(projectId, runId);
  };
  return {
    lifecycleTransitions: {
      running: (runId) => announceRun(db, transitionToRunning(db, { runId })),
      restAwaitingReview: (runId) => announceRun(db, transitionRunningToAwaitingReview(db, { runId })),
      resumed: (runId) => void maybeResumeRun(db, runId),
      canceled: (runId) => announceRun(db, transitionToCanceled(db, { runId })),
      failed(runId: string, fromStatus: RunStatus, message: string): void {
        announceRun(db, transitionToFailed(db, { runId, fromStatus, errorMessage: message }));
        sweepDrafts(runId).catch((error: unknown) => {
          const context = { runId, error: errorMessage(error) };
          logger.error('[Main] failed-seam pending-draft sweep rejected', context);
        });
      },
    } satisfies LifecycleTransitions,
    stepTransitionEmitter: {
      /** A run that is driven anew keeps its step, so that its timeline does not begin again. */
      emit(runId: string, status: StepStatus): void {
        const run = runOf(db).get(runId);
        const stepId = run && deps.resolveRunLevelStepId(run.currentStepId, run.workflowName);
        if (stepId) deps.recordStep(runId, stepId, status);
      },
    },
    ideaBodyReader: {
      read(id: string): SeedItem | null {
        const item = selectTaskById(db, id);
        if (!item) return null;
        const { type, title, summary, body, scope, ref } = item;
        const attachments =
          type === 'idea' ? selectIdeaAttachments(db, id).map(({ name, path }) => ({ name, path })) : null;
        return { type, title, summary, body, scope, ref, attachments };
      },
    },
  };
}

export interface TurnStartWaiter {
  /** Fulfils at most once, and never rejects. */
  started: Promise<void>;
  cancel: () => void;
}

/** The first of them tells that a turn has begun. Codex names no process: it speaks, or its terminal does. */
const SIGNS_OF_LIFE = ['spawned', 'output', 'turn-start'] as const;

/** Tells when the next turn of a run has begun. Cancel it when none begins, as where no agent can be started. */
export function awaitTurnStart(
  facade: Pick<SubstrateDispatchFacade, 'on' | 'off'>,
  runId: string,
): TurnStartWaiter {
  let cancel = () => {};
  const started = new Promise<void>((resolve) => {
    const listener = (event: { panelId: string }) => {
      if (event.panelId !== runId || isFailureNotice(event)) return; // a run is the panel of its own agents
      cancel();
      resolve();
    };
    cancel = () => {
      for (const name of SIGNS_OF_LIFE) facade.off(name, listener);
    };
    for (const name of SIGNS_OF_LIFE) facade.on(name, listener);
  });
  return { started, cancel };
}
