import {
  composeGateResolution,
  type DecisionSurface,
  type GateVerdict,
  HUMAN_GATE_SOURCE_PREFIX,
  SYSTEMIC_PAUSE_SOURCE_PREFIX,
} from '../../../shared/types/reviews';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { flattenSteps, resolveWorkflowDefinition } from '../../../shared/types/workflows';
import { APPROVE_PLAN_STEP_ID } from '../../../shared/workflows/planGate';
import { errorMessage } from '../utils/errorMessage';
import { gateDecisionFromResolution } from './gateDecision';
import { refuseAnsweredElsewhere } from './inbox/answeredElsewhere';
import { BATCH_GATES, type GivenVerdicts } from './inbox/batchVerdicts';
import {
  type DismissReviewItem,
  type ResolveReviewItem,
  ReviewItemError,
  type ReviewItemErrorCode,
} from './inbox/reviewItemChanges';
import { parsePayload, type ReviewItemRow, readReviewItemRow } from './inbox/reviewItemTable';
import { makeLoggerLike } from './loggerLike';
import { decidePlan } from './planDecision';
import type { Alongside } from './reviewItemRouter';
import { resolveRunFrozenSpec } from './specHash';

export {
  APPROVE_DESIGNS_DECISIONS_HEADING,
  foldDesignVerdicts,
  foldIdeaVerdicts,
  parseApproveDesignsRefs,
  parseApproveIdeasRefs,
  readApproveIdeasDecisionLines,
  renderApproveDesignsDecisions,
  renderApproveIdeasDecisions,
} from './inbox/batchVerdicts';

export interface ReviewItemDecision {
  projectId: number;
  reviewItemId: string;
  outcome?: GateVerdict;
  /** Free text. Beside an outcome it is the note to it. */
  resolution?: string;
  /** For gates about several ideas: one verdict for each, by its ref. */
  verdicts?: GivenVerdicts;
  surface?: DecisionSurface;
}

export interface GateSideEffectsRequest {
  runId: string;
  /** The gate by the name in its payload. */
  stepId: string;
  decision: GateVerdict;
  resolution: string | null;
}

export interface ResolveReviewItemDeps {
  db: DatabaseLike;
  applyReviewItemResolve: (
    projectId: number,
    change: Omit<ResolveReviewItem, 'op'>,
    alongside?: Alongside,
  ) => Promise<unknown>;
  applyReviewItemDismiss: (projectId: number, change: Omit<DismissReviewItem, 'op'>) => Promise<unknown>;
  /** Whether the run goes on: not while anything else holds it up. */
  maybeResumeRun: (runId: string) => boolean | Promise<boolean>;
  /** Whether the run has come to its end meanwhile. Resumed, it would read as running with nobody at work. */
  wouldStrandEndedWalk?: (runId: string) => boolean;
  applyGateSideEffects?: (request: GateSideEffectsRequest) => Promise<unknown>;
  logger?: LoggerLike;
}

export type ReviewItemOutcome =
  | { ok: true; reviewItemId: string; resumed: boolean; gateStepId: string | null; outcome?: GateVerdict }
  | { ok: false; reason: ReviewItemErrorCode; message: string };

/**
 * What a person's decision about an inbox item brings about, wherever they made it. Whatever has to be true when
 * the run goes on is stored together with the decision, which wakes the run.
 */
export async function resolveReviewItem(
  decision: ReviewItemDecision,
  deps: ResolveReviewItemDeps,
): Promise<ReviewItemOutcome> {
  try {
    return await settle(decision, deps);
  } catch (error) {
    if (!(error instanceof ReviewItemError)) throw error;
    return { ok: false, reason: error.code, message: error.message };
  }
}

async function settle(decision: ReviewItemDecision, deps: ResolveReviewItemDeps): Promise<ReviewItemOutcome> {
  const { projectId, reviewItemId, outcome, surface } = decision;
  const stored = readReviewItemRow(deps.db, reviewItemId);
  const item = stored?.project_id === projectId ? stored : undefined;
  const gateStepId = item ? gateStepOf(item) : null;
  const resolution = composeResolution(decision, item, gateStepId);

  // One that is settled already must not have its effects a second time. The inbox refuses it below.
  if (item?.status === 'pending') {
    refuseAnsweredElsewhere(deps.db, item);
    if (outcome === 'reject' && item.source?.startsWith(SYSTEMIC_PAUSE_SOURCE_PREFIX)) {
      const change = { reviewItemId, actor: 'user', resolution: 'stop waiting' };
      await deps.applyReviewItemDismiss(projectId, change);
      return { ok: true, reviewItemId, resumed: false, gateStepId, outcome };
    }
    if (outcome === 'reject') warnOfLoopback(deps, item, gateStepId, surface);
  }

  const runId = gateStepId === APPROVE_PLAN_STEP_ID && item?.run_id;
  const change = {
    reviewItemId,
    actor: 'user',
    ...(resolution !== undefined && { resolution }),
    ...(outcome && { resolutionMeta: { outcome, surface: surface ?? null } }),
  };
  const decidesPlan = runId && (outcome === 'approve' || outcome === 'reject');
  await deps.applyReviewItemResolve(
    projectId,
    change,
    decidesPlan ? () => decidePlan(deps.db, runId, outcome) : undefined,
  );
  if (item) await applyOrchestratedGateSideEffects(deps, item, gateStepId, resolution ?? null);
  const resumed = item && outcome !== 'reject' ? await resumeRunOf(deps, item) : false;
  return { ok: true, reviewItemId, resumed, gateStepId, ...(outcome && { outcome }) };
}

/** The step at which a walked run waits. Gates that an agent opened are known by their payload alone. */
function gateStepOf({ source }: ReviewItemRow): string | null {
  return source?.startsWith(HUMAN_GATE_SOURCE_PREFIX) ? source.slice(HUMAN_GATE_SOURCE_PREFIX.length) : null;
}

function payloadGateOf(item: ReviewItemRow): string | null {
  const gate = parsePayload(item.payload_json)?.gate;
  return typeof gate === 'string' ? gate : null;
}

function composeResolution(
  { outcome, resolution, verdicts }: ReviewItemDecision,
  item: ReviewItemRow | undefined,
  gateStepId: string | null,
): string | undefined {
  if (verdicts && item) {
    const gates = [gateStepId, payloadGateOf(item)];
    const batch = BATCH_GATES.find(({ gate }) => gates.includes(gate));
    if (!batch) throw new ReviewItemError('invalid_payload', `review item ${item.id} takes no verdicts`);
    return batch.fold(batch.refsOf(item.payload_json), verdicts);
  }
  return outcome ? composeGateResolution({ verdict: outcome, note: resolution }) : resolution;
}

/** Rejecting a step that others would go back from is seldom what was meant, so the log tells where it was done. */
function warnOfLoopback(
  { db, logger = makeLoggerLike() }: ResolveReviewItemDeps,
  item: ReviewItemRow,
  gateStepId: string | null,
  surface: DecisionSurface | undefined,
): void {
  if (!gateStepId || !item.run_id) return;
  const spec = resolveRunFrozenSpec(db, item.run_id);
  const definition = spec && resolveWorkflowDefinition(spec.workflowName, spec.specJson);
  const step = flattenSteps(definition).find(({ id }) => id === gateStepId);
  if (!step?.optional || !step.loopback) return;
  const where = `surface=${surface ?? 'unknown'} reviewItemId=${item.id}`;
  logger.warn(
    `[ReviewItems] gate '${gateStepId}' rejected although it loops back to '${step.loopback}' (${where})`,
  );
}

const GATES_WITH_SIDE_EFFECTS = ['approve-ideas', 'approve-design', 'approve-designs', 'approve-brief'];

/** A walked run does this itself, before it goes on. The decision stands whatever comes of it. */
async function applyOrchestratedGateSideEffects(
  deps: ResolveReviewItemDeps,
  item: ReviewItemRow,
  gateStepId: string | null,
  resolution: string | null,
): Promise<void> {
  const stepId = payloadGateOf(item);
  if (gateStepId || !item.run_id || item.kind !== 'decision') return;
  if (!stepId || !GATES_WITH_SIDE_EFFECTS.includes(stepId)) return;
  const request = {
    runId: item.run_id,
    stepId,
    decision: gateDecisionFromResolution(resolution),
    resolution,
  };
  await orWarn(deps, `what follows from ${item.id}`, () => deps.applyGateSideEffects?.(request));
}

/** For what a decision brings about besides. It stands without it. */
async function orWarn(
  { logger = makeLoggerLike() }: ResolveReviewItemDeps,
  what: string,
  work: () => unknown,
): Promise<void> {
  try {
    await work();
  } catch (error) {
    logger.warn(`[ReviewItems] ${what} failed: ${errorMessage(error)}`);
  }
}

/** Also after an item was dismissed. */
export async function resumeRunOf(
  deps: Pick<ResolveReviewItemDeps, 'maybeResumeRun' | 'wouldStrandEndedWalk'>,
  { blocking, run_id: runId }: Pick<ReviewItemRow, 'blocking' | 'run_id'>,
): Promise<boolean> {
  if (!blocking || !runId || deps.wouldStrandEndedWalk?.(runId)) return false;
  return deps.maybeResumeRun(runId);
}
