/** What the walk through a workflow and the world around it say to each other. */
import type { AgentProvider, AgentRuntime } from '../../../../shared/agents';
import type { PermissionMode } from '../../../../shared/types/permissionMode';
import type { GateVerdict } from '../../../../shared/types/reviews';
import type { SprintLaneStatus } from '../../../../shared/types/sprintBatch';
import type { VerificationTaskV1 } from '../../../../shared/types/verificationTask';
import type { Workflow, WorkflowRunRow } from '../../../../shared/types/workflowRows';
import type { FanOutInnerStep, WorkflowStep } from '../../../../shared/types/workflows';
import type { AdversarialReviewDoc, AdversarialReviewEntry } from '../adversarialReviewDoc';
import type { RunDirectives } from './runDirectives';

// What the executor of runs needs of all this

/** Leads one run from its first step, or the one at which it left off, to its end. */
export interface ProgrammaticRunner {
  /** Fails when a step did and nobody wants to go on without it. A cancelled or a rejected run is no failure. */
  run(ctx: ProgrammaticRunContext): Promise<void>;
}

export interface ProgrammaticRunContext {
  runId: string;
  /** Both are the run's id. */
  panelId: string;
  sessionId: string;
  worktreePath: string;
  /** As they were at the start; what changes meanwhile is read anew. */
  run: WorkflowRunRow;
  workflow: Workflow;
  agentPermissionMode: PermissionMode;
  signal: AbortSignal;
  /** Puts a message into the run's transcript. */
  injectEvent: (event: object) => void;
  directives?: RunDirectives;
  resumeFromStepId?: string;
  completedStepIds?: string[];
}

// One turn of an agent

/** Runs one step as one turn of a fresh agent. A turn that fails is an answer, never an exception. */
export interface StepRunner {
  runStep(step: WorkflowStep | FanOutInnerStep, ctx: StepContext): Promise<StepRunResult>;
}

export type StepRunResult =
  /** The agent's last words, or null where its runtime tells none. */
  { status: 'ok'; resultText: string | null } | FailedTurn | { status: 'aborted' };

export interface FailedTurn {
  status: 'failed';
  error: string;
  /** No second try mends it: a usage limit, an outage, a lost sign-in. */
  systemic?: true;
  /** On what the turn ran. */
  provider?: AgentProvider;
  runtime?: AgentRuntime;
}

export interface StepContext {
  runId: string;
  phaseId: string;
  /** The step's place in its phase, or a lane step's in its chain, from 0. */
  stepIndex: number;
  /** From 1. */
  attempt: number;
  signal?: AbortSignal;
  /** Why work that was done already is done again. */
  gateRevision?: GateRevision;

  // The rest is there only for a step of a lane.
  item?: { id: string };
  /** "<run id>:<item id>" */
  spawnKey?: string;
  /** Numbers the lane's private build folder. */
  laneSlot?: number;
  /** What the supervisor told this lane when it rescued it. */
  laneGuidance?: string;
  /** What the step that sent the lane back found wrong. For one turn. */
  loopbackFeedback?: string;
  /** What was wrong with the form of the step's last answer. */
  contractError?: string;
}

// The walk and its gates

export type StepOutcome = 'done' | 'skipped' | 'failed' | 'rejected' | 'canceled';

/** What the timeline of a run shows of a step. */
export type StepStatus = 'running' | 'done' | 'skipped' | 'failed';

/** How a step ended. */
export interface StepReport {
  stepId: string;
  phaseId: string;
  outcome: StepOutcome;
  attempts: number;
  /** Why it failed or was left out. */
  error?: string;
  /** `error` is no failure of the step itself: somebody wanted it left out, or it found what it was to look for. */
  deliberate?: true;
}

export interface WalkResult {
  outcome: 'completed' | 'failed' | 'canceled' | 'rejected';
  /** In the order in which they ended; a step that ran again stands here again. */
  steps: StepReport[];
  /** Where a walk stopped that did not complete. */
  failedStepId?: string;
}

/** "abort" is what every gate answers once the signal is aborted. */
export type WalkGateVerdict = GateVerdict | 'abort';

export interface GateContext extends StepContext {
  /** A review from before this instant is an older round's and not to be shown. */
  reviewReportedSinceMs?: number;
  /** How the supervisor ended the rounds of review before this gate. */
  escalation?: GateEscalation;
  /** The step failed, and the question is whether to go on without it. */
  failure?: StepFailure;
}

export interface StepFailure {
  error: string | undefined;
  attempts: number;
}

export interface GateEscalation {
  loopStopRationale?: string;
  setAsideIds?: string[];
}

/** What a step that runs again is told about the reason. */
export interface GateRevision {
  /** The gate or the review that sent the walk back. */
  gateStepId: string;
  source?: 'adversarial-review';
  /** How many reviews the phase had by then. */
  round?: number;
  /** What the person wrote, or what the review calls blocking. */
  note?: string;
  /** Only when the run's stored review is not the one meant. */
  reviewMarkdown?: string;
  /** What a person saw when they asked for the revision. */
  reviewReportedSinceMs?: number;
  steering?: ReviewSteering;
}

export type TriageDecision = 'retry' | 'escalate' | 'fail';

// Rounds of review

export interface SetAsideEntry {
  id: string;
  reason: string;
}

export interface ReviewSteering {
  /** What this lap must mend. */
  address: string[];
  setAside: SetAsideEntry[];
  guidance?: string;
}

export interface ReviewRoundSummary {
  round: number;
  blockingIds: string[];
  blockingTitles: string[];
}

export interface ReviewLoopRequest {
  stepId: string;
  loopbackStepId: string;
  /** Of this review, from 1. */
  round: number;
  lapsUsed: number;
  maxLaps: number;
  reviewMarkdown: string;
  parsed: AdversarialReviewDoc;
  priorRounds: ReviewRoundSummary[];
}

export type ReviewLoopDecision =
  | { verdict: 'loop'; rationale: string; steering: ReviewSteering }
  | { verdict: 'stop'; rationale: string; setAside: SetAsideEntry[] };

export interface SetAsideFinding {
  entry: AdversarialReviewEntry;
  reason: string;
  round: number;
}

// Conditions that no second try mends

export interface SystemicPauseInfo {
  /** Whose agents a retry starts again. */
  blockedAgentKeys: string[];
  /** Only where every failure agrees. */
  blockedProvider?: AgentProvider;
  blockedRuntime?: AgentRuntime;
  /** "triage" when only the supervisor, who is always Claude, hit the limit. */
  origin: 'step' | 'triage';
  fanOut: boolean;
}

export type SystemicPauseVerdict = 'retry' | 'giveup';

// Lanes

/** Reads and writes the lanes of a run's sprint. `over` is that of the step's `fanOut`. */
export interface FanOutDriver {
  /** The items still to do, in order. May throw. */
  resolveItems(runId: string, over: string): string[];
  /** Those that `resolveItems` leaves out, and how each ended. */
  settledItems?(runId: string, over: string): Map<string, 'integrated' | 'failed'>;
  /** Where the items stood that an earlier walk has left in the middle of their work. */
  cutOffItems?(runId: string, over: string): Map<string, CutOffLane>;
  /** What each item waits for. */
  dependencies?(runId: string, over: string): Map<string, string[]>;
  /** The paths that each item will probably change. */
  expectedFiles?(runId: string, over: string): Map<string, string[]>;
  /** Writes only the given fields, and never throws. */
  driveLane(write: LaneWrite): void;
  /** Takes back a "failed" that is written already. */
  reviveLane?(lane: LaneAddress): void;
  /** Both probes are read together: without them, nobody looks at what a lane leaves behind. */
  readLaneStart?(lane: LaneAddress): Promise<LaneStartReading>;
  readLaneEnd?(lane: LaneAddress & { start: LaneStartReading }): Promise<LaneEndReading>;
}

export interface CutOffLane {
  stepId: string;
  attempt: number;
  /** What the step before had found wrong, for which the lane had gone back. */
  feedback?: string;
}

export interface LaneAddress {
  runId: string;
  itemId: string;
}

export interface LaneWrite extends LaneAddress {
  /** "running" stands only in the write with which a lane begins. */
  status?: SprintLaneStatus;
  currentStepId?: string;
  attempt?: number;
  /** The chain that the lanes walk. */
  allowedStepIds: readonly string[];
}

/** Null where git could not say. */
export interface LaneStartReading {
  head: string | null;
  dirtyPaths: string[] | null;
}

export interface LaneEndReading {
  commit: CommitIntegrityReading;
  buildSlots: BuildSlotTreeReading;
}

export interface CommitIntegrityReading {
  /** Whether anything was committed since the lane began. */
  headAdvanced: boolean;
  dirty: boolean;
  dirtyPaths: string[];
  /** Those that were clean when it began. */
  newDirtyPaths?: string[];
}

/** Whether private build output of lanes got into a commit. */
export type BuildSlotTreeReading =
  { kind: 'clean' } | { kind: 'leak'; paths: string[] } | { kind: 'unknown' };

export const LANE_FAILURE_KINDS = [
  'inner-step',
  'code-review',
  'task-verify',
  'merge-gate',
  'commit-integrity',
] as const;
export type LaneFailureKind = (typeof LANE_FAILURE_KINDS)[number];

/** What the supervisor is asked about a lane. */
export interface LaneFailure {
  itemId: string;
  stepId: string;
  attempt: number;
  failureKind: LaneFailureKind;
  errorExcerpt: string;
  innerStepIds: string[];
  /** "early" before the last attempt, "exhausted" after it. */
  stage: 'early' | 'exhausted';
  signal?: AbortSignal;
  /** Oldest first; absent when there were none. */
  priorRescues?: PriorRescue[];
  /** The lanes that wait for this one; absent when there are none. */
  dependents?: string[];
  /** The lane cannot go on as it is, whatever the supervisor thinks. */
  acceptUnavailable?: true;
}

export interface PriorRescue {
  stepId: string;
  failureKind: LaneFailureKind;
  errorExcerpt: string;
  guidance: string;
}

export type LaneTriageOutcome =
  /** `adjusted`: the task was rewritten first. `free`: the environment was mended, which costs no rescue. */
  | { kind: 'rescue'; targetStepId: string; guidance: string; adjusted: boolean; free?: true }
  | { kind: 'accept'; reason: string }
  /** `releaseDependents`: those that wait for the lane need not. */
  | { kind: 'give_up'; releaseDependents?: true }
  /** The supervisor's own turn ran into a condition that no second try mends. */
  | { kind: 'systemic'; error: string };

/** Identical reports of one broken build, from several lanes. */
export interface BuildBreakGroup {
  normalized: string;
  count: number;
  sampleTitle: string;
}

// Looking at what was built

export type VerificationPosture = { kind: 'available' } | { kind: 'unavailable'; reason: string };

export interface VisualVerificationRequest {
  runId: string;
  task: VerificationTaskV1;
  /** The task's id, whatever the agent wrote into `task`. */
  laneTaskRef: string;
  attempt: number;
}

export type EnqueueResult =
  { outcome: 'enqueued'; requestId: string } | { outcome: 'skipped'; reason: string; declineCode?: string };

/** Holds a lane until the verdict on its work is there. */
export interface VisualGate {
  isActive(runId: string): boolean;
  awaitVerdict(wait: LaneAddress & { signal: AbortSignal }): Promise<VisualGateVerdict>;
  /** Whether a request that this lane's own agent has made is still open. */
  hasLiveRequestForLane?(runId: string, itemId: string): boolean;
}

export type VisualGateVerdict =
  | { kind: 'advance' }
  | { kind: 'loopback'; attempt: number; feedback?: string }
  /** The lane is written "failed" already. */
  | { kind: 'failed' }
  | { kind: 'aborted' };

export interface SkippedVerification {
  runId: string;
  laneTaskRef: string;
  reason: string;
  detail?: string;
}

// The world around the walk

/**
 * Everything that a walk may ask for. What is missing switches off what needs it. Nothing here should throw; where
 * it does, the walk takes it for "no answer".
 */
export interface ControllerHost {
  reportStep(stepId: string, status: StepStatus): void;
  requestHumanGate(step: WorkflowStep, ctx: GateContext): Promise<WalkGateVerdict>;
  /** Why a gate need not open, or null. */
  shouldSkipHumanGate?(
    step: WorkflowStep,
    runId: string,
    ctx: Pick<GateContext, 'reviewReportedSinceMs'>,
  ): string | null;
  /** What the person wrote when they answered the gate. */
  readGateResolutionNote?(stepId: string): string | undefined;
  /** Which of these steps' gates was answered last, if that answer asks for a revision. */
  findRevisionRequest?(stepIds: string[]): string | undefined;
  /** Comes back when nothing blocks the run any more. */
  awaitBlockingReviewItems?(runId: string, signal?: AbortSignal): Promise<'proceed'>;

  recordStepResult?(report: StepReport): void;
  /** The steps are to run again: a restart must not take them for finished. */
  forgetStepResults?(stepIds: string[]): void;

  triageFailure?(
    step: WorkflowStep,
    ctx: StepContext,
    error: string | undefined,
    options: { retryAvailable: boolean },
  ): Promise<TriageDecision>;
  triageLaneFailure?(failure: LaneFailure): Promise<LaneTriageOutcome>;
  awaitSystemicPause?(
    step: WorkflowStep,
    ctx: StepContext,
    error: string,
    info?: SystemicPauseInfo,
  ): Promise<SystemicPauseVerdict>;

  /** Undefined as long as the run has no sprint; one and the same from then on. */
  readonly fanOut?: FanOutDriver | undefined;
  prepareFanOutEnvironment?(): Promise<void>;
  /** Verdicts on what these lanes did before must not reach them any more. */
  retireLaneRequests?(runId: string, taskIds: string[]): Promise<void> | void;

  readonly visualGate?: VisualGate | undefined;
  enqueueVisualVerification?(request: VisualVerificationRequest): Promise<EnqueueResult>;
  reportVerificationSkipped?(skipped: SkippedVerification): void;
  resolveVerificationPosture?(runId: string): Promise<VerificationPosture>;
  reportNoVerifiableModality?(finding: { runId: string; reason: string }): void;

  sweepBuildBreaks?(runId: string): BuildBreakGroup[] | Promise<BuildBreakGroup[]>;
  reportBuildBreakGroup?(finding: { runId: string; group: BuildBreakGroup }): void;

  /** The run's review, unless it was reported before the given instant. */
  readAdversarialReview?(options?: { reportedSinceMs?: number }): string | undefined;
  adviseReviewLoop?(request: ReviewLoopRequest, ctx: StepContext): Promise<ReviewLoopDecision | undefined>;

  /** In milliseconds; the system's clock when absent. */
  now?(): number;
  log?(level: 'info' | 'warn' | 'error', message: string): void;
}
