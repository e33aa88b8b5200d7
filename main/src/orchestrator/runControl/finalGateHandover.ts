import { HUMAN_GATE_SOURCE_PREFIX } from '../../../../shared/types/reviews';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { flattenSteps } from '../../../../shared/types/workflows';
import { errorMessage } from '../../utils/errorMessage';
import { SerialQueues } from '../../utils/serialQueues';
import { findPendingDecision } from '../gates/gateItems';
import { StepResultStore } from '../runs/stepResultStore';
import { readRunDefinition } from '../specHash';
import { buildAssistantTextEvent, buildUserTextEvent } from '../syntheticEvents';
import { selectRun } from '../workflowStore';
import type { HandoverResult } from './handoverRunHandler';

/** Why a message means that one agent takes over. */
export interface HandoverContext {
  kind: 'parked-at-final-gate' | 'drained-rest';
  /** The last step. */
  stepId: string;
  stepName: string;
  /** The gate at which the run waits. */
  reviewItemId?: string;
}

export interface FinalGateHandoverDeps {
  db: DatabaseLike;
  /** Answers the function that writes into the run's transcript. */
  getInjectEvent: (runId: string) => (event: object) => void;
  handover: (runId: string, text: string, context: HandoverContext) => Promise<HandoverResult>;
  logger?: LoggerLike;
}

export interface FinalGateAttempt {
  delivered: boolean;
  handedOver: boolean;
}

export interface FinalGateHandover {
  /** Null when the message is for the supervisor of the run. */
  attempt(runId: string, text: string): Promise<FinalGateAttempt | null>;
}

/**
 * At the end of its steps there is nothing left to lead a run through. Whoever writes to it then wants something
 * done, so an agent takes over with these words.
 */
export function createFinalGateHandover(deps: FinalGateHandoverDeps): FinalGateHandover {
  const attempts = new SerialQueues<string>(); // of two messages at once, one hands over
  return { attempt: (runId, text) => attempts.runInTurn(runId, () => attemptHandover(runId, text, deps)) };
}

async function attemptHandover(
  runId: string,
  text: string,
  { db, getInjectEvent, handover, logger }: FinalGateHandoverDeps,
): Promise<FinalGateAttempt | null> {
  const run = selectRun(db, runId);
  if (run?.execution_model === 'orchestrated' && run.handed_over_at) {
    return { delivered: false, handedOver: false }; // from a page that does not know it yet
  }
  const context = run?.execution_model === 'programmatic' && findFinalRest(db, runId);
  if (!context) return null;
  getInjectEvent(runId)(buildUserTextEvent(text)); // stands there, whatever happens next
  let reason: string;
  try {
    const answer = await handover(runId, text, context);
    if ('delivered' in answer) return { delivered: true, handedOver: true };
    ({ reason } = answer);
  } catch (error) {
    reason = errorMessage(error);
  }
  logger?.warn('[finalGateHandover] nobody took over', { runId, reason });
  const refusal =
    '⚠ Nobody has taken over: the run changed state mid-handover. Look at where it stands, then try again.';
  getInjectEvent(runId)(buildAssistantTextEvent(refusal));
  return { delivered: true, handedOver: false };
}

function findFinalRest(db: DatabaseLike, runId: string): HandoverContext | null {
  const steps = flattenSteps(readRunDefinition(db, runId));
  const last = steps.at(-1);
  if (!last) return null;
  const final = { stepId: last.id, stepName: last.name };
  const reviewItemId = findPendingDecision(db, runId, HUMAN_GATE_SOURCE_PREFIX + last.id);
  if (reviewItemId) return { kind: 'parked-at-final-gate', ...final, reviewItemId };
  const completed = new Set(new StepResultStore(db).completedStepIds(runId));
  const hasDrained =
    selectRun(db, runId)?.status === 'awaiting_review' && steps.every(({ id }) => completed.has(id));
  return hasDrained ? { kind: 'drained-rest', ...final } : null;
}
