/*
 * Works out where a run stands by laying three sources over its definition: the reported
 * transitions, the gates that a person refused, and the stored step results. The transitions are
 * replayed into a map, and then every planned step gets one status. A step at work comes first,
 * then a stored outcome, then a refusal, then the last report, and `pending` when there is none.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { flattenStepIds, flattenSteps, isHumanGate } from '../../../../shared/types/workflows';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { TERMINAL_RUN_STATUSES } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { selectRejectedSteps } from '../inbox/questionTable';
import type { StepOutcome, StepStatus } from '../programmatic';
import { selectRun } from '../workflowStore';
import { RunNotFoundError, requireRunDefinition } from './runStepModels';
import { StepResultStore } from './stepResultStore';

/** Where a run stands, step by step. */
export interface RunPhaseState {
  runId: string;
  status: RunStatus;
  currentStepId: string | null;
  stepStates: {
    stepId: string;
    phaseId: string;
    status: StepOutcome | StepStatus | 'pending';
    /** What went wrong, or why the step was left out. */
    error?: string;
  }[];
}

/**
 * Sorted by id because the replay lets a later report overwrite an earlier one.
 */
const transitions = statement<[runId: string], { stepId: string; status: StepStatus }>(`
  SELECT payload_json ->> '$.stepId' AS stepId, payload_json ->> '$.status' AS status
  FROM raw_events WHERE run_id = ? AND event_type = 'step_transition' ORDER BY id`);

/**
 * The states follow the order of the definition; `hasRunFinished` relies on that when it reads the
 * last one.
 */
export function selectRunPhaseState(db: DatabaseLike, runId: string): RunPhaseState {
  const run = selectRun(db, runId);
  if (!run) throw new RunNotFoundError(runId);
  const { status, current_step_id: currentStepId } = run;
  const definition = requireRunDefinition(db, runId);
  const order = flattenStepIds(definition);
  const reported = new Map<string, StepStatus>();
  for (const { stepId, status: told } of transitions(db).all(runId)) {
    // With steps a, b, c, the reports a done, b done, a running leave only a in the map, so b no
    // longer counts as reported.
    reported.set(stepId, told);
    // Whoever goes back to a step does those after it again.
    if (told === 'running')
      for (const later of order.slice(order.indexOf(stepId) + 1)) reported.delete(later);
  }
  const refused = selectRejectedSteps(db, runId);
  const results = new Map(new StepResultStore(db).listByRun(runId).map((row) => [row.stepId, row]));
  const isLive = !TERMINAL_RUN_STATUSES.some((terminal) => terminal === status);
  // Asked before the stored result, so that an outcome from an earlier pass cannot hide a step
  // that is being done again.
  const isAtWork = (stepId: string) =>
    isLive && stepId === currentStepId && reported.get(stepId) === 'running';
  return {
    runId,
    status,
    currentStepId,
    stepStates: definition.phases.flatMap((phase) =>
      flattenSteps({ ...definition, phases: [phase] }).map((planned) => {
        const stepId = planned.id;
        const step = { stepId, phaseId: phase.id };
        if (isAtWork(stepId)) return { ...step, status: 'running' as const };
        const result = results.get(stepId);
        const told = reported.get(stepId) ?? 'pending';
        // A refusal shows only at a human gate whose last report is `done`, so it disappears once
        // the gate runs again.
        const isRejected = told === 'done' && isHumanGate(planned) && refused.includes(stepId);
        const status = result?.outcome ?? (isRejected ? 'rejected' : told);
        return { ...step, status, ...(result?.error && { error: result.error }) };
      }),
    ),
  };
}
