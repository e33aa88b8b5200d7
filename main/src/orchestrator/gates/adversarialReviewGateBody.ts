/** The gate at which a person accepts a design, with what its reviewer raised. */
import { HUMAN_GATE_SOURCE_PREFIX } from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { parseTimestamp } from '../../../../shared/utils/timestamps';
import { statement } from '../../database/statement';
import { type AdversarialReviewEntry, parseAdversarialReviewDoc } from '../adversarialReviewDoc';
import { gateDecisionFromResolution } from '../gateDecision';

/**
 * Follows HUMAN_GATE_SOURCE_PREFIX in the source of the gate's review items, and is spelled out
 * again in the ARMS table of the gate side effects. A change in one place only would lose the
 * earlier answers or the effects of an approval.
 */
export const APPROVE_DESIGN_STEP_ID = 'approve-design';

export interface ReviewBound {
  /** Milliseconds since the epoch. What was reported earlier belongs to an earlier round. */
  reportedSinceMs?: number | null;
}

const reviewOf = statement<[runId: string], { id: string; payload_json: string | null }>(
  "SELECT id, payload_json FROM artifacts WHERE run_id = ? AND atype = 'adversarial-review'",
);
/**
 * Asked apart from the review itself: if this query fails, only the age is lost and the review is
 * still shown.
 */
const reportTimeOf = statement<[runId: string], { reported_at: string | null }>(
  "SELECT reported_at FROM artifacts WHERE run_id = ? AND atype = 'adversarial-review'",
);

export interface CurrentReview {
  artifactId: string;
  markdown: string;
}

/** The bound can only hide a review. One whose age nobody knows counts as current. */
export function readAdversarialReview(
  db: DatabaseLike,
  runId: string,
  { reportedSinceMs }: ReviewBound = {},
): CurrentReview | undefined {
  try {
    const row = reviewOf(db).get(runId);
    const payload = parsedJson(row?.payload_json ?? '');
    const markdown = isRecord(payload) ? payload['markdown'] : undefined;
    // A missing row, an unreadable payload and blank text all count as no review.
    if (!row || typeof markdown !== 'string' || !markdown.trim()) return undefined;
    const reportedAtMs = readAdversarialReviewReportedAtMs(db, runId);
    // Stored times may hold whole seconds, and a review of this very second is not an old one.
    const isStale =
      reportedSinceMs != null &&
      reportedAtMs !== null &&
      Math.floor(reportedAtMs / 1000) < Math.floor(reportedSinceMs / 1000);
    // With a bound of 5900 ms, a report at 5000 ms falls in the same second 5 and is kept, while
    // one at 4999 ms falls in second 4 and is hidden. Without a bound or a report time, nothing is
    // hidden.
    return isStale ? undefined : { artifactId: row.id, markdown };
  } catch {
    return undefined; // an older database knows no such documents
  }
}

export function readAdversarialReviewMarkdown(
  db: DatabaseLike,
  runId: string,
  bound?: ReviewBound,
): string | undefined {
  return readAdversarialReview(db, runId, bound)?.markdown;
}

export function readAdversarialReviewReportedAtMs(db: DatabaseLike, runId: string): number | null {
  try {
    const reportedAt = reportTimeOf(db).get(runId)?.reported_at;
    // A missing or unreadable time ends as null, meaning unknown. Accepted risks then carry 0 in
    // their source in place of the time.
    const ms = reportedAt ? parseTimestamp(reportedAt).getTime() : Number.NaN;
    return Number.isNaN(ms) ? null : ms;
  } catch {
    return null;
  }
}

/**
 * Dismissed gates are left out by the status. Their empty note would otherwise be read as a
 * verdict.
 */
const earlierAnswers = statement<[runId: string, source: string], { resolution: string | null }>(`
  SELECT resolution FROM review_items
  WHERE run_id = ? AND source = ? AND kind = 'decision' AND status = 'resolved'`);

export function composeApproveDesignGateBody(db: DatabaseLike, runId: string, bound?: ReviewBound): string {
  const markdown = readAdversarialReviewMarkdown(db, runId, bound);
  const answers = earlierAnswers(db).all(runId, HUMAN_GATE_SOURCE_PREFIX + APPROVE_DESIGN_STEP_ID);
  // The verdict is read as everywhere else, so older free text containing "revise" counts too,
  // unless it also contains "reject". Notes of revise, approve and revise give 2, and the text
  // says "2 times".
  const revisions = answers.filter(
    ({ resolution }) => gateDecisionFromResolution(resolution) === 'revise',
  ).length;
  const round = revisions > 0 ? [`You have sent the design back ${times(revisions)} so far.`, ''] : [];
  // Also reached when a review exists but is older than the bound. The footer then has to be the
  // one that promises no accepted risks.
  if (markdown === undefined) {
    return [...round, '**No adversarial review this round.**', renderChoicesFooter(true)].join('\n');
  }
  const { blocking, findings } = parseAdversarialReviewDoc(markdown);
  const counts = `**The reviewer raised ${counted(blocking, 'blocking entry', 'blocking entries')} and ${counted(findings, 'finding', 'findings')}.**`;
  const lists = [...listed('Blocking', blocking), ...listed('Findings', findings)];
  return [...round, counts, ...lists, renderChoicesFooter()].join('\n');
}

/** One text for both, so that what the buttons do never differs between them. */
export function renderChoicesFooter(stale = false): string {
  // The flag also covers a run that has no review at all; either way there are no findings to hand
  // to the design steps.
  const revise = stale
    ? 'The design steps run again and the reviewer re-reviews the result. Use this when the design has to change before anything is built.'
    : 'The design steps run again with these findings as feedback, and the reviewer re-reviews the result. Use this when a blocking defect has to be fixed before anything is built.';
  // The logging is done by fileAcceptedRisks in the gate side effects, which takes blocking
  // entries as well as findings. The wording and that method have to change together.
  const approve = stale
    ? "The previous round's critique is not logged as accepted risks; the run moves on."
    : 'Every finding above is logged as a non-blocking accepted-risk finding in the review queue, linked to the Adversarial review tab, so nothing is lost — it just stops holding the run up.';
  return [
    '',
    '**Your two choices:**',
    '',
    `- **Revise** — rerun planning. ${revise}`,
    `- **Approve** — continue. ${approve}`,
  ].join('\n');
}

/**
 * An empty group gives no lines, so no heading stands without a list. The blank lines set the
 * heading apart from the text around it in Markdown. An entry without a "what" ends after its
 * title, with no dangling dash.
 */
function listed(heading: string, entries: readonly AdversarialReviewEntry[]): string[] {
  if (entries.length === 0) return [];
  return [
    '',
    `**${heading}**`,
    '',
    ...entries.map(({ id, title, what }) => `- ${id} ${title}${what ? ` — ${what}` : ''}`),
  ];
}

/**
 * Only exactly one takes the singular, so an empty list reads "0 findings".
 */
function counted(entries: readonly unknown[], one: string, many: string): string {
  return `${entries.length} ${entries.length === 1 ? one : many}`;
}

function times(count: number): string {
  return count === 1 ? 'once' : `${count} times`;
}
