/** What stands behind the text with which an agent's turn has failed. */

import { isRecord } from '../utils/isRecord';
import { parsedJson } from '../utils/parsedJson';

interface NamedPattern {
  name: string;
  pattern: RegExp;
}

/** Usage limits, rejected sign-ins, lost connections and missing programs. They pass only from outside. The first match names it. */
export const SYSTEMIC_PATTERNS: readonly NamedPattern[] = [
  { name: 'usage-limit-reached', pattern: /usage limit reached/i },
  {
    name: 'limit-verb-first',
    pattern: /\b(?:hit|reached|exceeded) (?:your|the)(?: [\w-]+){0,2} limit\b/i,
  },
  {
    name: 'usage-exhausted',
    pattern: /\bout of (?:extra )?usage\b|credit balance is too low|insufficient_quota/i,
  },
  {
    name: 'rate-limited',
    pattern: /\brate_limit_error\b|\brate limit(?:ed| exceeded| reached)|too many requests|rejected \(429\)/i,
  },
  // Compilers speak of overloaded functions, so the word alone says nothing.
  {
    name: 'overloaded',
    pattern:
      /\boverloaded_error\b|"overloaded"|\b529\b.{0,40}overloaded|unexpected status 529\b|is (?:\w+ )?overloaded|model is at capacity|experiencing high demand/i,
  },
  { name: 'server-error', pattern: /(?:api error:|unexpected status) 5\d\d\b/i },
  { name: 'auth-failed-to-authenticate', pattern: /failed to authenticate/i },
  {
    name: 'auth-failure',
    pattern:
      /invalid (?:x-)?api[ -]key|\bauthentication_error\b|please run \/login|token (?:has )?expired|unexpected status 401\b/i,
  },
  {
    name: 'net-connection-closed',
    pattern: /\bconnection (?:was )?(?:closed|reset)\b|connection to the api was lost|\bread ECONNRESET\b/i,
  },
  {
    name: 'net-unreachable',
    pattern:
      /(?:^|api error: )connection (?:error|refused)|workspace routing discovery failed|unable to connect(?: to (?:the )?api|\. is the computer)|error sending request for url|getaddrinfo (?:enotfound|eai_again)/i,
  },
  { name: 'binary-missing', pattern: /\bspawn \S.* ENOENT\b|\bexecutable not found in PATH\b/i },
];

const OTHER_PATTERNS: readonly NamedPattern[] = [
  { name: 'timed-out', pattern: /\btimed out\b|\bETIMEDOUT\b/i },
  // Last, so that a cause named in the same text wins.
  { name: 'sdk-result-unspecified', pattern: /The agent session ended with an error\./ },
];

export type ErrorText = string | null | undefined;

export function isSystemicStepError(error: ErrorText): boolean {
  return firstMatch(SYSTEMIC_PATTERNS, error) !== undefined;
}

/** The same verdict for those who hold only the name that `classifyErrorPattern` gave. */
export function isSystemicErrorClass(errorClass: ErrorText): boolean {
  return SYSTEMIC_PATTERNS.some(({ name }) => name === errorClass);
}

/** "other" for a text that nothing names, "unknown" where there is none. */
export function classifyErrorPattern(error: ErrorText): string {
  if (!error?.trim()) return 'unknown';
  return firstMatch(SYSTEMIC_PATTERNS, error) ?? firstMatch(OTHER_PATTERNS, error) ?? 'other';
}

function firstMatch(patterns: readonly NamedPattern[], error: ErrorText): string | undefined {
  return patterns.find(({ pattern }) => pattern.test(error ?? ''))?.name;
}

const DAY_MS = 24 * 60 * 60_000;
/** No limit lasts longer than a week. */
const LONGEST_DELAY_MS = 7 * DAY_MS;

/** How long until the limit that `error` speaks of is over, or null when it names no time. */
export function parseLimitResetDelayMs(error: ErrorText, nowMs: number): number | null {
  const resetMs = epochReset(error ?? '') ?? wallClockReset(error ?? '', nowMs);
  return resetMs === null ? null : Math.min(Math.max(resetMs - nowMs, 0), LONGEST_DELAY_MS);
}

/** "Claude AI usage limit reached|1751234567", in seconds or milliseconds. */
function epochReset(error: string): number | null {
  const digits = /\|\s*(\d{13}|\d{10})\b/.exec(error)?.[1];
  if (!digits) return null;
  return digits.length === 10 ? Number(digits) * 1000 : Number(digits);
}

/** "resets 2:20pm" or "try again at 3:23 AM", by the clock of this computer. A time that has passed today means tomorrow. */
function wallClockReset(error: string, nowMs: number): number | null {
  const time = /\b(?:resets(?:\s+at)?|try\s+again\s+at)\s+(\d{1,2})(?::(\d{2}))?\s*([ap])m\b/i.exec(error);
  if (!time) return null;
  const [hour, minute] = [Number(time[1]), Number(time[2] ?? 0)];
  if (hour < 1 || hour > 12 || minute > 59) return null;
  const isAfternoon = time[3]?.toLowerCase() === 'p';
  const resetMs = new Date(nowMs).setHours((hour % 12) + (isAfternoon ? 12 : 0), minute, 0, 0);
  return resetMs > nowMs ? resetMs : resetMs + DAY_MS;
}

/**
 * What an agent says of its failure, without what is meant for programs. Codex adds its own name of the fault, labels
 * the explanations after that, and passes on the answer of its model's service as it came.
 */
export function reasonInWords(error: string): string {
  const reason = error
    .replace(/^Error: /, '')
    .replace(/\nCodex provider error: .*/, '')
    .replace(/\nCodex (?:provider details|misalignment \(.*?\)): /g, '\n');
  const answer = parsedJson(reason);
  const refusal = isRecord(answer) && isRecord(answer.error) ? answer.error.message : undefined;
  return typeof refusal === 'string' ? refusal : reason;
}
