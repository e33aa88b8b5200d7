/**
 * Names what stands behind the error text of a failed agent turn, and tells conditions of the environment, which
 * no second try can mend, from failures of the work itself.
 *
 * Error reports carry only these names, shapes and digests, never the text: it may hold paths and prompts.
 */
import { createHash } from 'node:crypto';
import type { ErrorText } from '../../../../shared/agents/failures';

export {
  classifyErrorPattern,
  isSystemicErrorClass,
  isSystemicStepError,
  parseLimitResetDelayMs,
  SYSTEMIC_PATTERNS,
} from '../../../../shared/agents/failures';

export type ErrorShape =
  'empty' | 'json-envelope' | 'stack-trace' | 'multiline' | 'one-line-short' | 'one-line-long';

export function describeErrorShape(error: ErrorText): ErrorShape {
  const text = error?.trim() ?? '';
  if (!text) return 'empty';
  if (/^[{[]/.test(text)) return 'json-envelope';
  if (/\n\s+at\s/.test(text)) return 'stack-trace';
  if (text.includes('\n')) return 'multiline';
  return text.length <= 120 ? 'one-line-short' : 'one-line-long';
}

/** What tells two occurrences of one failure apart: whose machine, which file, the how-manieth attempt. */
const VARYING_PARTS = [
  /"[^"\n]*"|`[^`\n]*`|\u201c[^\u201d\n]*\u201d|(?<!\w)'[^'\n]*'(?!\w)/g, // quotations
  /(?<![^\s"'`()])[^\s"'`()]*[\\/][^\s"'`()]*/g, // paths and web addresses
  /(?<![\w.+-])[\w.+-]+@[\w.-]+/g,
  /\b[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\b|\b(?=[a-f]*\d)[\da-f]{6,}\b/g, // ids
  /\d+/g,
];

const SKELETON_MAX_CHARS = 400;

/**
 * Eight hexadecimal digits that are equal for one failure on every machine. Reports are grouped by them, so any
 * change here splits the groups that exist.
 */
export function digestErrorSkeleton(error: ErrorText): string {
  const skeleton = VARYING_PARTS.reduce((text, part) => text.replace(part, '#'), (error ?? '').toLowerCase());
  const normal = skeleton.replace(/\s+/g, ' ').trim().slice(0, SKELETON_MAX_CHARS);
  return createHash('sha256').update(normal).digest('hex').slice(0, 8);
}

/** Tags for the failures that have no name. A named one needs none, and would only split its group. */
export function unclassifiedErrorTags(
  errorClass: string,
  error: ErrorText,
): { errorShape: ErrorShape; errorDigest: string } | Record<string, never> {
  if (errorClass !== 'other' && errorClass !== 'unknown') return {};
  return { errorShape: describeErrorShape(error), errorDigest: digestErrorSkeleton(error) };
}
