/*
 * Pins down how error texts are named, shaped and digested, and how long a limit still lasts. Most
 * of it is tables of a text and the answer it must give. The digest is also held to one literal
 * value, and the reset times are checked against a given clock, so no result depends on when the
 * tests run.
 */
import { expect, test } from 'vitest';
import {
  classifyErrorPattern,
  describeErrorShape,
  digestErrorSkeleton,
  isSystemicErrorClass,
  isSystemicStepError,
  parseLimitResetDelayMs,
  unclassifiedErrorTags,
} from './systemicErrors';

// A name and the systemic flag are separate matters: "Request timed out" has a name of its own and
// still is not systemic. The compiler message about an overloaded call shows that the word alone
// must not be enough.
test.each<[string | undefined, string, boolean]>([
  ['Claude AI usage limit reached|1751234567', 'usage-limit-reached', true],
  ['The agent session ended with an error. usage limit reached', 'usage-limit-reached', true],
  ["You've hit your limit · resets 3am", 'limit-verb-first', true],
  ["You've hit your session limit · resets 3am", 'limit-verb-first', true],
  ['API Error: 429 {"type":"error","error":{"type":"rate_limit_error"}}', 'rate-limited', true],
  ['API Error: Request rejected (429) · Please try again later.', 'rate-limited', true],
  ['API Error: 529 {"type":"overloaded_error"}', 'overloaded', true],
  ['error: call of overloaded ‘send(int)’ is ambiguous', 'other', false],
  [
    'Failed to authenticate: OAuth session expired and could not be refreshed',
    'auth-failed-to-authenticate',
    true,
  ],
  ['Invalid API key · Please run /login', 'auth-failure', true],
  ['API Error: Connection closed mid-response.', 'net-connection-closed', true],
  ['API Error: Connection to the API was lost (ECONNRESET). Try again.', 'net-connection-closed', true],
  ['API Error: Connection refused … (ECONNREFUSED)', 'net-unreachable', true],
  ['error sending request for url (https://example.com/oauth/token)', 'net-unreachable', true],
  ['Connection error.', 'net-unreachable', true],
  ['Unable to connect. Is the computer able to access the url?', 'net-unreachable', true],
  ['read ECONNRESET', 'net-connection-closed', true],
  ['API Error: 500 Internal server error.', 'server-error', true],
  ['unexpected status 529 <unknown status code>: busy', 'overloaded', true],
  ['unexpected status 503 Service Unavailable: busy', 'server-error', true],
  ['unexpected status 401 Unauthorized: no key', 'auth-failure', true],
  ['Selected model is at capacity. Please try a different model.', 'overloaded', true],
  ['We’re currently experiencing high demand, please wait', 'overloaded', true],
  ['Request timed out', 'timed-out', false],
  ['spawn claude ENOENT', 'binary-missing', true],
  ['Claude Code not available: claude executable not found in PATH', 'binary-missing', true],
  ['The agent session ended with an error.', 'sdk-result-unspecified', false],
  ['Command failed: eslint src', 'other', false],
  [' \n', 'unknown', false],
  [undefined, 'unknown', false],
])('%j', (error, errorClass, isSystemic) => {
  expect(classifyErrorPattern(error)).toBe(errorClass);
  expect(isSystemicStepError(error)).toBe(isSystemic);
  // The name alone must lead to the same answer as the full text, for callers that have kept only
  // the name.
  expect(isSystemicErrorClass(errorClass)).toBe(isSystemic);
});

// The rows also fix the order of the checks: the stack trace has several lines too, so it has to
// be recognised before "multiline". The row with 121 characters lies just beyond the 120 that
// count as short.
test.each([
  [' \n ', 'empty'],
  ['[{"code":1}]', 'json-envelope'],
  ['Boom\nsecond line\n    at work (a.js:1:2)', 'stack-trace'],
  ['Boom\nsomething else went wrong', 'multiline'],
  ['Boom', 'one-line-short'],
  ['x'.repeat(121), 'one-line-long'],
])('the shape of %j', (error, shape) => expect(describeErrorShape(error)).toBe(shape));

test('one failure has one digest, on whichever machine it happens', () => {
  // Both texts shrink to "panel # failed on attempt #: cannot read # see # (#)". The comma after
  // the path goes with it, and capitals and the doubled space are evened out.
  const onOneMachine =
    'Panel 3fa9c1d2e4 failed on attempt 2: cannot read /Users/ada/app/src/main.ts, see https://api.one.dev/x ("no such key")';
  const onAnother =
    'panel  b77e01aa90 failed on attempt 11: cannot read /home/bo/work/index.ts, see https://api.two.dev/y/z ("gone")';
  expect(digestErrorSkeleton(onOneMachine)).toBe(digestErrorSkeleton(onAnother));
  expect(digestErrorSkeleton('spawn ENOENT')).not.toBe(digestErrorSkeleton('connection reset by peer'));
  // Reports in the field are grouped by it: this value must never change.
  expect(digestErrorSkeleton('spawn ENOENT')).toBe('49794246');
  // The cut to 400 characters comes after the replacements, so the patterns meet the whole text.
  // Their lookbehinds keep a long run of letters from being tried again at each position.
  expect(digestErrorSkeleton('a'.repeat(300_000))).toHaveLength(8); // took a minute
});

test('only a failure without a name is described further', () => {
  expect(unclassifiedErrorTags('auth-failure', 'invalid api key')).toEqual({});
  // A missing text is digested like an empty one, so the tags are complete even then.
  expect(unclassifiedErrorTags('unknown', undefined)).toEqual({
    errorShape: 'empty',
    errorDigest: expect.stringMatching(/^[\da-f]{8}$/),
  });
});

/**
 * Months count from zero, so this is 10 June, in the time zone of the machine that runs the test.
 */
const at = (hour: number, minute = 0) => new Date(2025, 5, 10, hour, minute).getTime();
const HOUR_MS = 3_600_000;

// A number after the bar may be in seconds or milliseconds: 1700003600 s less 1700000000 s is one
// hour. A clock time means its next occurrence, so 3am read at exactly 3:00 is a full day away,
// and 12am read at 23:00 is one hour away.
test.each([
  ['usage limit reached|1700003600', 1_700_000_000_000, HOUR_MS],
  ['usage limit reached| 1700003600000', 1_700_000_000_000, HOUR_MS],
  ['usage limit reached|1600000000', 1_700_000_000_000, 0],
  ['usage limit reached|17000036001', 1_700_000_000_000, null],
  ['resets 3am', at(2), HOUR_MS],
  ['resets 3am (Europe/Berlin)', at(4), 23 * HOUR_MS],
  ['resets 3am', at(3), 24 * HOUR_MS],
  ['Resets at 12:30 PM', at(12), HOUR_MS / 2],
  ['resets 12am', at(23), HOUR_MS],
  ['resets 13pm', at(1), null],
  ['resets 1:60pm', at(1), null],
  [undefined, at(1), null],
])('%j, read at %d, is over in %s ms', (error, nowMs, delayMs) => {
  // toBe keeps null, for no usable time, apart from 0, for a limit that is already over.
  expect(parseLimitResetDelayMs(error, nowMs)).toBe(delayMs);
});
