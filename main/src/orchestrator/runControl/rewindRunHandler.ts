/*
 * Takes a programmatic run back to an earlier step and drives it on from there. planRewind
 * decides, without writing anything, which steps are repeated and which finished fan-out steps are
 * kept. The handler then stops what is at work, writes status, position, lanes, step results and
 * answers in one transaction, and hands the target step to the executor. describeRewind turns the
 * result into a sentence for a person.
 */
import type { NoOp, NoOpReason } from '../../../../shared/types/noOp';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import type { WorkflowStep } from '../../../../shared/types/workflows';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { forgetAnswersAtSteps } from '../inbox/questionTable';
import type { RunExecutor } from '../runExecutor';
import { redrive } from '../runs/runQueueDiscipline';
import type { StepResultStore } from '../runs/stepResultStore';
import { announceRun, moveRun, readRunStatus } from '../runs/transitions';
import { readRunDefinition } from '../specHash';
import type { SprintLaneStore } from '../sprintLaneStore';
import { selectRun } from '../workflowStore';
import { type StopRunDeps, stopAgents, writeAfterStop } from './stopRun';
import type { WakeRunDeps } from './wakeRun';

/** Whoever offers to rewind a run asks this list first. */
export const REWINDABLE_STATUSES: readonly RunStatus[] = ['running', 'awaiting_review', 'failed', 'paused'];

export interface RewindRunDeps extends StopRunDeps {
  runExecutor: Pick<
    RunExecutor,
    | 'hasActiveExecution'
    | 'requestProgrammaticCancel'
    | 'setPendingResumeStep'
    | 'setPendingCompletedSteps'
    | 'execute'
  >;
  stepResults: Pick<StepResultStore, 'record' | 'completedStepIds' | 'deleteForSteps'>;
  lanes: Pick<SprintLaneStore, 'countRedispatchableLanes' | 'resetFailedLanes' | 'reopenBatch'>;
  clearPendingGateItems: (runId: string) => unknown;
  logger: WakeRunDeps['logger'];
}

type Refusal =
  | 'not_found'
  | 'not_programmatic'
  | 'not_rewindable'
  | 'unknown_step'
  | 'target_not_prior'
  | 'fanout_settled'
  | 'race';

export type RewindRunResult =
  | {
      delivered: true;
      stepId: string;
      /** Something was at work and was stopped first. */
      abortedLiveWalk: boolean;
      /** All tasks of the sprint are done, so that step is not repeated. */
      fanOutKeptSettled: boolean;
    }
  | NoOp<Refusal>;

/**
 * Carries its phase along because a step result is recorded with both ids.
 */
interface TimelineStep extends WorkflowStep {
  phaseId: string;
}

/**
 * Divides the steps from the target to the end of the timeline: each is either repeated or kept,
 * never both.
 */
interface RewindPlan {
  /** What is done anew. */
  repeated: string[];
  /**
   * Fan-out steps of a sprint that has no lane left to dispatch. They are recorded as done instead
   * of run again. Empty for a run without a batch.
   */
  kept: TimelineStep[];
  /**
   * Never true together with a kept step, since lanes are reset only where some can still be
   * dispatched or there is no batch.
   */
  resetsLanes: boolean;
}

/** Takes a run back to an earlier step of the graph that it froze, and goes on from there. */
export async function rewindRunHandler(
  runId: string,
  stepId: string,
  deps: RewindRunDeps,
): Promise<RewindRunResult> {
  const { db, runExecutor, stepResults, lanes } = deps;
  const run = selectRun(db, runId);
  const plan = planRewind(run, stepId, deps);
  // A missing run already makes the plan 'not_found', so testing the run here only narrows its
  // type for the code below.
  if (!run || typeof plan === 'string') return { noOp: true, reason: plan as Refusal };

  // Read before anything is stopped, because the result has to report it at the end.
  const abortedLiveWalk = runExecutor.hasActiveExecution(runId);
  if (abortedLiveWalk) {
    runExecutor.requestProgrammaticCancel(runId); // first, or the walk would start the next agent
    await stopAgents(runId, deps, 'rewindRun');
  } else {
    deps.clearPendingApprovalsForRun(runId);
    deps.clearPendingQuestionsForRun(runId);
  }
  await deps.clearPendingGateItems(runId);
  // Remembered from the first reading, as the status in the table may change during the awaits
  // above.
  const wasPaused = run.status === 'paused';
  // Somebody else has let it go on meanwhile. What they were promised is not stopped again.
  if (wasPaused && readRunStatus(db, runId) !== 'paused') return { noOp: true, reason: 'race' };

  const { repeated, kept, resetsLanes } = plan;
  // Status, lanes, step results and answers change together or not at all, so a run is not left at
  // the target step with the old results of the steps after it.
  const rewind = db.transaction((alsoFrom: readonly RunStatus[]) => {
    // A paused run may leave only 'paused'. If it is resumed after the check above, this write
    // finds 'running', moves nothing and ends as a race. Any other run may have gone from one
    // listed state to another while its agents were stopping, so the whole list is accepted for
    // it.
    const from = [...(wasPaused ? (['paused'] as const) : REWINDABLE_STATUSES), ...alsoFrom];
    const columns = { current_step_id: stepId };
    const move = moveRun(db, runId, { from, to: 'starting', isRevival: true, columns });
    if (!move) return null; // before anything else is written
    if (run.batch_id && resetsLanes) lanes.resetFailedLanes(run.batch_id, { alsoAtWork: true });
    if (run.batch_id) lanes.reopenBatch(run.batch_id); // a failed sprint could not end any more
    const summary = 'materialized at rewind: every sprint lane already integrated';
    for (const { id, phaseId } of kept) {
      stepResults.record({ runId, stepId: id, phaseId, outcome: 'done', attempts: 1, summary });
    }
    stepResults.deleteForSteps(runId, repeated);
    forgetAnswersAtSteps(db, runId, repeated);
    return move;
  });
  const move = await writeAfterStop(runId, deps, 'rewindRun', rewind);
  if (!move) return { noOp: true, reason: 'race' };
  announceRun(db, move);

  const stage = () => {
    runExecutor.setPendingResumeStep(runId, stepId);
    // Read after the transaction, so the steps just recorded as done count as completed and the
    // repeated ones, whose results were deleted, do not.
    runExecutor.setPendingCompletedSteps(runId, stepResults.completedStepIds(runId));
  };
  const failureText = '[rewindRun] execute() rejected after rewind flip';
  void redrive(runId, stage, { ...deps, failureText });
  return { delivered: true, stepId, abortedLiveWalk, fanOutKeptSettled: kept.length > 0 };
}

/** The refusal tells whoever offers to rewind a run why that would not do. */
export function planRewind(
  run: WorkflowRunRow | null,
  stepId: string,
  { db, lanes }: Pick<RewindRunDeps, 'db' | 'lanes'>,
): RewindPlan | Refusal {
  if (!run) return 'not_found';
  if (run.execution_model !== 'programmatic') return 'not_programmatic';
  if (!REWINDABLE_STATUSES.includes(run.status)) return 'not_rewindable';

  // Phases and their steps are laid out in one row, which makes "earlier" a comparison of two
  // indexes. A run without a definition gives an empty row, and then every target is an unknown
  // step.
  const timeline = (readRunDefinition(db, run.id)?.phases ?? []).flatMap(({ id: phaseId, steps }) =>
    steps.map((step): TimelineStep => ({ ...step, phaseId })),
  );
  const target = timeline.findIndex(({ id }) => id === stepId);
  const current = timeline.findIndex(({ id }) => id === run.current_step_id);
  if (target < 0) return 'unknown_step';
  // With the run at index 2, targets 0 to 2 pass and 3 is refused, so the current step itself can
  // be repeated. A position that is not in the timeline gives -1, and then no target counts as
  // being ahead.
  if (current >= 0 && target > current) return 'target_not_prior';

  const slice = timeline.slice(target);
  // Take the steps plan, sprint (fan-out) and report, with plan as the target. With no lane to
  // dispatch, plan and report are repeated and sprint is kept. With two such lanes all three are
  // repeated and the lanes are reset.
  const isSettled = run.batch_id !== null && lanes.countRedispatchableLanes(run.batch_id) === 0;
  const kept = isSettled ? slice.filter(({ fanOut }) => fanOut) : [];
  if (kept.some(({ id }) => id === stepId)) return 'fanout_settled';
  return {
    repeated: slice.filter((step) => !kept.includes(step)).map(({ id }) => id),
    kept,
    resetsLanes: !isSettled && slice.some(({ fanOut }) => fanOut),
  };
}

/**
 * Fixed texts only. The one for an unknown step names the step and is therefore built in
 * describeRewind, and a reason without a text here gets a general sentence with its code.
 */
const REFUSALS: Partial<Record<NoOpReason, string>> = {
  not_found: 'Run not found.',
  not_programmatic: 'Only programmatic runs can be rewound.',
  not_rewindable: "The run isn't in a rewindable state — it must be running, resting, failed, or paused.",
  target_not_prior:
    "That step is ahead of the run's current position — rewind only goes backward. To jump forward, skip the steps in between instead.",
  fanout_settled:
    'Every sprint task in this run is already integrated — nothing would re-run at that fan-out step. Rewind to an earlier step instead, or add a task first.',
  race: 'The run changed state mid-rewind — try again.',
};

/** How the supervisor of a run tells a person about it. */
export function describeRewind(stepId: string, result: RewindRunResult): string {
  if ('noOp' in result) {
    if (result.reason === 'unknown_step') {
      return `Step '${stepId}' is not one of this workflow's timeline steps — rewind targets the run's own steps, not a sprint task's inner steps.`;
    }
    return REFUSALS[result.reason] ?? `Rewind refused (${result.reason}).`;
  }
  // A flag that is false leaves false in the list, which the filter drops, so the sentences that
  // remain are joined without gaps.
  return [
    `Rewound the run to step '${result.stepId}' — re-running from there now.`,
    result.abortedLiveWalk && 'Stopped the in-flight work first.',
    result.fanOutKeptSettled &&
      'Already-integrated sprint work stays settled — only the surrounding steps re-run.',
  ]
    .filter(Boolean)
    .join(' ');
}
