/** What the supervisor is asked where a run waits for a person. It only advises; the person decides. */
import { HUMAN_GATE_SOURCE_PREFIX } from '../../../../../shared/types/reviews';
import { fencedMarkdown, oneLine } from '../../../../../shared/utils/foreignText';
import { isRecord } from '../../../../../shared/utils/isRecord';
import type { GateEscalation } from '../controllerTypes';
import type { PendingBlockingItem } from '../gateTypes';
import type {
  BlockingItemDecision,
  BlockingItemsRequest,
  EscalationReviewItem,
  GateEscalationDecision,
  GateEscalationRequest,
} from '../monitorTypes';
import { historyParts, type MonitorContext, monitorCharter } from './chatPrompts';
import { digestRunSection, type HistorySnapshot } from './historyDigests';

/**
 * Compared both with the step id of a gate and with the remainder of an item's source once its
 * prefix is cut off.
 */
export const DESIGN_GATE = 'approve-design';

/** What each answer does. The words alone mislead. */
const DESIGN_GATE_CHOICES: Record<string, string> = {
  continue:
    'approve the design, log every remaining entry of the adversarial review as a non-blocking accepted-risk finding, and continue',
  rerun: 'send the design back: its steps run again against the review, which costs turns',
  dismiss: 'continue without logging anything; the remaining entries are dropped from the run',
};
/**
 * Applies to every gate except the design gate. The keys are the valid choices and the values are
 * the effects shown in the prompt, so both tables must stay within the `choice` enum of the gate
 * schema.
 */
const PLAIN_GATE_CHOICES: Record<string, string> = {
  approve: 'accept and resume the run',
  reject: 'end the run rejected; its drafts are torn down, which cannot be undone',
};

function choicesOfGate(stepId: string): Record<string, string> {
  return stepId === DESIGN_GATE ? DESIGN_GATE_CHOICES : PLAIN_GATE_CHOICES;
}

/** The answers that can be recommended for something that holds up a run. */
export function choicesOfItem({ kind, source }: Pick<PendingBlockingItem, 'kind' | 'source'>): string[] {
  // An item that stands for a gate offers that gate's own choices, whatever its kind. The source
  // "gate:human-step:approve-design" loses its prefix, leaving "approve-design", and gives
  // "continue", "rerun" and "dismiss". A null source falls through to the choice by kind.
  if (source?.startsWith(HUMAN_GATE_SOURCE_PREFIX)) {
    return Object.keys(choicesOfGate(source.slice(HUMAN_GATE_SOURCE_PREFIX.length)));
  }
  return kind === 'decision' ? ['approve', 'reject'] : ['resolve', 'dismiss'];
}

/**
 * Doubles as a marker: gateEscalationSummary compares with it to leave the rationale out.
 */
const NO_RATIONALE = '(none given)';

function rationaleIn(answer: Record<string, unknown>): string {
  const { rationale } = answer;
  // `||` and not `??`, because a blank rationale trims to an empty string and must also become the
  // placeholder.
  return (typeof rationale === 'string' && rationale.trim()) || NO_RATIONALE;
}

// A gate

export const MONITOR_GATE_ESCALATION_SCHEMA = {
  type: 'object',
  required: ['action', 'rationale'],
  additionalProperties: false,
  properties: {
    action: {
      type: 'string',
      enum: ['recommend', 'pass'],
      description: 'A recommendation without a valid choice is downgraded to `pass`.',
    },
    choice: { type: 'string', enum: ['approve', 'reject', 'continue', 'rerun', 'dismiss'] },
    rationale: { type: 'string' },
  },
};

/**
 * Puts the gate's question first, then the supervisor's own earlier decisions, the review queue,
 * the history and the deliverables, and closes with the choices. The menu comes from the same
 * table that parseGateEscalation checks against, so what is offered is what is accepted.
 */
export function buildGateEscalationPrompt(
  context: MonitorContext,
  history: HistorySnapshot,
  { stepId, stepName, title, body, reviewItems, escalation }: GateEscalationRequest,
): string {
  // Name and title are put through oneLine because they stand inside a sentence. The body may hold
  // markdown of its own and is therefore fenced.
  const gate = [
    monitorCharter(context),
    `The run waits for a person at the gate "${oneLine(stepName)}" (\`${stepId}\`). The question is "${oneLine(title)}":`,
    fencedMarkdown(body.trim() || '(no text)'),
  ].join('\n\n');
  const rest = [
    `What the run has filed in the review queue:\n${digestEscalationItems(reviewItems)}`,
    ...historyParts(history),
  ].join('\n\n');
  // The two digests are appended without a separator because they may be empty.
  // digestGateEscalation brings its own leading blank line; joining it like the other parts would
  // leave a gap whenever there is nothing to tell.
  return [
    `${gate}${digestGateEscalation(escalation)}\n\n${rest}${digestRunSection(history)}`,
    gateChoiceMenuText(stepId),
    'Your answer is advice only. It resolves nothing, and the gate keeps waiting for a person. Answer "pass" when it is a judgement call, or when you would rather see changes than any of these choices, and name them in your rationale. Let the first sentence of the rationale stand by itself.',
  ].join('\n\n');
}

export function gateChoiceMenuText(stepId: string): string {
  const choices = Object.entries(choicesOfGate(stepId));
  const lines = choices.map(([choice, effect]) => `- "${choice}": ${effect}`);
  return ['What you can recommend at this gate:', ...lines].join('\n');
}

export function digestEscalationItems(items: readonly EscalationReviewItem[]): string {
  // An explicit line for the empty queue keeps the heading in the prompt from standing over
  // nothing.
  if (items.length === 0) return '- (this run has filed nothing in the review queue)';
  return items
    .map(({ status, kind, severity, source, title }) => {
      // Severity and source appear only when set: kind "finding" with severity "error" reads
      // "finding/error", and without a severity just "finding".
      const origin = source ? ` (source: ${source})` : '';
      return `- [${status}] ${kind}${severity ? `/${severity}` : ''}${origin} — ${oneLine(title)}`;
    })
    .join('\n');
}

/**
 * The defaults let a gate without any escalation, or one lacking `setAsideIds`, pass through to an
 * empty string.
 */
export function digestGateEscalation({ loopStopRationale, setAsideIds = [] }: GateEscalation = {}): string {
  const lines: string[] = [];
  if (loopStopRationale?.trim()) {
    lines.push(`- Why the automatic revision loop stopped: ${loopStopRationale.trim()}`);
  }
  if (setAsideIds.length > 0) {
    const filed = 'Entries you set aside (each already filed as a non-blocking finding)';
    lines.push(`- ${filed}: ${setAsideIds.join(', ')}`);
  }
  // The heading is written only when there is a line beneath it, so a blank stop rationale with no
  // ids adds nothing to the prompt.
  if (lines.length === 0) return '';
  return `\n\n${['How this gate was reached — YOUR own earlier decisions on this run:', ...lines].join('\n')}`;
}

/**
 * Never fails: anything that is not a valid recommendation becomes "pass". The step id is needed
 * because the schema allows the choices of all gates. "approve" at the design gate fits the schema
 * but is not among its choices, so it is downgraded with its rationale kept.
 */
export function parseGateEscalation(answer: unknown, stepId: string): GateEscalationDecision {
  if (!isRecord(answer)) return { action: 'pass', rationale: NO_RATIONALE };
  const rationale = rationaleIn(answer);
  // Comparing with the table's own keys also narrows the unknown value to a string, with undefined
  // for no match.
  const choice = Object.keys(choicesOfGate(stepId)).find((name) => name === answer['choice']);
  const isAdvice = answer['action'] === 'recommend' && choice !== undefined;
  return isAdvice ? { action: 'recommend', choice, rationale } : { action: 'pass', rationale };
}

export function gateEscalationSummary(
  { stepName }: Pick<GateEscalationRequest, 'stepName'>,
  decision: GateEscalationDecision,
): string {
  const { rationale } = decision;
  if (decision.action === 'recommend') {
    return `• Gate **${stepName}**: I recommend **${decision.choice}** — ${rationale} (advice only; the decision is yours).`;
  }
  // With a real rationale the text follows the sentence after a space; the placeholder would only
  // add noise.
  const why = rationale === NO_RATIONALE ? '' : ` ${rationale}`;
  return `• Gate **${stepName}**: no recommendation from me — this one is a judgement call.${why}`;
}

// Items that hold up the run

export const MONITOR_BLOCKING_ITEMS_SCHEMA = {
  type: 'object',
  required: ['decisions'],
  additionalProperties: false,
  properties: {
    decisions: {
      type: 'array',
      items: {
        type: 'object',
        required: ['reviewItemId', 'action', 'rationale'],
        additionalProperties: false,
        properties: {
          reviewItemId: { type: 'string' },
          action: { type: 'string', enum: ['resolve', 'recommend', 'pass'] },
          choice: { type: 'string', description: 'With "recommend": one of the choices named for the item.' },
          rationale: { type: 'string' },
        },
      },
    },
  },
};

export function buildBlockingItemsPrompt(
  context: MonitorContext,
  history: HistorySnapshot,
  { items }: BlockingItemsRequest,
): string {
  // Each item carries its own choices, since they depend on its kind and source and may differ
  // within one request.
  const blocks = items.map((item) => {
    const choices = choicesOfItem(item).map((choice) => `"${choice}"`);
    return `${digestBlockingItem(item)}\n\nChoices: ${choices.join(', ')}`;
  });
  return [
    monitorCharter(context),
    'The run cannot go on before these items of its review queue are settled:',
    ...blocks,
    ...historyParts(history),
    `Decide about each item, by its id:
- "resolve": only for a finding that is demonstrably taken care of already. Look into the worktree with Read, Grep and Glob first, and say in your rationale what you saw. The run then goes on without a person, so this is allowed a few times only.
- "recommend": a person decides, and reads your advice. Set \`choice\` to one of the item's choices; without one nothing is written.
- "pass": you have nothing to add.`,
  ].join('\n\n');
}

/**
 * The id is written out as code because the answer must repeat it for the decision to be matched
 * to its item. A finding with severity "error" and no source gets "(finding, error)".
 */
export function digestBlockingItem({ id, title, kind, severity, source, body }: PendingBlockingItem): string {
  const meta = [kind, ...(severity ? [severity] : []), ...(source ? [`source: ${source}`] : [])].join(', ');
  const text = body.trim();
  return [
    `### ${oneLine(title)}`,
    `- id: \`${id}\` (${meta})`,
    '',
    text ? fencedMarkdown(text) : '(this item has no body — judge from its title and the run history)',
  ].join('\n');
}

/**
 * Reads the entries one by one, so a malformed one is dropped without losing the rest. An answer
 * of the wrong shape gives an empty list. Ids are neither compared with the request nor checked
 * for duplicates here.
 */
export function parseBlockingItems(answer: unknown): BlockingItemDecision[] {
  const decisions: unknown = isRecord(answer) ? answer['decisions'] : undefined;
  return (Array.isArray(decisions) ? (decisions as unknown[]) : []).flatMap((decision) => {
    if (!isRecord(decision)) return [];
    const { reviewItemId, action, choice } = decision;
    if (typeof reviewItemId !== 'string') return [];
    if (action !== 'resolve' && action !== 'recommend' && action !== 'pass') return [];
    // A blank choice is left out altogether, so that the default in blockingItemsSummary can take
    // effect. The text is trimmed but not compared with choicesOfItem, since the items are not at
    // hand.
    const named = typeof choice === 'string' && choice.trim() ? { choice: choice.trim() } : {};
    return [{ reviewItemId, action, ...named, rationale: rationaleIn(decision) }];
  });
}

/** One note for all items. The host has done nothing yet, and a person may answer first. */
export function blockingItemsSummary(
  { items }: BlockingItemsRequest,
  decisions: readonly BlockingItemDecision[],
): string {
  const count = `${items.length} item${items.length === 1 ? '' : 's'}`;
  // An id that matches no item of the request is shown as it is, in place of a title.
  const titleOf = (id: string) => items.find((item) => item.id === id)?.title ?? id;
  const resolves = decisions
    .filter(({ action }) => action === 'resolve')
    .map(({ reviewItemId, rationale }) => `  - resolving **${titleOf(reviewItemId)}** — ${rationale}`);
  const recommendations = decisions
    .filter(({ action }) => action === 'recommend')
    .map(({ reviewItemId, choice = 'leave it to you', rationale }) => {
      return `  - **${titleOf(reviewItemId)}**: I would ${choice} — ${rationale}`;
    });
  // Entries with "pass" are in neither list, so a set of nothing but passes reads the same as no
  // decisions at all.
  if (resolves.length + recommendations.length === 0) {
    const need = items.length === 1 ? 'needs' : 'need';
    return `• Blocking review: ${count} still ${need} you — I had nothing to add. The run is parked.`;
  }
  // Added only when something is being resolved, because the note is worded before the outcome is
  // known. With recommendations alone there is nothing to qualify.
  const budget =
    "  - (a resolve lands only within the supervisor's resolve budget and only if nobody answered first — an item that stays pending was not resolved)";
  return [
    `• Blocking review (${count}):`,
    ...resolves,
    ...recommendations,
    ...(resolves.length > 0 ? [budget] : []),
  ].join('\n');
}
