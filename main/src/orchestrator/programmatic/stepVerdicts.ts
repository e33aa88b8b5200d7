/** Reads what reviewing and verifying agents decided. What stands in a fenced block decides nothing. */
import { fenceScanner, H2_LINE_RE } from '../../../../shared/utils/markdownSections';

export const CODE_REVIEW = 'code-review';
export const TASK_VERIFY_STEP = 'task-verify';

export type ReviewVerdict = 'blocking' | 'clean';

const REVIEW_VERDICT = /^REVIEW:\s*(BLOCKING|CLEAN)\b/;

/** Null unless the last line holds one. */
export function readReviewVerdict(text: string | null): ReviewVerdict | null {
  const last = unfencedLines(text).findLast(({ line }) => line.trim());
  const [, verdict] = REVIEW_VERDICT.exec(last?.isFenced ? '' : (last?.line ?? '')) ?? [];
  if (!verdict) return null;
  return verdict === 'BLOCKING' ? 'blocking' : 'clean';
}

/** What stands under the first "## Blocking", or null when there is nothing. */
export function extractBlockingSection(text: string | null): string | null {
  return sectionBelow(text, /^##\s+blocking\b/i);
}

/** The faults that a code review wants mended before the task may go on, or null when it may. */
export function judgeCodeReview(text: string | null): { defects: string | undefined } | null {
  const section = extractBlockingSection(text);
  const defects = section && !isNone(section) ? section : undefined;
  const verdict = readReviewVerdict(text) ?? (defects ? 'blocking' : 'clean'); // an answer may be cut off
  return verdict === 'blocking' ? { defects } : null;
}

/** "None." is how a reviewer leaves a section empty. */
export function isNone(section: string): boolean {
  return /^none\.?$/i.test(section.trim());
}

const VERDICT = /^VERDICT:\s*(PASS|FAIL)\b/;

/** Null when a verifier's answer holds no verdict. */
export function readVerdict(text: string | null): 'pass' | 'fail' | null {
  const found = unfencedLines(text).find(({ line, isFenced }) => !isFenced && VERDICT.test(line));
  if (!found) return null;
  return VERDICT.exec(found.line)?.[1] === 'PASS' ? 'pass' : 'fail';
}

/** What the verifier of a task wants done; only whoever mends it sees it. */
export function extractFixGuidance(text: string | null): string | null {
  return sectionBelow(text, /^##\s+fix guidance\b/i);
}

/** What an answer of one of the two holds against the task, if anything. */
export function readObjection(stepId: string, text: string | null): string | undefined {
  if (stepId === CODE_REVIEW) return judgeCodeReview(text)?.defects;
  if (stepId !== TASK_VERIFY_STEP || readVerdict(text) !== 'fail') return undefined;
  return extractFixGuidance(text) ?? undefined;
}

/** The first of the failures that the last check of a sprint lists, or null when it passed. */
export function readSprintFailure(text: string | null): string | null {
  if (!text?.trimStart().startsWith('VERDICT: FAIL')) return null;
  const failures = sectionBelow(text, /^##\s+failures\b/i) ?? '';
  const first = /^\s*[-*]\s+(.+)$/m.exec(failures)?.[1] ?? failures.split('\n')[0];
  return first?.trim() || 'The checks of the sprint fail.';
}

function sectionBelow(text: string | null, heading: RegExp): string | null {
  const lines = unfencedLines(text);
  const start = lines.findIndex(({ line, isFenced }) => !isFenced && heading.test(line));
  if (start < 0) return null;
  const below = lines.slice(start + 1);
  const end = below.findIndex(
    ({ line, isFenced }) => !isFenced && (H2_LINE_RE.test(line) || REVIEW_VERDICT.test(line)),
  );
  const body = below.slice(0, end < 0 ? undefined : end).map(({ line }) => line);
  return body.join('\n').trim() || null;
}

function unfencedLines(text: string | null): { line: string; isFenced: boolean }[] {
  const isFenced = fenceScanner();
  return (text ?? '').split(/\r?\n/).map((line) => ({ line, isFenced: isFenced(line) }));
}
