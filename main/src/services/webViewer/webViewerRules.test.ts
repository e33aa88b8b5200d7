import { expect, test } from 'vitest';
import {
  checkOpen,
  DEFAULT_CAP_LIMITS,
  type EvictionCandidate,
  isPinned,
  selectEvictions,
} from './webViewerCaps';
import { consentRequirement } from './webViewerConsent';
import { redactToOrigin, resolveViewableUrl } from './webViewerGuard';
import { Ring, redactUrl } from './webViewerTelemetry';

test.each([
  [' https://example.org ', undefined, 'https://example.org/'],
  ['./b', 'https://example.org/a/', 'https://example.org/a/b'],
  ['#part', 'https://example.org/a', 'https://example.org/a#part'],
  ['example.org', undefined, null],
  ['mailto:ann@example.org', undefined, null],
  ['file:///etc/passwd', undefined, null],
  ['javascript:alert(1)', 'https://example.org', null],
  [' ', 'https://example.org', null],
])('"%s" seen from %s may load %s', (raw, base, address) => {
  expect(resolveViewableUrl(raw, base)).toBe(address);
});

test('only the origin of an address is told', () => {
  expect(redactToOrigin('https://ann:secret@example.org:8443/p?q#f')).toBe('https://example.org:8443');
  expect(redactToOrigin('https://example.org:443/')).toBe('https://example.org');
  expect(['data:text/html,x', '', undefined, 'no address'].map(redactToOrigin)).toEqual([
    null,
    null,
    null,
    null,
  ]);
});

test('an address is kept without its secrets', () => {
  expect(redactUrl('https://ann:secret@example.org/p?token=abc&x=1#f')).toBe(
    'https://example.org/p?token=%E2%80%A6&x=%E2%80%A6',
  );
  expect(redactUrl('no address?token=abc')).toBeNull();
});

test('who reads a log late learns how much is lost', () => {
  const ring = new Ring<{ seq: number }>(3);
  for (let count = 0; count < 5; count++) ring.push({});
  expect(ring.readSince(0)).toEqual({ entries: [{ seq: 3 }, { seq: 4 }, { seq: 5 }], cursor: 5, gap: 2 });
  expect(ring.readSince(5)).toEqual({ entries: [], cursor: 5, gap: 0 });
});

test('agents open only so many tabs a minute, people as many as there may be', () => {
  const { maxTabs, agentOpenBurst, agentOpenWindowMs } = DEFAULT_CAP_LIMITS;
  const opens = Array.from({ length: agentOpenBurst }, () => 0);
  expect(checkOpen(0, 'agent', opens, agentOpenWindowMs - 1)).toEqual({ ok: false, error: 'rate_limited' });
  expect(checkOpen(0, 'user', opens, 1)).toEqual({ ok: true });
  expect(checkOpen(0, 'agent', opens, agentOpenWindowMs)).toEqual({ ok: true });
  expect(checkOpen(maxTabs, 'user', [], 0)).toEqual({ ok: false, error: 'tab_limit_reached' });
});

const tab = (tabId: string, more: Partial<EvictionCandidate> = {}): EvictionCandidate => ({
  ...{ tabId, sessionId: 'a', openedBy: 'user', loaded: true, visible: false },
  ...{ lastActiveAt: 0, lastAgentReadAt: null },
  ...more,
});

test('the page that was used least gives way, one that an agent reads goes last, and what one sees stays', () => {
  const tabs = [
    tab('read', { lastActiveAt: 1, lastAgentReadAt: 9 }),
    tab('old', { lastActiveAt: 2 }),
    tab('newer', { lastActiveAt: 3 }),
    tab('seen', { visible: true }),
    tab('new'),
    tab('unloaded', { loaded: false }),
    tab('elsewhere', { sessionId: 'b' }),
  ];
  const evicted = (limits: Partial<typeof DEFAULT_CAP_LIMITS>) =>
    selectEvictions(tabs, 10, { protectTabId: 'new', limits: { ...DEFAULT_CAP_LIMITS, ...limits } });
  expect(evicted({})).toEqual(['old']);
  expect(evicted({ maxLoadedViews: 1 })).toEqual(['old', 'newer', 'read']);
  expect(evicted({ maxLoadedViewsGlobal: 4 })).toEqual(['old', 'elsewhere']);
  expect(isPinned(tab('read', { lastAgentReadAt: 0 }), DEFAULT_CAP_LIMITS.pinTtlMs)).toBe(false);
});

test.each([
  ['watch its own tab', 'observe', {}, {}, 'free'],
  ['use its own tab', 'drive', {}, {}, 'free'],
  ['watch while that is switched off', 'observe', {}, { agentObserve: false }, 'disabled'],
  ['use while that is switched off', 'drive', {}, { agentDrive: false }, 'disabled'],
  ['watch a tab of the person', 'observe', { openedBy: 'user', openedByRunId: null }, {}, 'grant'],
  ['watch the tab of another run', 'observe', { openedByRunId: 'other' }, {}, 'grant'],
  ['watch its tab after a person used it', 'observe', { humanTouched: true }, {}, 'grant'],
  [
    'watch a tab that shares cookies with such a one',
    'observe',
    { partitionHumanTouched: true },
    {},
    'grant',
  ],
] as const)('to %s, an agent needs: %#', (_, capability, subject, switches, requirement) => {
  const own = {
    openedBy: 'agent',
    openedByRunId: 'run',
    humanTouched: false,
    partitionHumanTouched: false,
  } as const;
  const on = { agentObserve: true, agentDrive: true, ...switches };
  expect(consentRequirement(capability, 'run', { ...own, ...subject }, on)).toBe(requirement);
});
