/** What becomes of the runs that the last process left in the middle of their work. Nothing is shown or driven yet. */
import { existsSync } from 'node:fs';
import type { CliSubstrate, ExecutionModel } from '../../../../shared/types/executionModel';
import type { DatabaseLike } from '../../../../shared/types/seams';
import {
  flattenStepIds,
  QUICK_WORKFLOW_NAME,
  resolveWorkflowDefinition,
} from '../../../../shared/types/workflows';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { AgentInvocationStore } from '../agentInvocationStore';
import { decideApproval, pendingApprovalsOfRun } from '../inbox/approvalTable';
import { resolvePermissionReviewItem } from '../reviewItemListing';
import type { RunQueueRegistry } from '../runQueueRegistry';
import { resolveRunFrozenSpec } from '../specHash';
import { StepResultStore } from './stepResultStore';
import { moveRun } from './transitions';

/** Agents throw conversations away that nobody has touched for long. */
export const STALE_RESUMABLE_RECOVERY_DAYS = 7;

/** Stands in `error_message` of runs that were cut off by the end of the program. */
const CUT_OFF = 'app_restart';

/** A run whose steps we lead, and where its walk goes on. */
export interface WalkToResume {
  id: string;
  currentStepId: string | null;
  completedStepIds: string[];
}

export interface RecoveredRuns {
  /** How many were given up, by the status they had. */
  runningRecovered: number;
  startingRecovered: number;
  approvalsCanceled: number;
  programmaticToResume: WalkToResume[];
  orchestratedToResume: string[];
}

interface Orphan {
  id: string;
  status: RunStatus;
  outcome: string | null;
  substrate: CliSubstrate;
  executionModel: ExecutionModel;
  worktreePath: string | null;
  currentStepId: string | null;
  experimentId: string | null;
  workflow: string | null;
  isFresh: 0 | 1;
}

const ORPHANS = `
  SELECT run.id, run.status, run.outcome, run.substrate, run.execution_model AS executionModel,
    run.worktree_path AS worktreePath, run.current_step_id AS currentStepId,
    run.experiment_id AS experimentId, workflows.name AS workflow,
    julianday(run.updated_at) >= julianday('now', '-${STALE_RESUMABLE_RECOVERY_DAYS} days') AS isFresh
  FROM workflow_runs run LEFT JOIN workflows ON workflows.id = run.workflow_id`;

const runsAtWork = statement<[], Orphan>(`${ORPHANS} WHERE run.status IN ('starting', 'running')`);

/** Runs that this process drives already are left alone. */
export function recoverActiveStateOrphans(
  db: DatabaseLike,
  runQueues: Pick<RunQueueRegistry, 'has'>,
): RecoveredRuns {
  const recovered: RecoveredRuns = {
    runningRecovered: 0,
    startingRecovered: 0,
    approvalsCanceled: 0,
    programmaticToResume: [],
    orchestratedToResume: [],
  };
  for (const run of runsAtWork(db).all()) {
    const fate = runQueues.has(run.id) ? 'leave' : judgeOrphan(db, run);
    if (fate === 'walk') recovered.programmaticToResume.push(whereWalkStands(db, run));
    if (fate === 'resume' && moveRun(db, run.id, { from: run.status, to: 'starting', isRevival: true })) {
      recovered.orchestratedToResume.push(run.id);
    }
    if (fate === 'giveUp' && giveUp(db, run)) {
      recovered[run.status === 'running' ? 'runningRecovered' : 'startingRecovered'] += 1;
      recovered.approvalsCanceled += timeOutApprovals(db, run.id);
    }
  }
  return recovered;
}

function judgeOrphan(db: DatabaseLike, run: Orphan): 'leave' | 'walk' | 'resume' | 'giveUp' {
  // A chat has no prompt to go on with: its next message revives it. An experiment would take that for its result.
  if (run.workflow === QUICK_WORKFLOW_NAME) return run.experimentId ? 'leave' : 'giveUp';
  if (run.executionModel === 'programmatic') return 'walk';
  const isThere = run.worktreePath && existsSync(run.worktreePath);
  if (run.substrate !== 'sdk' || !run.isFresh || !isThere) return 'giveUp';
  const target = new AgentInvocationStore(db).getLatestTopLevelResumeTarget(run.id);
  return target?.provider === 'claude' ? 'resume' : 'giveUp';
}

function giveUp(db: DatabaseLike, { id, outcome }: Orphan): boolean {
  const columns = { error_message: CUT_OFF, outcome: outcome ?? 'interrupted' };
  return moveRun(db, id, { from: ['starting', 'running'], to: 'failed', columns }) !== null;
}

function timeOutApprovals(db: DatabaseLike, runId: string): number {
  const now = new Date().toISOString();
  const approvals = pendingApprovalsOfRun(db, runId);
  for (const { id } of approvals) {
    decideApproval(db, id, 'timed_out', 'system', now);
    resolvePermissionReviewItem(db, id, 'system', CUT_OFF, now, runId);
  }
  return approvals.length;
}

const runsAtGates = statement<[], Orphan>(`
  ${ORPHANS} WHERE run.status IN ('awaiting_review', 'awaiting_input') AND run.execution_model = 'programmatic'`);

/** Runs whose walk waited for a person: it has to stand there again, or nobody would hear the answer. */
export function listParkedProgrammaticRuns(
  db: DatabaseLike,
  runQueues: Pick<RunQueueRegistry, 'has'>,
): WalkToResume[] {
  return runsAtGates(db)
    .all()
    .filter(({ id }) => !runQueues.has(id) && !hasWalkEnded(db, id))
    .map((run) => {
      // While a run waits for an answer, every tool call that needs leave is refused.
      moveRun(db, run.id, { from: 'awaiting_input', to: 'running' });
      return whereWalkStands(db, run);
    });
}

/** Whether the run rests because there is nothing more to do, or because a person has ended it. */
function hasWalkEnded(db: DatabaseLike, runId: string): boolean {
  const outcomes = new Map(new StepResultStore(db).listByRun(runId).map((row) => [row.stepId, row.outcome]));
  return (
    [...outcomes.values()].includes('rejected') ||
    stepsOfRun(db, runId).every((stepId) => outcomes.has(stepId))
  );
}

/** Whether it went through all of its steps. It rests then, as somebody may still send it back. */
export function hasWalkFinished(db: DatabaseLike, runId: string): boolean {
  const completed = new StepResultStore(db).completedStepIds(runId);
  const stepIds = stepsOfRun(db, runId);
  return stepIds.length > 0 && stepIds.every((stepId) => completed.includes(stepId));
}

function stepsOfRun(db: DatabaseLike, runId: string): string[] {
  const spec = resolveRunFrozenSpec(db, runId);
  return flattenStepIds(spec && resolveWorkflowDefinition(spec.workflowName, spec.specJson));
}

function whereWalkStands(db: DatabaseLike, { id, currentStepId }: Orphan): WalkToResume {
  return { id, currentStepId, completedStepIds: new StepResultStore(db).completedStepIds(id) };
}

const outcomeOfFailed = statement<[]>(`
  UPDATE workflow_runs SET outcome = 'failed', updated_at = CURRENT_TIMESTAMP
  WHERE status = 'failed' AND outcome IS NULL AND error_message IS NOT '${CUT_OFF}'`);
const outcomeOfCanceled = statement<[]>(`
  UPDATE workflow_runs SET outcome = 'canceled', updated_at = CURRENT_TIMESTAMP
  WHERE status = 'canceled' AND outcome IS NULL`);
const outcomeOfInterrupted = statement<[]>(`
  UPDATE workflow_runs SET outcome = 'interrupted'
  WHERE status = 'failed' AND outcome IS NULL AND error_message = '${CUT_OFF}'`);

/** For runs that ended without anybody writing down what they came to. */
export function backfillTerminalOutcomes(db: DatabaseLike): {
  failedBackfilled: number;
  canceledBackfilled: number;
} {
  return db.transaction(() => ({
    failedBackfilled: outcomeOfFailed(db).run().changes,
    canceledBackfilled: outcomeOfCanceled(db).run().changes,
  }))();
}

export function backfillInterruptedOutcomes(db: DatabaseLike): number {
  return outcomeOfInterrupted(db).run().changes;
}
