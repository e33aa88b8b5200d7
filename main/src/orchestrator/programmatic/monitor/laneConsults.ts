/** What the supervisor is asked about a lane that failed, how its answer is read, and what people hear of it. */
import { fencedMarkdown, oneLine } from '../../../../../shared/utils/foreignText';
import { isRecord } from '../../../../../shared/utils/isRecord';
import type { LaneTriageDecision, LaneTriageRequest } from '../monitorTypes';
import { isSystemicStepError } from '../systemicErrors';
import { historyParts, type MonitorContext, monitorCharter } from './chatPrompts';
import type { HistorySnapshot } from './historyDigests';

/**
 * Shared by the schema and parseLaneTriage, so an answer can only be read as a verdict that was
 * also offered.
 */
const VERDICTS = [
  'give_up',
  'retry',
  'adjust_and_retry',
  'append_correction',
  'accept',
  'fix_environment',
] as const;

const text = (description: string) => ({ type: 'string', description });

/**
 * Only `verdict` and `reason` are required here. What a single verdict needs besides, such as
 * `taskBody` for "adjust_and_retry", is checked by parseLaneTriage, which also copes with answers
 * that ignore the schema.
 */
export const MONITOR_LANE_TRIAGE_SCHEMA = {
  type: 'object',
  required: ['verdict', 'reason'],
  additionalProperties: false,
  properties: {
    verdict: {
      type: 'string',
      enum: [...VERDICTS],
      description:
        'What becomes of the lane. "append_correction" costs no rescue budget; "give_up" lets the lane fail and escalate to the human gate.',
    },
    reason: text('Why, for the person who follows the run.'),
    targetStepId: text('The step from which the lane is done again.'),
    guidance: text('What the lane must do differently; with "append_correction" the suggested correction.'),
    taskBody: text('With "adjust_and_retry": the whole new text of the task.'),
    progress: {
      type: 'string',
      enum: ['converging', 'repeating'],
      description: 'Needed to send a lane back that was rescued before.',
    },
    releaseDependents: {
      type: 'boolean',
      description: 'Lets the waiting lanes run although this one fails.',
    },
    environmentAction: text('With "fix_environment": one of the listed actions.'),
    followUps: {
      type: 'array',
      items: { type: 'string' },
      description: 'With "accept": what is left to do.',
    },
  },
};

// The question

export function buildLaneTriagePrompt(
  context: MonitorContext,
  history: HistorySnapshot,
  request: LaneTriageRequest,
): string {
  // Title, task text and error come from elsewhere: the title is put on one line and the others
  // are fenced, so that they stand apart from the instructions around them.
  const { taskRef, taskTitle, taskBody, stepId, failureKind, attempt, innerStepIds } = request;
  const chain = innerStepIds.map((id) => `\`${id}\``).join(' → ');
  // The same list that resolveLaneTargetStep checks against, so the prompt offers exactly the
  // steps that the answer may name.
  const targets = allowedTargets(request).map((id) => `\`${id}\``);
  const main = [
    monitorCharter(context),
    `A lane of the sprint failed. It works on the task **${taskRef}**${taskTitle && ` (${oneLine(taskTitle)})`}:`,
    fencedMarkdown(taskBody.trim() || '(the task has no text)'),
    `It failed at \`${stepId}\` (${failureKind}) on attempt ${attempt}:`,
    fencedMarkdown(request.errorExcerpt.trim() || '(no error text)'),
    request.stage === 'early'
      ? 'The lane is about to make its final attempt, and you may steer it. Without you it goes back as usual.'
      : 'The lane has no attempts left. Without you it fails.',
    `Steps of a lane, in order: ${chain || '(none)'}. It can be sent back to ${targets.join(', ') || 'none of them'}.`,
    ...historyParts(history),
    VERDICT_MENU,
    'Before you decide, you may look into the worktree with the read-only tools Read, Grep and Glob.',
  ];
  // The main parts are joined by blank lines, the optional sections by nothing: each of those is
  // either empty or brings its own leading blank line.
  return [
    main.join('\n\n'),
    environmentSection(request),
    dependentsSection(request),
    priorRescuesSection(request),
    commitIntegrityTriageSection(request),
  ].join('');
}

/**
 * "fix_environment" is missing from this menu on purpose of the layout: environmentSection
 * describes it, and only when there are actions to choose from.
 */
const VERDICT_MENU = `Choose one verdict, and always give a \`reason\`:
- \`give_up\`: nothing is done for the lane; it escalates to the human gate.
- \`retry\`: the lane is done again from \`targetStepId\`. Its agents are fresh and get your \`guidance\`, which must say concretely what to do differently. It costs one of the run's few rescues.
- \`adjust_and_retry\`: the same, after the task's text was replaced by \`taskBody\`. For a task that asks for the wrong thing.
- \`append_correction\`: nothing is done again and no rescue budget is spent. Your \`reason\` and the correction in \`guidance\` are written down for people.
- \`accept\`: the task's substance is done and what failed is minor. The lane goes on past the failing step; name what is left to do as \`followUps\`.`;

/**
 * Three cases: nothing known about the environment gives no section, a report without actions is
 * shown alone, and a report with actions also explains "fix_environment". If that verdict comes
 * without an offered action, parseLaneTriage turns it into "give_up".
 */
export function environmentSection({ environment }: LaneTriageRequest): string {
  if (!environment) return '';
  const { report, actions } = environment;
  const head = `\n\nWORKTREE ENVIRONMENT (as the host sees it):\n${report}\n`;
  if (actions.length === 0) return `${head}No environment actions are available in this worktree.`;
  const named = actions.map((action) => `\`${action}\``).join(', ');
  return `${head}Available environment actions: ${named}.
- \`fix_environment\`: use it when the failure comes from the worktree and not from the lane's work (a tool reported as \`command not found\`, a module that cannot be resolved because dependencies are missing). Set \`environmentAction\` to one of the listed actions. The host runs it at most once per run and re-drives the lane from \`targetStepId\` with the \`guidance\`; it does not spend the run's rescue pool.`;
}

/**
 * Asks whether waiting lanes may run although this one fails. It is left out at the early stage,
 * where the lane still has its final attempt and "give_up" does not fail it.
 */
export function dependentsSection({ dependents = [], stage }: LaneTriageRequest): string {
  if (dependents.length === 0 || stage === 'early') return '';
  const named = dependents.map(({ taskRef, taskTitle }) => {
    const title = oneLine(taskTitle);
    // An empty title adds nothing, so the entry is just the bold ref without empty parentheses.
    return `**${taskRef}**${title && ` (${title})`}`;
  });
  return `\n\nLANES WAITING ON THIS ONE: ${named.join(', ')}. If this lane fails, they are blocked and never start. If you let it fail (\`give_up\` or \`append_correction\`) but what they consume from it (the interface, module, procedure or data) is already committed and working, set \`releaseDependents: true\` so that they run anyway.`;
}

/**
 * Shows each earlier rescue with its failure and guidance, so that the supervisor can tell
 * progress from repetition. The rule about `progress` in the last paragraph is enforced by
 * parseLaneTriage, so the two must change together.
 */
export function priorRescuesSection({ priorRescues = [] }: LaneTriageRequest): string {
  if (priorRescues.length === 0) return '';
  const times = `${priorRescues.length} time${priorRescues.length === 1 ? '' : 's'}`;
  const rescues = priorRescues.map(
    ({ failureKind, stepId, errorExcerpt, guidance }, index) =>
      `Rescue ${index + 1} answered a \`${failureKind}\` failure at \`${stepId}\`:\n${fencedMarkdown(errorExcerpt)}\nGuidance given: ${oneLine(guidance)}`,
  );
  return [
    `\n\nTHIS LANE WAS ALREADY RESCUED ${times}. Compare the current failure with what the earlier rescue(s) answered:`,
    ...rescues,
    'Another `retry` or `adjust_and_retry` is allowed only with `progress: "converging"`: the lane fixed what it was told and now fails on different, real defects. When it fails on the same problem again, say `progress: "repeating"` and prefer `append_correction` or `give_up`. A re-drive without "converging" is refused.',
  ].join('\n\n');
}

/**
 * Redefines "accept" and "retry" for this one kind of failure, where the steps passed and the
 * question is whose the uncommitted paths are. It comes last in the prompt, after the general menu
 * that it narrows.
 */
export function commitIntegrityTriageSection({ failureKind }: LaneTriageRequest): string {
  if (failureKind !== 'commit-integrity') return '';
  return `\n\nTHIS IS A COMMIT-INTEGRITY FAILURE, not a code defect. Every step of the lane passed; the only question is whether it left its own work uncommitted. The lanes of a sprint share one worktree, so uncommitted paths can belong to a sibling lane that is still at work. Compare the listed paths with what this task is about; you may read those files in the worktree.
- \`accept\` means here: the lane's own work is committed already (or the task needed no change) and the paths belong to other work, so the host integrates the lane as it stands. \`reason\` is required and names whose the paths are and why. \`followUps\` is not needed.
- \`retry\`, usually from the first step and with \`guidance\` that names the files to commit: the paths are this task's work.
- When the error says that the committed tree carries files under \`.halvoran/build-slots/\` (build output of lanes), or that git could not verify whether it does, ownership is not the question and \`accept\` is not available. Choose \`retry\` with guidance to check and untrack them as the error says (the check runs again when the lane ends), or \`give_up\`.`;
}

// The answer

export function laneGiveUp(reason: string): LaneTriageDecision {
  return { verdict: 'give_up', reason };
}

/** When the supervisor's own agent failed. */
export function laneUnjudged(error: string): LaneTriageDecision {
  // The verdict is "give_up" either way. A systemic error is also kept on the decision, and
  // laneDecisionSummary then says that the lane has to wait and not that it fails.
  const decision = { verdict: 'give_up', reason: 'The supervisor could not be asked.' } as const;
  return isSystemicStepError(error) ? { ...decision, systemicError: error } : decision;
}

/** Whatever the host could not carry out as it stands is "give_up". */
export function parseLaneTriage(answer: unknown, request: LaneTriageRequest): LaneTriageDecision {
  // An answer that is no object is read as one without fields and ends as "no usable verdict", so
  // nothing is thrown here.
  const fields = isRecord(answer) ? answer : {};
  const textOf = (name: string) => {
    const value = fields[name];
    // Blank text counts as missing: `"  "` becomes undefined, and `" Boil first "` becomes `"Boil
    // first"`.
    return (typeof value === 'string' && value.trim()) || undefined;
  };
  // Looking the name up in VERDICTS, and not casting the field, gives a typed verdict or undefined
  // for anything else.
  const verdict = VERDICTS.find((name) => name === fields['verdict']);
  const reason = textOf('reason') ?? '';
  const guidance = textOf('guidance');
  // Only a literal `true` releases the waiting lanes; the string `"true"` does not. Otherwise this
  // is `false`, and spreading that adds no key.
  const released = fields['releaseDependents'] === true && { releaseDependents: true };
  if (!verdict) return laneGiveUp('The supervisor gave no usable verdict.');
  // From here on each verdict copies only the fields that belong to it. A `targetStepId` sent
  // along with "give_up" is dropped.
  if (verdict === 'give_up') return { verdict, reason, ...released };
  if (verdict === 'append_correction') return { verdict, reason, ...(guidance && { guidance }), ...released };
  if (verdict === 'accept') {
    const followUps = textsIn(fields['followUps']);
    return { verdict, reason, ...(followUps.length > 0 && { followUps }) };
  }

  // The verdicts that are left all send the lane back, so they share the need for a step that it
  // can go back to.
  const targetStepId = resolveLaneTargetStep(fields['targetStepId'], request);
  if (!targetStepId) return laneGiveUp('The supervisor named no step that the lane could go back to.');
  // Stands before the checks on progress and guidance, so neither applies to it: a mended
  // environment can be tried without "converging", and missing guidance is filled in.
  if (verdict === 'fix_environment') {
    // The action must match an offered one exactly. Without an environment, or with an empty list,
    // nothing matches.
    const action = request.environment?.actions.find((name) => name === fields['environmentAction']);
    if (!action)
      return laneGiveUp('The supervisor asked for a change of the environment that is not on offer.');
    const news = `The environment was mended (\`${action}\`). Do again what failed because of it.`;
    return { verdict, reason, targetStepId, guidance: guidance ?? news, action };
  }
  // A lane without earlier rescues needs no `progress`. After one, a missing value counts like
  // "repeating", so that a lane is not sent back again unless progress is claimed outright.
  if (request.priorRescues?.length && fields['progress'] !== 'converging') {
    return laneGiveUp('The lane was rescued before and is not getting closer.');
  }
  // The agents of a retried lane start fresh, so without guidance they would have nothing new to
  // go by.
  if (!guidance) return laneGiveUp('The supervisor did not say what the lane should do differently.');
  if (verdict === 'retry') return { verdict, reason, targetStepId, guidance };
  // Checked last because only "adjust_and_retry" gets this far. The text replaces the task's whole
  // body, so an empty one is refused.
  const taskBody = textOf('taskBody');
  if (!taskBody) return laneGiveUp('The supervisor wanted to change the task, but gave it no new text.');
  return { verdict, reason, targetStepId, guidance, taskBody };
}

/** Never a later step than the one that failed: that would skip the very work that is missing. */
export function resolveLaneTargetStep(raw: unknown, request: LaneTriageRequest): string | undefined {
  const allowed = allowedTargets(request);
  // A step left out and a wrong one differ. Null, undefined or blank means the first allowed step;
  // an unknown name or a number such as 7 gives undefined, and parseLaneTriage then gives up.
  const isLeftOpen = raw == null || (typeof raw === 'string' && !raw.trim());
  return isLeftOpen ? allowed[0] : allowed.find((id) => id === raw);
}

/**
 * With the steps implement, test, review and a failure at test, the result is implement and test.
 * The end of a slice is exclusive, hence the `+ 1`. A failing step that is not in the chain has no
 * position to cut at, so all steps stay allowed.
 */
function allowedTargets({ innerStepIds, stepId }: LaneTriageRequest): string[] {
  const failedAt = innerStepIds.indexOf(stepId);
  return failedAt < 0 ? innerStepIds : innerStepIds.slice(0, failedAt + 1);
}

/**
 * Reads a list that may be anything: `[" docs ", 7, ""]` becomes `["docs"]`, and something that is
 * no array becomes an empty list.
 */
function textsIn(list: unknown): string[] {
  const items: unknown[] = Array.isArray(list) ? list : [];
  return items.flatMap((item) => (typeof item === 'string' && item.trim() ? [item.trim()] : []));
}

// What people hear. The host may still decline, so nothing is said to be done.

export function laneFailureAnnouncement(request: LaneTriageRequest): string {
  // Said before the supervisor is asked; laneDecisionSummary follows with the outcome. The early
  // text promises a final attempt, the other does not.
  const { taskRef, stepId, failureKind, attempt, stage } = request;
  return stage === 'early'
    ? `↻ **${taskRef}** failed at \`${stepId}\` (attempt ${attempt}). Triaging the lane before its final attempt…`
    : `⚠ **${taskRef}** failed at \`${stepId}\` (${failureKind}, attempt ${attempt}). Triaging the lane…`;
}

/**
 * Words the decision as an intention, with one text per verdict. The union is switched on
 * `verdict`, which gives each case access to its own fields, such as `action` or `targetStepId`.
 */
export function laneDecisionSummary(request: LaneTriageRequest, decision: LaneTriageDecision): string {
  const { taskRef, stepId, failureKind, stage } = request;
  const { reason } = decision;
  // Carries its own leading space, so an empty reason leaves no gap at the end of the sentence.
  const because = reason && ` ${reason}`;
  switch (decision.verdict) {
    case 'give_up': {
      const { systemicError, releaseDependents } = decision;
      // Goes before the stage: when the supervisor itself could not run, neither "loops back as
      // usual" nor "letting the lane fail" would be true.
      if (systemicError) {
        return `⏸ **${taskRef}**: I could not judge this. My own turn hit an environment-level condition, so the lane has to wait: ${systemicError}`;
      }
      // "give_up" at the early stage only means that no advice is given. The lane keeps its final
      // attempt, so the text must not announce a failure.
      if (stage === 'early') {
        return `↻ **${taskRef}**: no steering — the lane loops back for its final attempt as usual.${because}`;
      }
      return `✖ **${taskRef}**: no rescue — letting the lane fail.${because}${releasedNote(releaseDependents)}`;
    }
    case 'retry':
      return `▶ **${taskRef}**: rescue — re-drive the lane from \`${decision.targetStepId}\`. ${reason}\n\nGuidance: ${decision.guidance}`;
    case 'adjust_and_retry':
      return `▶ **${taskRef}**: rescue with an ADJUSTED task body — re-drive the lane from \`${decision.targetStepId}\`. ${reason}\n\nGuidance: ${decision.guidance}`;
    case 'append_correction': {
      const correction = decision.guidance ? `\n\nSuggested correction: ${decision.guidance}` : '';
      return `✎ **${taskRef}**: no rescue — recording a correction instead (advisory, no rescue spent). ${reason}${correction}${releasedNote(decision.releaseDependents)}`;
    }
    case 'fix_environment':
      return `🔧 **${taskRef}**: environment fix — run \`${decision.action}\`, then re-drive the lane from \`${decision.targetStepId}\`. ${reason}`;
    case 'accept':
      // For uncommitted paths there is no failing step to pass and no follow-up to file, so the
      // general text would mislead.
      return failureKind === 'commit-integrity'
        ? `✔ **${taskRef}**: accept — the uncommitted changes are not this lane's, so integrate it as it stands. ${reason}`
        : `✔ **${taskRef}**: accept — the task's substance is done; continuing past \`${stepId}\` and filing ${decision.followUps?.length ?? 0} follow-up(s). ${reason}`;
  }
}

function releasedNote(isReleased: boolean | undefined): string {
  return isReleased ? '\n\nThe tasks that wait for it are to run all the same.' : '';
}
