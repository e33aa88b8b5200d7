/** What the supervisor of a run is asked, and what it may answer. It only judges; the host of the run acts. */
import type { WorkflowStep } from '../../../../shared/types/workflows';
import type {
  GateEscalation,
  LaneFailure,
  ReviewLoopDecision,
  ReviewLoopRequest,
  TriageDecision,
} from './controllerTypes';
import type { PendingBlockingItem } from './gateTypes';

/** A supervisor that lacks one of these is not asked for it. */
export interface RunMonitor {
  triage(step: WorkflowStep, error: string | undefined, signal?: AbortSignal): Promise<TriageAdvice>;
  triageLane?(request: LaneTriageRequest, signal?: AbortSignal): Promise<LaneTriageDecision>;
  adviseReviewLoop?(
    request: ReviewLoopRequest,
    signal?: AbortSignal,
  ): Promise<ReviewLoopDecision | undefined>;
  reviewGateEscalation?(
    request: GateEscalationRequest,
    signal?: AbortSignal,
  ): Promise<GateEscalationDecision>;
  reviewBlockingItems?(request: BlockingItemsRequest, signal?: AbortSignal): Promise<BlockingItemDecision[]>;
}

export interface TriageAdvice {
  decision: TriageDecision;
  rationale: string;
  /** For the next attempt. */
  guidance?: string;
}

export interface LaneTaskFacts {
  taskRef: string;
  taskTitle: string;
  taskBody: string;
}

export interface LaneTriageRequest
  extends LaneTaskFacts,
    Omit<LaneFailure, 'signal' | 'dependents' | 'acceptUnavailable' | 'stage'> {
  stage?: LaneFailure['stage'];
  dependents?: Pick<LaneTaskFacts, 'taskRef' | 'taskTitle'>[];
  /** What the worktree lacks, and what may be done about it. */
  environment?: { report: string; actions: string[] };
}

export type LaneTriageDecision = { reason: string } & (
  | {
      verdict: 'give_up';
      releaseDependents?: boolean;
      /** The supervisor's own agent ran into a condition that no second try mends. */
      systemicError?: string;
    }
  | { verdict: 'retry'; targetStepId: string; guidance: string }
  | { verdict: 'adjust_and_retry'; targetStepId: string; guidance: string; taskBody: string }
  | { verdict: 'append_correction'; guidance?: string; releaseDependents?: boolean }
  | { verdict: 'accept'; followUps?: string[] }
  | { verdict: 'fix_environment'; targetStepId: string; guidance: string; action: string }
);

export interface EscalationReviewItem {
  id: string;
  kind: string;
  source?: string;
  severity?: string;
  status: string;
  title: string;
}

export interface GateEscalationRequest {
  kind: 'gate';
  stepId: string;
  stepName: string;
  reviewItemId: string;
  title: string;
  body: string;
  /** All that the run has filed. */
  reviewItems: EscalationReviewItem[];
  escalation?: GateEscalation;
}

export type GateEscalationDecision =
  { action: 'recommend'; choice: string; rationale: string } | { action: 'pass'; rationale: string };

export interface BlockingItemsRequest {
  kind: 'blocking-items';
  items: PendingBlockingItem[];
}

export interface BlockingItemDecision {
  reviewItemId: string;
  action: 'resolve' | 'recommend' | 'pass';
  choice?: string;
  rationale: string;
}
