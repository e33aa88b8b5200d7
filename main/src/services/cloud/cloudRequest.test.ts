/*
 * Pins down what `cloudRequest` sends, how it sorts answers into outcomes, and the bounds of the
 * retry wait. Fake fetch functions stand in for the network, so no test needs a server. Expected
 * objects are matched in part: a key that a row leaves out is not checked.
 */
import { expect, test } from 'vitest';
import type { FetchLike } from '../../utils/httpRequest';
import { computeBackoffMs } from './backoff';
import { cloudRequest } from './cloudRequest';

/**
 * The origin ends in a slash and the path starts with one, so the expected URL also proves that
 * they join with a single slash.
 */
const call = (fetch: FetchLike) =>
  cloudRequest({
    fetch,
    origin: 'https://cloud.test/',
    path: '/v1/head',
    protocol: { header: 'Halvoran-Sync-Protocol', version: 1 },
    appVersion: '2.0.0',
    token: 'hvd_secret',
    timeoutMs: 1_000,
    maxBytes: 100,
  });
const answering = (status: number, body: string | null, headers = {}) =>
  call(async () => new Response(body, { status, headers }));

test('a call carries the token, the protocol and our version, and follows no redirect', async () => {
  let seen: unknown;
  await call(async (url, options) => {
    seen = { url, ...options };
    return new Response('{}');
  });
  expect(seen).toMatchObject({
    url: 'https://cloud.test/v1/head',
    redirect: 'error',
    headers: {
      Authorization: 'Bearer hvd_secret',
      'Halvoran-Sync-Protocol': '1',
      'Halvoran-App-Version': '2.0.0',
    },
  });
});

// The oversized body has 101 characters against a `maxBytes` of 100. The 204 row needs null,
// because `Response` rejects a body for that status. The last row's word has spaces and angle
// brackets, so it is dropped for "http_400".
test.each([
  ['an answer', 200, '{"now":1}', { outcome: 'done', body: { now: 1 } }],
  ['an answer without a body', 204, null, { outcome: 'done', body: undefined }],
  ['an answer that is not ours', 200, '<html>', { outcome: 'unreadable', code: 'bad_response' }],
  ['one that is too large', 200, 'x'.repeat(101), { outcome: 'unreadable', code: 'response_too_large' }],
  ['a refusal', 409, '{"error":"rewound","details":{"max":3}}', { code: 'rewound', details: { max: 3 } }],
  ['a refusal by somebody else', 502, '<html>', { outcome: 'refused', status: 502, code: 'http_502' }],
  ['a word that is none', 400, '{"error":"no such <b>thing</b>"}', { code: 'http_400' }],
])('reads %s', async (_, status, body, expected) => {
  expect(await answering(status, body)).toMatchObject(expected);
});

test('a failing network is an answer too', async () => {
  const answer = await call(() => Promise.reject(new TypeError('net::ERR_FAILED')));
  expect(answer).toMatchObject({ outcome: 'unanswered', code: 'network' });
});

test.each([
  ['the first retry', { attempt: 0 }, 500, 1_000],
  ['the fourth', { attempt: 3 }, 4_000, 8_000],
  ['one after a long time', { attempt: 30 }, 30_000, 60_000],
  ['a server that asks for more', { attempt: 0, retryAfterMs: 90_000 }, 90_000, 90_000],
])('the wait before %s lies between its bounds', (_, backoff, least, most) => {
  // Fixing `random` at 0 and 1 gives the two ends of the range. Attempt 3 has the ceiling 1,000 *
  // 2^3 = 8,000 and half of that as its floor; attempt 30 stops at 60,000.
  expect(computeBackoffMs({ ...backoff, random: () => 0 })).toBe(least);
  expect(computeBackoffMs({ ...backoff, random: () => 1 })).toBe(most);
});
