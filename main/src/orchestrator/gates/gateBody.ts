/*
 * Builds the Markdown text of a gate's card from a main text chosen by case and, if there are any,
 * a closing line on findings awaiting triage. A failed step is looked at first, then the design
 * gate, then a sprint with failed lanes, and a plain sentence serves for the rest.
 */
import { reasonInWords } from '../../../../shared/agents/failures';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { fencedMarkdown } from '../../../../shared/utils/foreignText';
import { readIfThere } from '../../database/olderSchema';
import { countRunPendingFindings } from '../reviewItemListing';
import { APPROVE_DESIGN_STEP_ID, composeApproveDesignGateBody } from './adversarialReviewGateBody';
import { composePartialSprintGateBody } from './partialSprintGateSummary';

export interface GateOptions {
  /** Milliseconds since the epoch. A review from before is an older round's and not shown. */
  reviewReportedSinceMs?: number;
  /** The step has failed, and a person decides whether the run goes on without it. */
  failure?: { error: string | undefined; attempts: number };
}

export function composeGateBody(
  db: DatabaseLike,
  gate: { runId: string; stepId: string; stepName: string },
  options: GateOptions,
): string {
  const findings = readIfThere(() => countRunPendingFindings(db, gate.runId)) ?? 0;
  // Noun and verb take their "s" in turn: 1 gives "1 finding … still awaits triage", 2 gives "2
  // findings … still await triage".
  const line = `${findings} finding${findings === 1 ? '' : 's'} filed by this run still await${findings === 1 ? 's' : ''} triage`;
  return [mainText(db, gate, options), ...(findings > 0 ? ['', line] : [])].join('\n');
}

function mainText(
  db: DatabaseLike,
  { runId, stepId, stepName }: { runId: string; stepId: string; stepName: string },
  { reviewReportedSinceMs, failure }: GateOptions,
): string {
  // Has to come first, or a design step that failed would show its review and not the error.
  if (failure) return failureText(stepName, failure);
  if (stepId === APPROVE_DESIGN_STEP_ID) {
    return composeApproveDesignGateBody(db, runId, { reportedSinceMs: reviewReportedSinceMs });
  }
  // Null here means the run has no batch or no failed lane.
  return (
    composePartialSprintGateBody(db, runId) ??
    `The run has come to **${stepName}** and waits for your decision.`
  );
}

/**
 * A missing error and one of nothing but whitespace both end up as the stand-by sentence, because
 * trimming leaves an empty, falsy string.
 */
function failureText(stepName: string, { error, attempts }: NonNullable<GateOptions['failure']>): string {
  return [
    `**${stepName}** has failed after ${attempts} attempt${attempts === 1 ? '' : 's'}.`,
    '',
    fencedMarkdown(reasonInWords(error?.trim() || 'No error text was reported.')),
    '',
    '- **Approve** — go on without this step.',
    '- **Revise** — run it again, with what you write as its guidance.',
    '- **Reject** — end the run as failed.',
  ].join('\n');
}
