/*
 * Connects the walk of one run to the callbacks, gates, supervisor and lanes that were handed in
 * at construction. Many calls go through one shared `HostSeams`, whose attempts yield undefined
 * when a callback is absent or fails, and the method then substitutes a neutral answer such as
 * null, an empty list or a skipped outcome. Questions for the supervisor go to the advice and
 * triage helpers, which use the same seams. Gates are awaited, so the walk stands still until they
 * answer. Findings are filed in the background, and the walk goes on without knowing whether that
 * worked.
 */
import type { LoggerLike } from '../../../../shared/types/seams';
import type { WorkflowStep } from '../../../../shared/types/workflows';
import { inBackground } from '../../utils/background';
import { makeLoggerLike } from '../loggerLike';
import type {
  BuildBreakGroup,
  ControllerHost,
  EnqueueResult,
  FanOutDriver,
  GateContext,
  ReviewLoopDecision,
  ReviewLoopRequest,
  SetAsideFinding,
  SkippedVerification,
  StepContext,
  StepReport,
  StepStatus,
  SystemicPauseInfo,
  SystemicPauseVerdict,
  TriageDecision,
  VerificationPosture,
  VisualGate,
  VisualVerificationRequest,
  WalkGateVerdict,
} from './controllerTypes';
import type { EnvironmentActions } from './environmentActions';
import type { BlockingItemsGate, GateOpenedSnapshot, HumanGate, SystemicPauseGate } from './gateTypes';
import { HostAdvice } from './hostAdvice';
import {
  buildBreakCard,
  noModalityCard,
  type RunCard,
  reportLaneBuildSlotsUnavailable,
  skippedVerificationCard,
} from './hostCards';
import { HostSeams } from './hostSeams';
import { HostTriage, installMissingDependencies } from './hostTriage';
import type { LaneBuildSlots } from './laneBuildSlots';
import type { EscalationReviewItem, LaneTaskFacts, RunMonitor } from './monitorTypes';

/**
 * Lets a callback answer at once or later. Code that needs the value has to await it, which works
 * for both.
 */
type Answer<Result = unknown> = Promise<Result> | Result;

/** What is absent switches off whatever needs it. */
export interface ProgrammaticRunHostArgs {
  runId: string;
  projectId: number;
  reporter: { report: (runId: string, stepId: string, status: StepStatus) => unknown };
  gate: HumanGate;
  logger?: LoggerLike;
  /** Puts a message into the run's transcript. */
  injectEvent?: (event: object) => void;

  recordStepResult?: (runId: string, report: StepReport) => void;
  forgetStepResults?: (stepIds: string[]) => void;

  blockingGate?: BlockingItemsGate;
  systemicGate?: SystemicPauseGate;
  /** Why a gate need not open, or null. */
  humanGateSkip?: (step: WorkflowStep, ctx: Pick<GateContext, 'reviewReportedSinceMs'>) => string | null;
  /** In place of asking the supervisor for its advice. */
  onGateOpened?: (step: WorkflowStep, ctx: GateContext, snapshot: GateOpenedSnapshot) => unknown;
  readGateResolutionNote?: (stepId: string) => string | undefined;
  findRevisionRequest?: (stepIds: string[]) => string | undefined;
  readAdversarialReview?: (options?: { reportedSinceMs?: number }) => string | undefined;
  /** Comes back when everything that was filed so far can be read. */
  awaitReviewWritesSettled?: (projectId: number) => Promise<void>;

  monitor?: RunMonitor;
  setRetryGuidance?: (stepId: string, text: string) => void;
  listRunReviewItems?: (runId: string) => Answer<EscalationReviewItem[]>;
  annotateReviewItem?: (annotation: { reviewItemId: string; markdown: string }) => Answer;
  resolveReviewItemAsMonitor?: (settlement: { reviewItemId: string; resolution: string }) => Answer;
  countMonitorResolves?: (runId: string) => Answer<number>;
  fileMonitorFinding?: (finding: { title: string; body: string; category?: string }) => Answer;
  fileSetAsideFinding?: (finding: SetAsideFinding) => Answer;
  fileLaneTriageFinding?: (finding: { title: string; body: string }) => Answer;
  readLaneTask?: (itemId: string) => LaneTaskFacts | undefined;
  /**
   * A refusal is an ordinary answer with its reason, so a caller must check `ok` and not count on
   * an exception.
   */
  adjustRunTask?: (change: {
    taskRef: string;
    body: string;
  }) => Answer<{ ok: true } | { ok: false; reason: string }>;

  /** The run's lanes; undefined as long as it has no sprint. */
  fanOut?: () => FanOutDriver | undefined;
  /**
   * Used at two moments: the constructor registers a listener on it, and
   * `prepareFanOutEnvironment` prepares it.
   */
  laneBuildSlots?: LaneBuildSlots;
  environmentActions?: EnvironmentActions;
  retireLaneRequests?: (taskIds: string[]) => Answer<void>;
  /**
   * Has to answer synchronously, unlike its neighbours, because the host's own method returns the
   * list and not a promise.
   */
  sweepBuildBreaks?: () => BuildBreakGroup[];
  visualGate?: VisualGate;
  enqueueVisualVerification?: (request: VisualVerificationRequest) => Promise<EnqueueResult>;
  resolveVerificationPosture?: () => Answer<VerificationPosture>;

  /** Each files a card unless one with the same source is open. */
  fileRunScopedFinding?: (card: RunCard) => Answer;
  fileVerificationSkippedFinding?: (card: RunCard) => Answer;
  fileBuildBreakFinding?: (card: RunCard) => Answer;
}

/**
 * The world around one walk of one run. Nothing that goes wrong here ends the walk; it is logged, and the walk gets
 * the answer that changes nothing.
 */
export class ProgrammaticRunHost implements ControllerHost {
  /**
   * Must be created before the two helpers below, which both receive this same instance.
   */
  private readonly seams: HostSeams;
  private readonly advice: HostAdvice;
  private readonly triage: HostTriage;
  /** Absent without a supervisor who knows lanes, since the walk then decides some things by itself. */
  readonly triageLaneFailure: ControllerHost['triageLaneFailure'];

  constructor(private readonly args: ProgrammaticRunHostArgs) {
    this.seams = new HostSeams(args);
    this.advice = new HostAdvice(this.seams);
    this.triage = new HostTriage(this.seams);
    // The property stays undefined unless the supervisor has `triageLane`, so the walk can test
    // for the method itself. A supervisor that lacks this one method counts here like no
    // supervisor at all.
    if (args.monitor?.triageLane) this.triageLaneFailure = (failure) => this.triage.triageLane(failure);
    // Registered during construction, so the listener is in place before
    // `prepareFanOutEnvironment` can call `prepare` on the slots. The notice runs in the
    // background because the listener has nobody to hand a promise to.
    args.laneBuildSlots?.setUnavailableListener((reason) =>
      this.inBackground('lane build-slot notice', () => reportLaneBuildSlotsUnavailable(this.seams, reason)),
    );
  }

  // Steps

  reportStep(stepId: string, status: StepStatus): void {
    // The callback's result is dropped; a failure is noted together with the step's id and does
    // not reach the walk.
    const { reporter, runId } = this.args;
    this.seams.attempt('step report failed', () => reporter.report(runId, stepId, status), { stepId });
  }

  recordStepResult(report: StepReport): void {
    const { recordStepResult, runId } = this.args;
    const { stepId } = report;
    this.seams.attempt('recordStepResult failed', () => recordStepResult?.(runId, report), { stepId });
  }

  forgetStepResults(stepIds: string[]): void {
    this.seams.attempt('forgetStepResults failed', () => this.args.forgetStepResults?.(stepIds), { stepIds });
  }

  triageFailure(
    step: WorkflowStep,
    ctx: StepContext,
    error: string | undefined,
    { retryAvailable }: { retryAvailable: boolean },
  ): Promise<TriageDecision> {
    return this.triage.triageStep(step, ctx, error, retryAvailable);
  }

  // Gates

  requestHumanGate(step: WorkflowStep, ctx: GateContext): Promise<WalkGateVerdict> {
    // Builds one request for the gate and returns its promise untouched, so the verdict, and also
    // a rejection, goes straight to the caller.
    const { runId, projectId, gate, onGateOpened, monitor } = this.args;
    const { signal, reviewReportedSinceMs, failure } = ctx;
    // Undefined unless the supervisor can review gate escalations. The method is bound because it
    // is called below as a plain function and would otherwise lose its `this`.
    const advise = monitor?.reviewGateEscalation && this.advice.reviewGateEscalation.bind(this.advice);
    // A supplied `onGateOpened` wins, and the supervisor is then not asked. With neither of the
    // two, the gate gets no `onOpened` at all.
    const hook = onGateOpened ?? advise;
    // Optional keys are left out when there is no value, not set to undefined.
    // `reviewReportedSinceMs` is compared with undefined because 0 is a valid time, which a plain
    // truth test would drop.
    return gate.resolve({
      runId,
      projectId,
      step,
      ...(signal && { signal }),
      ...(hook && { onOpened: (snapshot: GateOpenedSnapshot) => hook(step, ctx, snapshot) }),
      ...(reviewReportedSinceMs !== undefined && { reviewReportedSinceMs }),
      ...(failure && { failure }),
    });
  }

  shouldSkipHumanGate(
    step: WorkflowStep,
    _runId: string,
    ctx: Pick<GateContext, 'reviewReportedSinceMs'>,
  ): string | null {
    // Null means that the gate opens. A missing callback and a failing one both end there, so an
    // error can never skip a person's decision.
    const { humanGateSkip } = this.args;
    return (
      this.seams.attempt('gate skip failed', () => humanGateSkip?.(step, ctx), { stepId: step.id }) ?? null
    );
  }

  readGateResolutionNote(stepId: string): string | undefined {
    const read = () => this.args.readGateResolutionNote?.(stepId);
    return this.seams.attempt('gate resolution note read failed', read, { stepId });
  }

  findRevisionRequest(stepIds: string[]): string | undefined {
    return this.args.findRevisionRequest?.(stepIds);
  }

  readAdversarialReview(options?: { reportedSinceMs?: number }): string | undefined {
    const read = () => this.args.readAdversarialReview?.(options);
    return this.seams.attempt('adversarial-review artifact read failed', read);
  }

  adviseReviewLoop(request: ReviewLoopRequest, ctx: StepContext): Promise<ReviewLoopDecision | undefined> {
    return this.advice.adviseReviewLoop(request, ctx);
  }

  async awaitBlockingReviewItems(runId: string, signal?: AbortSignal): Promise<'proceed'> {
    // The order matters: first the pending writes settle, then the supervisor looks at the items,
    // and then the gate waits for what still blocks.
    const { blockingGate, projectId, awaitReviewWritesSettled } = this.args;
    // Without a gate nothing would wait for the items, so the write barrier and the supervisor's
    // look are left out as well.
    if (!blockingGate) return 'proceed';
    // Agents file findings without waiting, and the last step's must be seen here.
    await this.seams.attemptLater('review write barrier failed', () => awaitReviewWritesSettled?.(projectId));
    // Awaited so that whatever the supervisor does with the items is finished before the gate
    // starts to wait.
    await this.advice.reviewBlockingItems(signal);
    await blockingGate.awaitClear({ runId, projectId, ...(signal && { signal }) });
    return 'proceed'; // a canceled walk sees by its signal that it is
  }

  async awaitSystemicPause(
    step: WorkflowStep,
    ctx: StepContext,
    error: string,
    info?: SystemicPauseInfo,
  ): Promise<SystemicPauseVerdict> {
    const { systemicGate, runId, projectId } = this.args;
    // With no gate there is nobody who could say when to go on, so the walk is told to give up at
    // once and no message is posted.
    if (!systemicGate) return 'giveup';
    const choices = '"Retry now", "Switch runtime & retry" or "Stop waiting"';
    // Posted before the wait begins; after the `await` it would appear when the choice had already
    // been made.
    this.seams.injectMonitorTurn(
      `⏸ Run paused at **${step.name}**: ${error}\n\nIn the run's open question, choose ${choices}.`,
    );
    const { signal } = ctx;
    const request = { runId, projectId, step, error, ...(signal && { signal }), ...(info && { info }) };
    const verdict = await systemicGate.awaitClear(request);
    // Other verdicts are returned without a message, since the step does not resume here.
    if (verdict === 'retry') this.seams.injectMonitorTurn(`▶ Resuming at **${step.name}**.`);
    return verdict;
  }

  // Lanes

  get fanOut(): FanOutDriver | undefined {
    // Asks anew on every access, so a sprint that is attached later is found. A failure looks the
    // same as having no lanes.
    return this.seams.attempt('lane driver failed', () => this.args.fanOut?.());
  }

  /** Neither half keeps the other from running. */
  async prepareFanOutEnvironment(): Promise<void> {
    const { laneBuildSlots, environmentActions } = this.args;
    // The two preparations run one after the other, each in its own attempt, so a failure of the
    // first is noted and the second still starts.
    await this.seams.attemptLater('lane build-slot preflight failed', () => laneBuildSlots?.prepare());
    await this.seams.attemptLater('environment preflight failed', () =>
      environmentActions ? installMissingDependencies(this.seams, environmentActions) : undefined,
    );
  }

  async retireLaneRequests(_runId: string, taskIds: string[]): Promise<void> {
    const { retireLaneRequests } = this.args;
    // Awaited, so the requests are retired, or the failure is logged, before the walk continues.
    await this.seams.attemptLater('retiring requests failed', () => retireLaneRequests?.(taskIds), {
      taskIds,
    });
  }

  sweepBuildBreaks(): BuildBreakGroup[] {
    // A sweep that fails or is not configured reports no broken builds, and callers can loop over
    // the result without a check.
    return this.seams.attempt('build-break sweep failed', () => this.args.sweepBuildBreaks?.()) ?? [];
  }

  reportBuildBreakGroup({ runId, group }: { runId: string; group: BuildBreakGroup }): void {
    this.file('build-break', this.args.fileBuildBreakFinding, buildBreakCard(runId, group));
  }

  // Looking at what was built

  get visualGate(): VisualGate | undefined {
    return this.args.visualGate;
  }

  async enqueueVisualVerification(request: VisualVerificationRequest): Promise<EnqueueResult> {
    // A missing callback and a failed request both yield undefined, which becomes a skipped
    // outcome below. The walk thus gets a reason and no exception.
    const answer = await this.seams.attemptLater('verification request failed', () =>
      this.args.enqueueVisualVerification?.(request),
    );
    return answer ?? { outcome: 'skipped', reason: 'The verification could not be requested.' };
  }

  async resolveVerificationPosture(): Promise<VerificationPosture> {
    // When nothing can be learned, the answer is `available`, so an unknown posture does not by
    // itself rule verification out.
    const resolve = () => this.args.resolveVerificationPosture?.();
    return (
      (await this.seams.attemptLater('verification-posture resolve failed', resolve)) ?? { kind: 'available' }
    );
  }

  reportNoVerifiableModality({ runId, reason }: { runId: string; reason: string }): void {
    this.file('no-modality', this.args.fileRunScopedFinding, noModalityCard(runId, reason));
  }

  reportVerificationSkipped(skipped: SkippedVerification): void {
    const card = skippedVerificationCard(skipped);
    this.file('verification-skipped', this.args.fileVerificationSkippedFinding, card);
  }

  log(level: 'info' | 'warn' | 'error', message: string): void {
    // Without a logger these messages are dropped, whereas background work falls back to a logger
    // of its own.
    this.args.logger?.[level](`[WorkflowController] ${message}`, { runId: this.args.runId });
  }

  private file(what: string, sink: ((card: RunCard) => Answer) | undefined, card: RunCard): void {
    // The async wrapper turns a missing sink into a finished no-op and a synchronous throw into a
    // rejected promise, so the background helper has one kind of failure to deal with.
    this.inBackground(`${what} finding`, async () => sink?.(card));
  }

  private inBackground(what: string, work: () => unknown): void {
    // This name refers to the imported function, not to the method around it, so there is no
    // recursion.
    inBackground(`[ProgrammaticRunHost] ${what}`, this.args.logger ?? makeLoggerLike(), work);
  }
}
