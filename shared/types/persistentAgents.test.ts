import { expect, test } from 'vitest';
import { deriveSendLabel, formatLastSeen, isConnectorCallable, isValidLink } from './persistentAgents';

const NOW = Date.parse('2027-03-05T12:00:00Z');
const queued = {
  sendState: 'queued',
  sendAttempts: 0,
  nextAttemptAt: null,
  pickedUpAt: null,
  remoteAck: null,
} as const;
const later = { sendAttempts: 1, nextAttemptAt: '2027-03-05T12:01:00Z' };

test.each([
  [{}, 'verified', 'Queued'],
  [later, 'verified', 'Retrying…'],
  [later, 'revoked', 'Waiting · agent disconnected'],
  [{}, 'auth_failed', 'Waiting · reconnect to send'],
  [{ sendState: 'in_flight' }, 'verified', 'Sending…'],
  [{ sendState: 'ambiguous' }, 'verified', 'Checking delivery…'],
  [{ sendState: 'on_bridge', remoteAck: 'acked' }, 'verified', 'Accepted'],
  [{ sendState: 'on_bridge', pickedUpAt: '2027-03-05T11:00:00Z' }, 'verified', 'Picked up'],
  [{ sendState: null }, null, ''],
] as const)('%o over a %s connection reads "%s"', (given, connection, label) => {
  expect(deriveSendLabel({ ...queued, ...given }, connection, NOW).label).toBe(label);
});

test.each([
  ['2027-03-05T11:58:30Z', '1m ago'],
  ['2027-03-05 09:00:00', '3h ago'],
  ['2027-03-05T13:00:00Z', 'just now'],
  ['2027-03-02T12:00:00Z', 'Mar 2'],
  ['once', ''],
])('%s was "%s"', (seenAt, text) => {
  expect(formatLastSeen(seenAt, NOW)).toBe(text);
});

test('only addresses of web pages are links', () => {
  const links = [
    'https://example.com/x?y',
    'javascript://example.com/%0aalert(1)',
    'https://',
    'http://a b',
    5,
  ];
  expect(links.filter(isValidLink)).toEqual(['https://example.com/x?y']);
});

test('a connector is asked unless it has said when to come back', () => {
  const retryAt = '2027-03-05T12:01:00Z';
  const callable = (state: 'ok' | 'unavailable' | 'locked', at: string | null = null) =>
    isConnectorCallable({ state, message: null, retryAt: at });
  expect([
    callable('ok'),
    callable('unavailable'),
    callable('unavailable', retryAt),
    callable('locked'),
  ]).toEqual([true, true, false, false]);
});
