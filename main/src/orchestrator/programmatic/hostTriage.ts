/*
 * Turns the failure of a step or a lane into an outcome that the caller acts on. A step ends as
 * retry or escalate. For a lane, triageLane gathers the facts into a request, asks the monitor and
 * passes the verdict to carryOut, whose handlers file findings before they return the outcome. The
 * class keeps one piece of state, the flag that an environment fix was begun, which empties the
 * actions offered to later lanes. installMissingDependencies stands apart from the class and
 * leaves that flag alone.
 */
import type { WorkflowStep } from '../../../../shared/types/workflows';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { errorMessage } from '../../utils/errorMessage';
import type { LaneFailure, LaneTriageOutcome, StepContext, TriageDecision } from './controllerTypes';
import { type EnvironmentActions, INSTALL_DEPENDENCIES } from './environmentActions';
import { fenced, type HostSeams } from './hostSeams';
import type { LaneTaskFacts, LaneTriageDecision, LaneTriageRequest } from './monitorTypes';
import { isSystemicStepError } from './systemicErrors';

/**
 * Picks the members of the union with the given verdicts, so a handler can take apart just the
 * fields they share; rescue, for instance, accepts both 'retry' and 'adjust_and_retry'.
 */
type Decision<Verdict extends LaneTriageDecision['verdict']> = Extract<
  LaneTriageDecision,
  { verdict: Verdict }
>;

/** A lane's failure in the words that people know. */
interface Case {
  /**
   * Kept beside the request because describeLane takes signal and acceptUnavailable out of it,
   * while fixEnvironment and accept still need them.
   */
  failure: LaneFailure;
  request: LaneTriageRequest;
}

/** Asks the supervisor about failures and does what it decided. Whatever is done is written down for people. */
export class HostTriage {
  /** Once in a walk: an environment that breaks again is for people. */
  private hasFixedEnvironment = false;

  constructor(private readonly seams: HostSeams) {}

  // A step of the run

  /** Never "fail": only a person ends a run. */
  async triageStep(
    step: WorkflowStep,
    ctx: StepContext,
    error: string | undefined,
    retryAvailable: boolean,
  ): Promise<Exclude<TriageDecision, 'fail'>> {
    const { seams } = this;
    // With no retry left the monitor is not asked, since its "retry" could not be carried out.
    // People are told and the step escalates.
    if (!retryAvailable) {
      const reason =
        'exhausted its retries and its retry budget — escalated to the review queue for your decision.';
      seams.injectMonitorTurn(`Step **${step.name}** ${reason}`);
      return 'escalate';
    }
    const { monitor } = seams.args;
    // A run without a monitor gets undefined here as well, and whatever leaves the advice empty
    // ends as an escalation.
    const advice = await seams.attemptLater('triage failed', () => monitor?.triage(step, error, ctx.signal));
    if (!advice) return 'escalate';
    const { decision, rationale, guidance } = advice;
    // A recommendation to end the run is passed on in words, but the result is the same 'escalate'
    // as for any decision other than retry.
    if (decision !== 'retry') {
      const verdict = decision === 'fail' ? 'the supervisor recommends ending the run' : 'escalate';
      seams.injectMonitorTurn(`⚠ Step **${step.name}** failed — ${verdict}. ${rationale}`);
      return 'escalate';
    }
    // Staging comes before the audit and the message, because both quote what was really staged.
    // When the setter is absent or throws, they must not promise guidance that the next attempt
    // will not get.
    const staged = this.stageRetryGuidance(step, guidance);
    await this.fileTriageRetryAudit(step, rationale, staged);
    const promise = staged ? `\n\nGuidance for the retry: ${staged}` : '';
    seams.injectMonitorTurn(`▶ Step **${step.name}** failed — retry. ${rationale}${promise}`);
    return 'retry';
  }

  /** What the next attempt will really be told. */
  private stageRetryGuidance({ id: stepId }: WorkflowStep, guidance = ''): string | undefined {
    const { setRetryGuidance } = this.seams.args;
    const text = guidance.trim();
    // Blank guidance counts as none: the setter is not called, and the audit says that nothing was
    // staged.
    if (!text) return undefined;
    if (!setRetryGuidance) {
      this.seams.warn('retry guidance dropped (no setter wired)', { stepId });
      return undefined;
    }
    // A setter that throws costs the retry its guidance, not the retry itself.
    try {
      setRetryGuidance(stepId, text);
      return text;
    } catch (error) {
      this.seams.warn('retry guidance dropped (setter failed)', { stepId, error: errorMessage(error) });
      return undefined;
    }
  }

  private async fileTriageRetryAudit(
    step: WorkflowStep,
    rationale: string,
    guidance?: string,
  ): Promise<void> {
    const { fileMonitorFinding } = this.seams.args;
    const optional = step.optional ? ' (an optional step that would otherwise have been skipped)' : '';
    const body = [
      `The run supervisor re-drove \`${step.id}\` after it exhausted its automatic retries${optional}.`,
      '',
      `- Rationale: ${rationale}`,
      guidance
        ? `- Guidance handed to the retry (this attempt only): ${guidance}`
        : '- No guidance was staged for the retry.',
    ].join('\n');
    const finding = { title: `Triage retry — ${step.name}`, category: 'triage-retry', body };
    // The result is not looked at, so a run without fileMonitorFinding goes on to its retry too.
    await this.seams.attemptLater(
      'triage-retry audit finding not filed',
      () => fileMonitorFinding?.(finding),
      {
        stepId: step.id,
      },
    );
  }

  // A lane

  async triageLane(failure: LaneFailure): Promise<LaneTriageOutcome> {
    const { monitor } = this.seams.args;
    // Without a monitor that can judge lanes, the lane simply fails as it would have anyway.
    if (!monitor?.triageLane) return { kind: 'give_up' };
    const request = await this.describeLane(failure);
    try {
      // The signal is added as a second argument only when the lane has one, so triageLane never
      // gets an explicit undefined.
      const decision = await monitor.triageLane(request, ...(failure.signal ? [failure.signal] : []));
      // The await matters: without it, a rejection while the verdict is carried out would bypass
      // the catch below and reach the caller.
      return await this.carryOut(decision, { failure, request });
    } catch (thrown) {
      const error = errorMessage(thrown);
      this.seams.warn('lane triage failed (fail-soft)', { itemId: failure.itemId, error });
      // LaneTriage remembers a 'systemic' outcome and parks the lanes after this one without
      // asking, whereas 'give_up' concerns this lane alone. The same test applies whether the
      // monitor or the carrying out threw.
      return isSystemicStepError(error) ? { kind: 'systemic', error } : { kind: 'give_up' };
    }
  }

  private async describeLane(failure: LaneFailure): Promise<LaneTriageRequest> {
    // The monitor is not told of acceptUnavailable, so it may still answer 'accept'; the accept
    // method has to check for that itself.
    const { signal, acceptUnavailable, dependents, ...known } = failure;
    return withoutAbsent({
      ...this.readTask(failure.itemId),
      ...known,
      dependents: dependents?.map((itemId) => {
        // Dependents are described by reference and title alone; their bodies stay out of the
        // request.
        const { taskRef, taskTitle } = this.readTask(itemId);
        return { taskRef, taskTitle };
      }),
      environment: await this.describeEnvironment(),
    });
  }

  private readTask(itemId: string): LaneTaskFacts {
    const task = this.seams.attempt('lane task read failed', () => this.seams.args.readLaneTask?.(itemId), {
      itemId,
    });
    // When the task cannot be read, its item id serves as the reference, so findings and messages
    // can still name the lane.
    return task ?? { taskRef: itemId, taskTitle: '', taskBody: '' };
  }

  private async describeEnvironment(): Promise<LaneTriageRequest['environment']> {
    const { environmentActions } = this.seams.args;
    if (!environmentActions) return undefined;
    return this.seams.attemptLater('environment report failed', async () => ({
      report: await environmentActions.describe(),
      actions: this.hasFixedEnvironment ? [] : environmentActions.available(),
    }));
  }

  private async carryOut(decision: LaneTriageDecision, about: Case): Promise<LaneTriageOutcome> {
    // There is no default branch, so under strict null checks a new verdict without a case fails
    // to compile.
    switch (decision.verdict) {
      case 'give_up':
        // A systemic error goes first: the lane has met a condition of its surroundings, so the
        // wish to release dependents is not considered.
        if (decision.systemicError) return { kind: 'systemic', error: decision.systemicError };
        return this.giveUp(decision, about);
      case 'append_correction':
        await this.recordCorrection(decision, about);
        return this.giveUp(decision, about);
      case 'accept':
        return this.accept(decision, about);
      case 'retry':
        return this.rescue(decision, about, false, ['The lane was re-driven as it stands.']);
      case 'adjust_and_retry':
        return this.adjustAndRescue(decision, about);
      case 'fix_environment':
        return this.fixEnvironment(decision, about);
    }
  }

  private async giveUp(
    { reason, releaseDependents }: Decision<'give_up' | 'append_correction'>,
    { request }: Case,
  ): Promise<LaneTriageOutcome> {
    const { taskRef, failureKind, stepId, dependents = [] } = request;
    // Release needs both the monitor's word and somebody waiting. LaneTriage names dependents just
    // in the 'exhausted' stage, so an early consultation always ends here as a plain give_up.
    if (!releaseDependents || dependents.length === 0) return { kind: 'give_up' };
    await this.seams.fileLaneFinding(
      'dependents-released',
      `Monitor released the lanes waiting on ${taskRef}`,
      [
        `Task **${taskRef}** failed (\`${failureKind}\` at \`${stepId}\`), but the run supervisor judged that what its dependents build on is committed and working, so they were allowed to run instead of being blocked.`,
        '',
        `- Released: ${dependents.map((dependent) => dependent.taskRef).join(', ')}`,
        `- Reason: ${reason.trim() || '(none given)'}`,
        '',
        `${taskRef} itself still needs your attention at the run's gate.`,
      ],
    );
    return { kind: 'give_up', releaseDependents: true };
  }

  private async recordCorrection(
    { reason, guidance }: Decision<'append_correction'>,
    { request: { taskRef, failureKind } }: Case,
  ): Promise<void> {
    // Records the diagnosis and decides nothing. The outcome comes from giveUp, which carryOut
    // calls next and which may file a second finding about released dependents.
    const title = `Monitor diagnosis for ${taskRef} (${failureKind}) — advisory`;
    await this.seams.fileLaneFinding('lane-triage', title, [
      'This is advisory (no rescue spent): the lane settles as failed WITHOUT re-driving.',
      '',
      '## Diagnosis',
      '',
      reason,
      '',
      '## Suggested correction',
      '',
      guidance?.trim() || '(none given)',
    ]);
  }

  private async accept(
    { reason, followUps = [] }: Decision<'accept'>,
    { failure, request: { taskRef, failureKind, errorExcerpt } }: Case,
  ): Promise<LaneTriageOutcome> {
    // Nothing may say that the lane was accepted when it cannot be.
    if (failure.acceptUnavailable) return { kind: 'give_up' };
    await this.seams.fileLaneFinding('lane-triage', `Monitor accepted ${taskRef} (${failureKind})`, [
      reason,
      '',
      '## Waived',
      '',
      ...fenced(errorExcerpt),
    ]);
    // Each follow-up becomes a finding of its own, with the work to do in its title. Two
    // follow-ups therefore make three findings, counting the acceptance above.
    for (const followUp of followUps) {
      const origin = `The run supervisor accepted ${taskRef} and left this to do.`;
      await this.seams.fileLaneFinding('follow-up', `Follow-up for ${taskRef}: ${followUp}`, [origin]);
    }
    return { kind: 'accept', reason };
  }

  private async rescue(
    { reason, targetStepId, guidance }: Decision<'retry' | 'adjust_and_retry'>,
    { request: { taskRef, failureKind } }: Case,
    adjusted: boolean,
    details: readonly string[],
  ): Promise<LaneTriageOutcome> {
    await this.seams.fileLaneFinding('lane-triage', `Monitor rescued ${taskRef} (${failureKind})`, [
      `- Reason: ${reason}`,
      `- Back to: \`${targetStepId}\``,
      `- Guidance: ${guidance}`,
      '',
      ...details,
    ]);
    // Without `free`, this rescue counts against the cap in LaneTriage. Ten lanes allow 8 rescues
    // (4 * 10 / 5), while a single lane still allows 2, the lower bound.
    return { kind: 'rescue', targetStepId, guidance, adjusted };
  }

  /** The guidance carries the substance, so a task that cannot be changed any more is no reason to give up. */
  private async adjustAndRescue(
    decision: Decision<'adjust_and_retry'>,
    about: Case,
  ): Promise<LaneTriageOutcome> {
    const { taskRef, taskBody: oldBody } = about.request;
    const { adjustRunTask } = this.seams.args;
    const { taskBody: body } = decision;
    // Without adjustRunTask the call yields undefined and the fallback turns that into a refusal,
    // so the code below has just two cases: applied or not.
    const answer = (await this.seams.attemptLater('task adjust failed', () =>
      adjustRunTask?.({ taskRef, body }),
    )) ?? { ok: false, reason: 'The task could not be changed.' };
    if (answer.ok) {
      // The old body comes from the request, which was read before the change, so people can
      // compare both texts or put the old one back.
      const details = [
        'The change of the task was APPLIED.',
        '',
        '## Old body',
        '',
        oldBody,
        '',
        '## New body',
        '',
        body,
      ];
      return this.rescue(decision, about, true, details);
    }
    this.seams.injectMonitorTurn(`⚠ The text of **${taskRef}** was not changed: ${answer.reason}`);
    const refusal = `The change of the task was NOT applied: ${answer.reason}`;
    // `adjusted` stays false as the stored task is unchanged, and the proposed text is kept in the
    // finding so that it is not lost.
    return this.rescue(decision, about, false, [refusal, '', '## Proposed (not applied) body', '', body]);
  }

  private async fixEnvironment(
    { action, targetStepId, guidance, reason }: Decision<'fix_environment'>,
    { failure, request: { taskRef, environment } }: Case,
  ): Promise<LaneTriageOutcome> {
    const { environmentActions } = this.seams.args;
    // The environment is absent when it could not be described, and its actions are empty after an
    // earlier fix. Both end in give_up, without running anything.
    if (!environmentActions || !environment?.actions.includes(action)) return { kind: 'give_up' };
    // Set before the action runs, so an attempt that fails or throws uses up the one chance as
    // well.
    this.hasFixedEnvironment = true;
    const result = await environmentActions.run(action, failure.signal);
    const verb = result.ok ? 'fixed' : 'could not fix';
    const title = `Monitor ${verb} the environment for ${taskRef} (${action})`;
    await this.seams.fileLaneFinding('environment', title, [
      reason,
      '',
      result.summary,
      '',
      ...fenced(result.detail),
    ]);
    if (!result.ok) return { kind: 'give_up' };
    // `free` makes LaneTriage hand the rescue back: a count of 3 rises to 4 while the monitor is
    // asked and returns to 3. A fault of the shared worktree thus costs the lanes none of their
    // rescues.
    return { kind: 'rescue', targetStepId, guidance, adjusted: false, free: true };
  }
}

/** Before the first lane begins: all of them would fail for the same reason. */
export async function installMissingDependencies(
  seams: HostSeams,
  actions: EnvironmentActions,
): Promise<void> {
  const missing = await actions.missingDependencyDirs();
  // Returns without a word when nothing is missing or the install action is not on offer.
  if (missing.length === 0 || !actions.available().includes(INSTALL_DEPENDENCIES)) return;
  // The worktree root is reported as '.', so '.' and 'app' become 'node_modules' and
  // 'app/node_modules'.
  const places = missing.map((directory) =>
    directory === '.' ? 'node_modules' : `${directory}/node_modules`,
  );
  const named = places.join(', ');
  seams.injectMonitorTurn(
    `🔧 The worktree is missing installed dependencies (${named}). Installing before any lane runs…`,
  );
  const { ok, summary, detail } = await actions.run(INSTALL_DEPENDENCIES);
  if (ok) return seams.injectMonitorTurn(`✔ Dependencies installed (${summary}).`);
  // A failed install is reported but not thrown, so the caller can go on to the lanes. As
  // HostTriage's flag is untouched, a lane may still be offered an environment action later.
  const consequence = 'Lanes will run anyway; typecheck/lint may fail until this is fixed.';
  seams.injectMonitorTurn(`✖ Dependency install failed (${summary}). ${consequence}`);
  await seams.fileLaneFinding('environment', 'Dependency install failed before the sprint started', [
    `The worktree was missing installed dependencies (${named}), and the pre-dispatch install failed: ${summary}.`,
    '',
    '## Output (tail)',
    '',
    ...fenced(detail),
  ]);
}
