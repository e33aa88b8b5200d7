/** One decision about several ideas, or about their designs: each gets a verdict of its own. */
import {
  isIdeaVerdict,
  parseIdeaVerdictMap,
  serializeDesignVerdictMap,
  serializeIdeaVerdictMap,
  type VerdictMap,
} from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { ReviewItemError } from './reviewItemChanges';
import { parsePayload } from './reviewItemTable';

/** What a person sent, before anybody has looked at it. */
export type GivenVerdicts = Readonly<Record<string, string>>;

/**
 * The refs that `refsOf` reads from a payload are meant for both `fold` and `render`. `fold`
 * checks the verdicts against them and throws on a mismatch; `render` checks nothing and would
 * print "undefined" for a ref without a verdict.
 */
export interface BatchGate {
  /** As its step and its payload name it. */
  gate: 'approve-ideas' | 'approve-designs';
  /**
   * Empty when the payload lists no refs, and `fold` then refuses whatever verdicts come.
   */
  refsOf: (payloadJson: string | null) => string[];
  fold: (refs: readonly string[], verdicts: GivenVerdicts) => string;
  /** For the agent that asked, which reads no inbox. */
  render: (refs: readonly string[], verdicts: GivenVerdicts) => string;
}

/**
 * The two gates differ in the payload field they read, in how the checked map is serialized and in
 * the closing advice. The checks and the line format are shared.
 */
export const BATCH_GATES: readonly BatchGate[] = [
  {
    gate: 'approve-ideas',
    refsOf: parseApproveIdeasRefs,
    fold: foldIdeaVerdicts,
    render: renderApproveIdeasDecisions,
  },
  {
    gate: 'approve-designs',
    refsOf: parseApproveDesignsRefs,
    fold: foldDesignVerdicts,
    render: renderApproveDesignsDecisions,
  },
];

/** The ideas that the gate is about. */
export function parseApproveIdeasRefs(payloadJson: string | null): string[] {
  return refsIn(parsePayload(payloadJson)?.ideaRefs);
}

export function parseApproveDesignsRefs(payloadJson: string | null): string[] {
  return refsIn(parsePayload(payloadJson)?.designRefs);
}

/**
 * Takes whatever the payload holds, so anything but an array counts as no refs, and odd entries
 * are dropped: ['IDEA-1', '', 7] gives ['IDEA-1']. Order and duplicates stay.
 */
function refsIn(listed: unknown): string[] {
  return Array.isArray(listed) ? listed.filter((ref) => typeof ref === 'string' && ref !== '') : [];
}

/** The resolution that stores them. Refuses verdicts that leave out an idea or name another one. */
export function foldIdeaVerdicts(ideaRefs: readonly string[], verdicts: GivenVerdicts): string {
  return serializeIdeaVerdictMap(checkVerdicts('approve-ideas', 'idea', ideaRefs, verdicts));
}

export function foldDesignVerdicts(designRefs: readonly string[], verdicts: GivenVerdicts): string {
  return serializeDesignVerdictMap(checkVerdicts('approve-designs', 'design', designRefs, verdicts));
}

/**
 * Lets a map through only if it has exactly one valid verdict for each ref. The loop catches refs
 * that do not belong and unknown verdicts, the search after it catches gaps: with refs A and B, {
 * A: 'approve' } passes the loop and is refused for B.
 */
function checkVerdicts(
  gate: BatchGate['gate'],
  subject: string,
  refs: readonly string[],
  verdicts: GivenVerdicts,
): VerdictMap {
  const refuse = (reason: string) => new ReviewItemError('invalid_payload', `${gate} ${reason}`);
  if (refs.length === 0)
    throw refuse(`gate carries no batch ${subject} refs to validate the verdict map against`);
  const given = Object.entries(verdicts);
  if (given.length === 0) throw refuse('verdict map is empty');
  const checked: VerdictMap = {};
  for (const [ref, verdict] of given) {
    if (!refs.includes(ref)) throw refuse(`verdict references idea '${ref}' which is not in this batch gate`);
    if (!isIdeaVerdict(verdict))
      throw refuse(`verdict for '${ref}' must be 'approve' or 'deny' (got '${verdict}')`);
    checked[ref] = verdict;
  }
  // Looks at own keys only, so a ref such as "constructor" is not taken for decided because every
  // object inherits that name.
  const missing = refs.find((ref) => !Object.hasOwn(checked, ref));
  if (missing !== undefined) throw refuse(`verdict map is missing a decision for batch idea '${missing}'`);
  return checked;
}

const APPROVE_IDEAS_DECISIONS_HEADING = '# Approve-ideas decisions';
export const APPROVE_DESIGNS_DECISIONS_HEADING = '# Approve-designs decisions';

export function renderApproveIdeasDecisions(ideaRefs: readonly string[], verdicts: GivenVerdicts): string {
  const next = 'Proceed with the APPROVED ideas only; a denied idea stays in the backlog as it is.';
  return [APPROVE_IDEAS_DECISIONS_HEADING, ...decisionLines(ideaRefs, verdicts), '', next].join('\n');
}

export function renderApproveDesignsDecisions(
  designRefs: readonly string[],
  verdicts: GivenVerdicts,
): string {
  const next =
    'Proceed with the APPROVED designs only; a denied design goes back to its design step for revision.';
  return [APPROVE_DESIGNS_DECISIONS_HEADING, ...decisionLines(designRefs, verdicts), '', next].join('\n');
}

/**
 * Lines follow the order of the refs, not that of the verdicts, as in "- IDEA-1: approve".
 */
function decisionLines(refs: readonly string[], verdicts: GivenVerdicts): string[] {
  return refs.map((ref) => `- ${ref}: ${verdicts[ref]}`);
}

/**
 * A gate is recognized by its source or by the gate its payload names. `json_extract` raises an
 * error on malformed JSON, so the CASE keeps it from such rows, which then match by source alone.
 * Where two were created at the same time, the higher id counts as the latest.
 */
const latestIdeasGate = statement<[runId: string], { status: string; resolution: string | null }>(`
  SELECT status, resolution FROM review_items
  WHERE run_id = ? AND kind = 'decision' AND (source = 'gate:human-step:approve-ideas'
    OR CASE WHEN json_valid(payload_json) THEN json_extract(payload_json, '$.gate') END = 'approve-ideas')
  ORDER BY created_at DESC, id DESC LIMIT 1`);

/** What was decided about the run's latest batch of ideas; null without verdicts on each. */
export function readApproveIdeasDecisionLines(db: DatabaseLike, runId: string): string | null {
  try {
    const gate = latestIdeasGate(db).get(runId);
    // Only the latest gate counts: while it is unresolved the answer is null, even if an earlier
    // one of the run was resolved.
    const verdicts = gate?.status === 'resolved' ? parseIdeaVerdictMap(gate.resolution) : null;
    // The refs come from the stored map itself, so the payload is not needed here.
    return verdicts && decisionLines(Object.keys(verdicts), verdicts).join('\n');
  } catch {
    return null; // an older database has no inbox
  }
}
