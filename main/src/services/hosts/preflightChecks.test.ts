import { spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/builders';
import {
  checkArch,
  checkClaudeAuth,
  checkDiskFree,
  checkGit,
  checkNode22,
  checkOsVersion,
  checkRepoRootTcc,
  checkSleepSettings,
  DISK_FAIL_BELOW_KB,
  DISK_WARN_BELOW_KB,
} from './preflightChecks';
import { buildProbeScript, parseProbeOutput } from './remoteProbe';

const mac = parseProbeOutput('uname_s=Darwin\nuname_m=arm64\nos_version=15.1\nhome=/Users/ada');
const linux = parseProbeOutput('uname_s=Linux');
const key = { envExists: true, envMode: '600', envLines: 1, envWellformed: 1 };
const root = '~/hv-remote/abc/';

test.each([
  ['an old processor', checkArch({ unameM: 'i686' }), 'fail', 'i686 is not supported (arm64 or x86_64 only)'],
  ['a new macOS', checkOsVersion({ ...mac, osVersion: '26.6' }), 'pass', 'macOS 26.6'],
  ['an old macOS', checkOsVersion({ ...mac, osVersion: '12.7.6' }), 'warn', /older than macOS 13/],
  ['Linux', checkOsVersion(linux), 'pass', 'Linux'],
  ['another system', checkOsVersion({ ...mac, unameS: 'FreeBSD' }), 'warn', 'Untested system: FreeBSD'],
  ['a Mac without tools', checkGit({ ...mac, xcodeClt: false }), 'fail', /Command Line Tools/],
  ['an old Node.js', checkNode22({ ...mac, nodeVersion: 'v21.7.3' }), 'fail', /older than Node.js 22/],
  ['no Node.js', checkNode22(linux), 'fail', 'Node.js was not found'],
  [
    'an open key',
    checkClaudeAuth({ ...key, envMode: '644' }, root),
    'warn',
    /readable by others \(mode 644\)/,
  ],
  ['two keys', checkClaudeAuth({ ...key, envLines: 2 }, root), 'warn', /^expected exactly one/],
  ['a good key', checkClaudeAuth(key, root), 'pass', /^Token present/],
  ['no sleep', checkSleepSettings({ ...mac, sleepValue: '10', sleepPrevented: true }), 'pass', /prevented/],
  ['sleep', checkSleepSettings({ ...mac, sleepValue: '10' }), 'warn', 'The machine sleeps after 10 min idle'],
  ['sleep elsewhere', checkSleepSettings(linux), 'skipped', 'Only checked on macOS'],
  [
    'a closed folder',
    checkRepoRootTcc('/Users/ada/Documents/x', '/Users/ada/'),
    'fail',
    /inside ~\/Documents/,
  ],
  ['a folder called alike', checkRepoRootTcc('~/Documents2', null), 'pass', '~/Documents2'],
  ['no space', checkDiskFree({ diskFreeKb: DISK_FAIL_BELOW_KB - 1 }), 'fail', '2.0 GiB free'],
  ['little space', checkDiskFree({ diskFreeKb: DISK_FAIL_BELOW_KB }), 'warn', '2.0 GiB free'],
  ['enough space', checkDiskFree({ diskFreeKb: DISK_WARN_BELOW_KB }), 'pass', '10.0 GiB free'],
] as const)('%s', (_, found, status, detail) => {
  expect(found.status).toBe(status);
  expect(found.detail).toMatch(detail);
});

test('what mends a machine can be pasted there', () => {
  expect(checkClaudeAuth({ ...key, envMode: '644' }, root).fix).toBe('chmod 600 ~/hv-remote/abc/env');
  expect(checkNode22(mac).fix).toBe('brew install node@22');
  expect(checkDiskFree({ diskFreeKb: 0 }).tierImpact).toBe('blocks-full');
});

test('only whole answers count, whatever a login prints around them', () => {
  const noise = ['Welcome to box!', '\x1b[31m=1', 'uname_m=x86_64', 'uname_m=arm64', 'UNKNOWN=1', 'a b = c'];
  const said = parseProbeOutput([...noise, 'home=', 'disk_free_kb=12abc', 'codex_auth=yes'].join('\r\n'));
  expect(said).toMatchObject({
    unameM: 'x86_64',
    home: null,
    diskFreeKb: null,
    codexAuth: null,
    complete: false,
  });
  expect(parseProbeOutput('claude_version=sk-ant-oat01-abc').claudeVersion).toBe('sk-ant-[REDACTED]');
});

/** A login on a machine with these tools first on its PATH. */
function probe(remoteRoot: string, home: string, tools: Record<string, string> = {}) {
  const folder = join(home, 'tools');
  mkdirSync(folder);
  for (const [name, lines] of Object.entries(tools)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${lines}\n`);
    chmodSync(join(folder, name), 0o755);
  }
  const env = { HOME: home, PATH: `${folder}:/usr/bin:/bin` };
  const { stdout } = spawnSync('/bin/sh', ['-s'], {
    env,
    input: buildProbeScript(remoteRoot),
    encoding: 'utf8',
  });
  return { stdout, record: parseProbeOutput(stdout) };
}

test('the key stays on its machine, and its folder may be called anything', () => {
  const home = temporaryFolder();
  const folder = join(home, "it's a $HOME");
  mkdirSync(folder);
  writeFileSync(join(folder, 'env'), 'CLAUDE_CODE_OAUTH_TOKEN=sk-ant-oat01-secret\n', { mode: 0o600 });
  const { stdout, record } = probe("~/it's a $HOME", home);
  expect(stdout).not.toContain('secret');
  expect(stdout.split('\n').filter((line) => !/^[a-z_]+=/.test(line))).toEqual(['']);
  expect(record).toMatchObject({ ...key, home, codexAuth: false, complete: true });
  expect(record.diskFreeKb).toBeGreaterThan(0);
});

test('a Mac tells about its tools and its sleep, and git opens no window there', () => {
  const { record } = probe('~/x', temporaryFolder(), {
    uname: 'if [ "$1" = -s ]; then echo Darwin; else echo arm64; fi',
    sw_vers: 'echo 15.1',
    'xcode-select': 'exit 2',
    pmset: `echo ' sleep                10 (sleep prevented by caffeinate)'`,
    claude: 'echo "2.1.290 (Claude Code)"; echo more',
    node: 'echo v22.11.0',
  });
  expect(record).toMatchObject({
    osVersion: '15.1',
    xcodeClt: false,
    gitVersion: null,
    sleepValue: '10',
    sleepPrevented: true,
    claudeVersion: '2.1.290 (Claude Code)',
    nodeVersion: 'v22.11.0',
    complete: true,
  });
});
