/** What the supervisor is asked about a step that failed for good, and how its answer is read. */
import type { WorkflowStep } from '../../../../../shared/types/workflows';
import { fencedMarkdown, oneLine } from '../../../../../shared/utils/foreignText';
import { isRecord } from '../../../../../shared/utils/isRecord';
import type { TriageAdvice } from '../monitorTypes';
import { historyParts, type MonitorContext, monitorCharter } from './chatPrompts';
import type { HistorySnapshot } from './historyDigests';

/**
 * `guidance` is not required here, because only "retry" needs it; `parseTriageAdvice` refuses a
 * retry that comes without.
 */
export const MONITOR_TRIAGE_SCHEMA = {
  type: 'object',
  required: ['decision', 'rationale'],
  additionalProperties: false,
  properties: {
    decision: { type: 'string', enum: ['retry', 'escalate', 'fail'] },
    rationale: { type: 'string', description: 'Why, for the person who follows the run.' },
    guidance: {
      type: 'string',
      description: 'Only with "retry", and required there: what the next attempt must do differently.',
    },
  },
};

export function buildTriagePrompt(
  context: MonitorContext,
  step: WorkflowStep,
  error: string | undefined,
  history: HistorySnapshot,
): string {
  // The step's name is reduced to one line and the error is fenced, so that neither runs into the
  // instructions around it. A missing or blank error gets a placeholder.
  return [
    monitorCharter(context),
    `The step "${oneLine(step.name)}" (\`${step.id}\`) failed and has used up its own retries. Its error:`,
    fencedMarkdown(error?.trim() || '(no error text)'),
    ...historyParts(history),
    `Decide what becomes of the step:
- "retry": one more attempt, by a fresh agent that knows nothing of the earlier ones. Choose it only when you can say what that agent must do differently, and say it as \`guidance\`: concrete, with files and commands. A retry without such guidance is refused.
- "escalate": a person has to look at it.
- "fail": you recommend ending the run. A person still decides.`,
    'Before you decide, you may look into the worktree with the read-only tools Read, Grep and Glob.',
  ].join('\n\n');
}

/** Shorter than any instruction that an agent could act on. */
export const MIN_RETRY_GUIDANCE_CHARS = 20;

/** Nothing but "try again", "fix the error", "be more careful" and the like. */
export const VACUOUS_RETRY_GUIDANCE =
  /^(?:(?:please|just|simply|and|then|now|again|once more|this time|it|retry|try|run|fix|be|more careful|careful|the (?:step|task|error|issue|problem|failure)s?)(?:[\s,.;!]+|$))+$/i;

export function parseTriageAdvice(answer: unknown): TriageAdvice {
  // An answer that is no record becomes an empty one, so that it takes the same way out as an
  // unknown decision: a person is asked.
  const { decision, ...texts } = isRecord(answer) ? answer : {};
  if (decision !== 'retry' && decision !== 'escalate' && decision !== 'fail') {
    return { decision: 'escalate', rationale: 'unparseable triage verdict — escalating to human' };
  }
  const rationale = typeof texts['rationale'] === 'string' ? texts['rationale'] : '';
  // "escalate" and "fail" need no guidance, and any that was sent is left out of the advice.
  if (decision !== 'retry') return { decision, rationale };
  const guidance = typeof texts['guidance'] === 'string' ? texts['guidance'].trim() : '';
  // Each check catches what the other lets through. "Run the tests again" has 19 characters and is
  // too short; "Please try again, and fix the error" has 35 but consists of stock phrases only.
  // "Run the migration before the tests." passes, since one word outside the pattern is enough.
  if (guidance.length < MIN_RETRY_GUIDANCE_CHARS || VACUOUS_RETRY_GUIDANCE.test(guidance)) {
    const reason = 'retry downgraded: no actionable guidance';
    // The rationale is kept, so that the person can still read why the model wanted another
    // attempt.
    return { decision: 'escalate', rationale: `${rationale} (${reason})` };
  }
  return { decision, rationale, guidance };
}
