/** What the supervisor is asked about a design that its review calls broken: another round, or on to the people? */
import { fencedMarkdown, oneLine } from '../../../../../shared/utils/foreignText';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { type AdversarialReviewEntry, normalizeAdversarialId } from '../../adversarialReviewDoc';
import type {
  ReviewLoopDecision,
  ReviewLoopRequest,
  ReviewRoundSummary,
  SetAsideEntry,
} from '../controllerTypes';
import { historyParts, type MonitorContext, monitorCharter } from './chatPrompts';
import { digestRunSection, type HistorySnapshot } from './historyDigests';

const text = { type: 'string' } as const;

/**
 * Only `verdict` and `rationale` are required. That "loop" needs at least one entry to address is
 * not expressed here; `parseReviewLoopDecision` enforces it.
 */
export const MONITOR_REVIEW_LOOP_SCHEMA = {
  type: 'object',
  required: ['verdict', 'rationale'],
  additionalProperties: false,
  properties: {
    verdict: { type: 'string', enum: ['loop', 'stop'] },
    rationale: text,
    address: { type: 'array', items: text, description: 'With "loop": ids of the entries to fix next.' },
    setAside: {
      type: 'array',
      items: {
        type: 'object',
        required: ['id', 'reason'],
        additionalProperties: false,
        properties: { id: text, reason: text },
      },
    },
    guidance: { type: 'string', description: 'With "loop": what the next revision should heed.' },
  },
};

export function buildReviewLoopPrompt(
  context: MonitorContext,
  history: HistorySnapshot,
  {
    stepId,
    loopbackStepId,
    round,
    lapsUsed,
    maxLaps,
    reviewMarkdown,
    parsed,
    priorRounds,
  }: ReviewLoopRequest,
): string {
  // Trimmed so that a blank digest can be left out below, instead of adding an empty section to
  // the prompt.
  const digest = digestRunSection(history).trim();
  return [
    monitorCharter(context),
    `The review \`${stepId}\` of the run's design has blocking entries. This is round ${round}; ${lapsUsed} of ${maxLaps} revisions are used. The review:`,
    fencedMarkdown(reviewMarkdown),
    `Blocking entries:\n${digestEntries(parsed.blocking)}`,
    `Advisory entries:\n${digestEntries(parsed.findings)}`,
    `Earlier rounds:\n${digestPriorRounds(priorRounds)}`,
    ...(digest ? [digest] : []),
    ...historyParts(history),
    `Decide:
- "loop": the design is revised once more, from \`${loopbackStepId}\`. Name as \`address\` the entries worth fixing, and as \`guidance\` what the revision should heed.
- "stop": another round would not get anywhere. The entries that are left go to the design gate, where a person decides.
With either you may set entries aside that are not worth a revision: \`setAside\`, each with its reason. They are filed as findings that block nobody.`,
  ].join('\n\n');
}

function digestEntries(entries: readonly AdversarialReviewEntry[]): string {
  if (entries.length === 0) return '- (none)';
  // Titles come out of the review's text. `oneLine` keeps a title with line breaks from spilling
  // out of its list item.
  return entries.map(({ id, severity, title }) => `- ${id} (${severity}) — ${oneLine(title)}`).join('\n');
}

export function digestPriorRounds(rounds: readonly ReviewRoundSummary[]): string {
  if (rounds.length === 0) return '- (this is the first round)';
  return rounds
    .map(({ round, blockingIds, blockingTitles }) => {
      // Ids and titles belong together by position, and the titles may run short: ids AR-1 and
      // AR-2 with the single title "Leak" give "AR-1 (Leak); AR-2 (untitled)".
      const entries = blockingIds.map(
        (id, index) => `${id} (${oneLine(blockingTitles[index] ?? '') || 'untitled'})`,
      );
      return `- round ${round}: ${entries.join('; ') || 'no blocking entries'}`;
    })
    .join('\n');
}

/** Undefined when it decides nothing; the rounds then go on by themselves. */
export function parseReviewLoopDecision(
  answer: unknown,
  { parsed }: ReviewLoopRequest,
): ReviewLoopDecision | undefined {
  if (!isRecord(answer)) return undefined;
  const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  // Advisory entries count as well as blocking ones, so either kind can be addressed or set aside.
  // Ids that this review does not have are dropped. The review's own ids are compared as they
  // stand; only those of the answer are normalized.
  const validIds = new Set([...parsed.blocking, ...parsed.findings].map(({ id }) => id));
  // Has to come before `setAside`, which leaves out whatever is addressed here.
  const address = cleanAddressIds(answer['address'], validIds);
  const setAside = cleanSetAside(answer['setAside'], validIds, address);
  const rationale = textOf(answer['rationale']);
  // With "stop", `address` and `guidance` are ignored, but entries named in both lists are still
  // missing from `setAside`.
  if (answer['verdict'] === 'stop') return { verdict: 'stop', rationale, setAside };
  // A "loop" whose ids are all unknown names nothing to fix, so it counts as no decision, like an
  // unknown verdict.
  if (answer['verdict'] !== 'loop' || address.length === 0) return undefined;
  const guidance = textOf(answer['guidance']);
  return { verdict: 'loop', rationale, steering: { address, setAside, ...(guidance && { guidance }) } };
}

export function cleanAddressIds(raw: unknown, validIds: ReadonlySet<string>): string[] {
  const items: unknown[] = Array.isArray(raw) ? raw : [];
  // Normalized before duplicates are removed, so that two spellings of one id become one entry.
  // Items that are not strings are skipped, and the order of first mention stays.
  const ids = items.flatMap((item) => (typeof item === 'string' ? [normalizeAdversarialId(item)] : []));
  return [...new Set(ids)].filter((id) => validIds.has(id));
}

/** An entry that is to be fixed as well is fixed. */
export function cleanSetAside(
  raw: unknown,
  validIds: ReadonlySet<string>,
  address: readonly string[],
): SetAsideEntry[] {
  // Keeps one reason for each id, in the order in which the ids were first accepted.
  const reasons = new Map<string, string>();
  for (const item of Array.isArray(raw) ? (raw as unknown[]) : []) {
    if (!isRecord(item) || typeof item['id'] !== 'string') continue;
    const id = normalizeAdversarialId(item['id']);
    // The first mention wins. With AR-1 addressed, a list of AR-1, AR-2 and AR-2 again leaves one
    // AR-2, with the reason given first.
    if (!validIds.has(id) || address.includes(id) || reasons.has(id)) continue;
    const reason = typeof item['reason'] === 'string' ? item['reason'].trim() : '';
    // A missing or blank reason does not cost the entry its place; it gets a placeholder.
    reasons.set(id, reason || '(no reason given)');
  }
  return [...reasons].map(([id, reason]) => ({ id, reason }));
}

/**
 * Tells people what was decided. The entries set aside sit directly on a "stop", but under
 * `steering` on a "loop", so the two branches read them from different places.
 */
export function reviewLoopSummary(
  { round, loopbackStepId }: ReviewLoopRequest,
  decision: ReviewLoopDecision,
): string {
  const { rationale } = decision;
  if (decision.verdict === 'stop') {
    const fate = 'no further automatic revision — the surviving entries go to the design gate.';
    return `✖ Review round ${round}: ${fate} ${rationale}${setAsideLine(decision.setAside)}`;
  }
  const { address, setAside, guidance } = decision.steering;
  const named = address.map((id) => `\`${id}\``).join(', ');
  const advice = guidance ? `\n\nGuidance: ${guidance}` : '';
  return `▶ Review round ${round}: revising again from \`${loopbackStepId}\` — address ${named}. ${rationale}${advice}${setAsideLine(setAside)}`;
}

/**
 * Brings its own blank line along, so that an empty list adds nothing at all to the summary.
 */
function setAsideLine(setAside: readonly SetAsideEntry[]): string {
  if (setAside.length === 0) return '';
  return `\n\nSet aside (to be filed as findings): ${setAside.map(({ id, reason }) => `\`${id}\` (${reason})`).join(', ')}`;
}
