import { expect, test } from 'vitest';
import { canonicalJsonStringify } from '../../../../shared/utils/canonicalJson';
import { canonicalFingerprint, fingerprintProject, normalizeRemoteUrl, wireFingerprint } from './fingerprint';
import { compareHlc, formatHlc, HlcClock, hlcFromIso, parseHlc } from './hlc';

test('a stamp is read as it was written, whatever the name of its device', () => {
  const stamp = { ms: 1_700_000_000_123, ctr: 42, deviceId: 'dev:with:colons' };
  expect(formatHlc(stamp)).toBe('1700000000123:00042:dev:with:colons');
  expect(parseHlc(formatHlc(stamp))).toEqual(stamp);
  expect([parseHlc('nope'), parseHlc('1700000000123:00042:')]).toEqual([null, null]);
});

test.each([
  ['1700000000000:00001:a', '1700000000000:00000:z', 1],
  ['1700000000000:00000:B', '1700000000000:00000:a', -1],
  ['0999999999999:00000:a', '1700000000000:00000:a', -1],
  ['a', 'b', -1],
  ['a', 'a', 0],
])('stamps %s and %s have one order everywhere', (one, other, order) => {
  expect(compareHlc(one, other)).toBe(order);
});

test.each([
  ['2026-01-02T03:04:05.678Z', Date.UTC(2026, 0, 2, 3, 4, 5, 678)],
  ['2026-01-02T03:04:05+02:00', Date.UTC(2026, 0, 2, 1, 4, 5)],
  ['2026-01-02 03:04:05', Date.UTC(2026, 0, 2, 3, 4, 5)],
])('the time %s of a row becomes a stamp', (text, ms) => {
  expect(hlcFromIso(text, 'dev')).toBe(formatHlc({ ms, ctr: 0, deviceId: 'dev' }));
});

test('a clock never goes back, neither by itself nor behind what others have said', () => {
  let now = 5_000;
  const clock = new HlcClock('me', { now: () => now, last: '0000000009000:99999:before' });
  expect(clock.next()).toBe('0000000009001:00000:me');
  clock.see('0000000020000:00003:other');
  expect(clock.next()).toBe('0000000020000:00004:me');
  clock.see('9999999999999:00000:liar'); // or every later edit here would win
  now = 30_000;
  expect([clock.next(), clock.next()]).toEqual(['0000000030000:00000:me', '0000000030000:00001:me']);
});

test('equal values have one text, whatever the order of their members', () => {
  const text = canonicalJsonStringify({ b: [{ y: 1, x: 'é' }], 9: null, 10: undefined, a: true });
  expect(text).toBe(canonicalJsonStringify({ a: true, 9: null, b: [{ x: 'é', y: 1 }] }));
  expect(canonicalJsonStringify({ 9: 1, 10: 1 })).toBe('{"10":1,"9":1}');
});

test.each([
  'https://github.com/Team/App',
  'https://GitHub.com/Team/App.git/',
  'https://ada:s3cr3t@github.com/Team/App.git',
  'https://ada:s3c@r3t@github.com/Team/App.git',
  'https://github.com/Team/App.git?token=s3cr3t#main',
  'git@github.com:Team/App.git\n',
  'github.com:Team/App',
  'ssh://git@github.com:22/Team/App.git',
  'git+ssh://git@github.com/Team/App',
  'git://github.com/Team/App.git',
])('the remote %s names the same repository', (remote) => {
  expect(normalizeRemoteUrl(remote)).toBe('github.com/Team/App');
});

test.each([
  '',
  'not a url',
  '/srv/app.git',
  '../app',
  String.raw`C:\app`,
  'C:/Users/me/app',
  'file:///srv/app',
  'https://github.com',
  'https://ada:s3/cr3t@github.com/Team/App',
])('the remote "%s" names no repository that others could have', (remote) => {
  expect(normalizeRemoteUrl(remote)).toBeNull();
});

test('a folder within a repository is a project of its own, and long names travel hashed', async () => {
  for (const prefix of ['packages/app/\n', 'packages\\app\\']) {
    expect(canonicalFingerprint('github.com/a/b', prefix)).toBe('github.com/a/b#packages/app');
  }
  expect(canonicalFingerprint('github.com/a/b', '\n')).toBe('github.com/a/b');
  expect(wireFingerprint('x'.repeat(128))).toHaveLength(128);
  expect(wireFingerprint('x'.repeat(129))).toMatch(/^sha256:[0-9a-f]{64}$/);
  const git = async (_: string, [command]: readonly string[]) =>
    command === 'remote' ? 'git@host:team/app.git' : 'sub/';
  expect((await fingerprintProject('/app', git))?.wire).toBe('host/team/app#sub');
  expect(await fingerprintProject('/app', () => Promise.reject(new Error('no such remote')))).toBeNull();
});
