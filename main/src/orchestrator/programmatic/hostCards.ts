/** Cards in the inbox about a run as a whole. None of them holds it up. */
import { buildBreakGroupKey } from './buildBreaks';
import type { BuildBreakGroup, SkippedVerification } from './controllerTypes';
import { fenced, type HostSeams } from './hostSeams';

export const LANE_BUILD_SLOTS_UNAVAILABLE_TITLE = 'Tasks of this sprint may build in one shared folder';

export interface RunCard {
  /** Of an open item with the same source, there is only one. */
  source: string;
  title: string;
  body: string;
}

/**
 * The source holds the run but not the reason, so a second reason in the same run counts as the
 * same card.
 */
export function noModalityCard(runId: string, reason: string): RunCard {
  return {
    source: `verification-posture:${runId}`,
    title: `No verifiable modality for this project: ${reason}`,
    body: [
      `No verification modality can serve run \`${runId}\`, so NO lane of this run enqueues a visual verification and no verification request rows exist for it.`,
      'Reason:',
      fenced(reason).join('\n'),
      'This is declared ONCE for the run rather than once per lane. The lanes themselves are unaffected — they implement, review and verify their acceptance criteria as usual, and the sprint proceeds; only the VISUAL check is absent. To restore it, fix the reason above (run verification setup, merge the branch carrying the runbook, or re-prove a drifted one) and re-run verification for the deliverables you care about.',
    ].join('\n\n'),
  };
}

/**
 * The source names run and task, so each task gets a card of its own, while another reason for the
 * same task does not make a new one.
 */
export function skippedVerificationCard({
  runId,
  laneTaskRef,
  reason,
  detail,
}: SkippedVerification): RunCard {
  // Each text is joined into one block first; spread into the body as single lines, the fences
  // would be torn apart by the blank lines put between paragraphs. An absent or empty detail adds
  // no block.
  const reasons = [reason, ...(detail ? [detail] : [])].map((text) => fenced(text).join('\n'));
  return {
    source: `verification-skipped:${runId}:${laneTaskRef}`,
    title: `Nobody has looked at the result of ${laneTaskRef}`,
    body: [
      'The task was built, reviewed and checked against its criteria, but what can be seen of it was not verified:',
      ...reasons,
    ].join('\n\n'),
  };
}

/**
 * The key comes from the normalized error and leaves out the count, so a break that grows from 2
 * lanes to 3 keeps its source.
 */
export function buildBreakCard(runId: string, { normalized, count, sampleTitle }: BuildBreakGroup): RunCard {
  return {
    source: `build-break-group:${runId}:${buildBreakGroupKey(normalized)}`,
    title: `Shared build break (${count} lanes): ${normalized}`,
    body: [
      `${count} tasks of this sprint report the same broken build, so it is probably none of their own faults. As one of them put it:`,
      fenced(sampleTitle).join('\n'),
      'Nothing was paused, and no agent was sent to mend it.',
    ].join('\n\n'),
  };
}

export async function reportLaneBuildSlotsUnavailable(seams: HostSeams, reason: string): Promise<void> {
  // Chat and inbox are told independently: a failure to inject this turn is logged, and the
  // finding below is still filed.
  seams.injectMonitorTurn(
    `⚠ Lane build slots unavailable: ${reason}. Some or all lanes may run without one; the sprint continues.`,
  );
  // These lines are joined by single line breaks, so the empty strings make the blank lines around
  // the fenced reason.
  await seams.fileLaneFinding('lane build-slot', LANE_BUILD_SLOTS_UNAVAILABLE_TITLE, [
    'Each task of a sprint should build in a folder of its own. That failed:',
    '',
    ...fenced(reason),
    '',
    'The sprint continues, but for some or all of this run, native builds of several tasks may share one folder. They then fail with "database is locked" or "Operation not permitted".',
  ]);
}
