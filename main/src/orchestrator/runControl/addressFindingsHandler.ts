import type { NoOp, NoOpReason } from '../../../../shared/types/noOp';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import { isTerminalStatus } from '../../../../shared/workflows/runStateMachine';
import { selectPendingBlockingItemRows } from '../reviewItemListing';
import type { RunExecutor } from '../runExecutor';
import { isLatestRunTurnCompleted } from '../runs/runListings';
import { selectRun } from '../workflowStore';
import type { NudgeResult, NudgeRunOptions } from './nudgeRunHandler';
import { planRewind, type RewindRunDeps, type RewindRunResult } from './rewindRunHandler';

export interface AddressFindingsDeps {
  db: DatabaseLike;
  runExecutor: Pick<RunExecutor, 'hasActiveExecution' | 'queueInput'>;
  nudge: (runId: string, text: string, options: NudgeRunOptions) => Promise<NudgeResult>;
  rewind: (runId: string, stepId: string) => Promise<RewindRunResult>;
}

export type AddressFindingsResult =
  /** `queued`: its agent hears of it when its turn ends. */
  { delivered: true; viaChat: true; queued?: true } | RewindRunResult | NudgeResult | NoOp<'parked'>;

const REPAIR_STEP = 'address-review';
/** What graders object to. The others that hold a run up are for a person to answer first. */
const EVAL_SOURCE = 'agent:eval';

/** Sends a run back to work on what was found wrong with it. */
export async function addressFindingsHandler(
  runId: string,
  { db, runExecutor, nudge, rewind }: AddressFindingsDeps,
): Promise<AddressFindingsResult> {
  const run = selectRun(db, runId);
  if (!run || !isHandedOver(run)) return rewind(runId, REPAIR_STEP);
  const request = composeFindingsRequest(run);
  if (runExecutor.hasActiveExecution(runId)) {
    // Its queue is taken, so nobody may wait for it here.
    if (isLatestRunTurnCompleted(db, runId)) return { noOp: true, reason: 'parked' };
    runExecutor.queueInput(runId, request);
    return { delivered: true, viaChat: true, queued: true };
  }
  const findings = selectPendingBlockingItemRows(db, runId).filter(({ source }) => source === EVAL_SOURCE);
  const answer = await nudge(runId, request, {
    ignoreBlockingReviewItemId: findings.map(({ id }) => id),
    deliveredAt: 'turn-start',
  });
  return 'noOp' in answer ? answer : { delivered: true, viaChat: true };
}

export function canAddressFindings(
  runId: string,
  deps: Pick<RewindRunDeps, 'db' | 'lanes'>,
): { canAddress: boolean; reason?: NoOpReason } {
  const run = selectRun(deps.db, runId);
  if (run && isHandedOver(run)) {
    return isTerminalStatus(run.status) ? { canAddress: false, reason: 'terminal' } : { canAddress: true };
  }
  const plan = planRewind(run, REPAIR_STEP, deps);
  return typeof plan === 'string' ? { canAddress: false, reason: plan } : { canAddress: true };
}

/** Its steps are no longer ours to choose, but its agent can be talked to. */
function isHandedOver({ execution_model, handed_over_at }: WorkflowRunRow): boolean {
  return execution_model === 'orchestrated' && handed_over_at !== null;
}

function composeFindingsRequest({ agent_provider }: WorkflowRunRow): string {
  const questionTool = agent_provider === 'claude' ? 'AskUserQuestion' : 'halvoran_request_user_input';
  return `Somebody has looked at the results of this run and found faults. Read them with \`halvoran_list_run_findings\`, then address each one: mend it, check that it is mended, and commit. If one of them leaves a choice that is not yours to make, ask with \`${questionTool}\`. At the end, say for each what you did about it.`;
}
