/**
 * Some questions decide more than what their agent reads: whether a plan becomes work on the board, whether an idea
 * is designed first, which designs count. The run's current step tells which question it is, so an agent reports the step before
 * it asks.
 */
import type { QuestionAnswer } from '../../../shared/types/questions';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { APPROVE_PLAN_STEP_ID, runIsPlanGated } from '../../../shared/workflows/planGate';
import { statement } from '../database/statement';
import { type DesignSessionLaunchDeps, launchDesignSession } from './design/designSessionLaunch';
import { GateSideEffects } from './gateSideEffects';
import { isChosen, isRejection } from './inbox/questionAnswers';
import type { AnswerUnderWay } from './inbox/questionTable';
import { decidePlan } from './planDecision';
import { countPendingBlockingReviewItems } from './reviewItemListing';
import { listRunOwnedIdeaIds } from './runEntityOwnership';
import { announceRun, moveRun } from './runs/transitions';

export interface QuestionGateDeps {
  db: DatabaseLike;
  logger: LoggerLike;
  design?: DesignSessionLaunchDeps;
}

export const APPROVE_IDEA_STEP_ID = 'approve-idea';
/** The option as the planner's document presents it. */
export const DESIGN_MODE_OPTION = 'Approve → design mode';
/** For the planner its gate is the end; other flows go on to build what was planned. */
const FLOW_THAT_ENDS_WITH_ITS_PLAN = 'planner';

/** Where one agent leads the run, it asks these itself. */
const GATES_ASKED_AS_QUESTIONS = ['approve-design', 'approve-designs', 'approve-brief'];

interface AskingRun {
  projectId: number;
  stepId: string | null;
  steps: string | null;
  workflowName: string | null;
}

const askingRun = statement<[runId: string], AskingRun>(`
  SELECT run.project_id AS projectId, run.current_step_id AS stepId, run.steps_snapshot_json AS steps,
    workflows.name AS workflowName
  FROM workflow_runs run LEFT JOIN workflows ON workflows.id = run.workflow_id
  WHERE run.id = ?`);

/**
 * What the answer decides about a plan. It belongs into the transaction that stores the answer; call what this answers
 * after the commit.
 */
export function decidePlanByAnswer(
  db: DatabaseLike,
  runId: string,
  answer: QuestionAnswer,
): () => Promise<void> {
  const run = askingRun(db).get(runId);
  const isGate = run?.stepId === APPROVE_PLAN_STEP_ID && runIsPlanGated(run.steps, run.workflowName ?? '');
  if (isGate && isRejection(answer)) return decidePlan(db, runId, 'reject');
  if (!isGate || !isApproveAnswer(answer)) return async () => {};
  const tellOfPlan = decidePlan(db, runId, 'approve');
  // A run that has ended shows no open items, so one that still has some goes on until they are settled.
  const isDone =
    run.workflowName === FLOW_THAT_ENDS_WITH_ITS_PLAN && countPendingBlockingReviewItems(db, runId) === 0;
  const end = isDone ? moveRun(db, runId, { from: 'running', to: 'completed' }) : null;
  return async () => {
    await tellOfPlan();
    announceRun(db, end);
  };
}

/**
 * What follows from an answer and takes longer than a transaction. `left` is one that the last process did not bring to
 * an end; its run may be further by now.
 */
export async function followGateAnswer(
  deps: QuestionGateDeps,
  runId: string,
  answer: QuestionAnswer,
  left?: Pick<AnswerUnderWay, 'stepId' | 'answeredAt'>,
): Promise<void> {
  const run = askingRun(deps.db).get(runId);
  if (!run) return;
  const { stepId } = left ?? run;
  if (stepId && GATES_ASKED_AS_QUESTIONS.includes(stepId) && isApproveAnswer(answer)) {
    await GateSideEffects.tryGetInstance()?.apply({ runId, stepId, decision: 'approve' });
  }
  if (stepId === APPROVE_IDEA_STEP_ID && isChosen(answer, DESIGN_MODE_OPTION)) {
    await launchDesignModeOnFork(deps, runId, run.projectId, left?.answeredAt);
  }
}

/** In doubt it is none: what an approval brings about cannot be taken back. */
export function isApproveAnswer({ answers }: QuestionAnswer): boolean {
  const texts = Object.values(answers).map((text) => text.trim().toLowerCase());
  return (
    texts.some((text) => text.startsWith('approve')) &&
    !texts.some((text) => text.includes('revise') || text.includes('reject'))
  );
}

const sessionSince = statement<[ideaId: string, since: string]>(
  'SELECT 1 FROM sessions WHERE design_idea_id = ? AND datetime(created_at) >= datetime(?) LIMIT 1',
);

async function launchDesignModeOnFork(
  deps: QuestionGateDeps,
  runId: string,
  projectId: number,
  cutOffAt?: string,
): Promise<void> {
  const [ideaId] = listRunOwnedIdeaIds(deps.db, runId); // its seed, or the first one that it wrote down itself
  if (ideaId && cutOffAt && sessionSince(deps.db).get(ideaId, cutOffAt)) return;
  if (deps.design && ideaId) return launchDesignSession(deps.design, { projectId, ideaId, runId });
  deps.logger.warn('[QuestionRouter] No design session could be started', { runId, ideaId });
}
