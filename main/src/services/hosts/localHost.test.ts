import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../../test/builders';
import { defaultCodexAuthPresent, defaultGitVersion, LocalHost } from './localHost';
import { spawnCapture } from './spawnCapture';

test('this computer tells what agents find here', async () => {
  const host = new LocalHost({
    appVersion: '1.0.0',
    detectClaudeBinary: async () => ({ found: true, path: '/bin/claude', version: '2.1.0' }),
    detectClaudeCredentials: async () => ({ found: true, source: 'env', account: 'ada@example.com' }),
    resolveCodex: () => {
      throw new Error('none');
    },
  });
  const { results, detectedTier, runtimes } = await host.preflight('full');
  const answered = results.filter(({ status }) => status !== 'skipped').map(({ id }) => id);
  expect(answered).toEqual(['arch', 'os-version', 'git', 'claude-auth']);
  expect([detectedTier, runtimes.claudeSdk, runtimes.codexSdk]).toEqual(['full', true, false]);
});

test('git and the login of Codex are found, or they are not', async () => {
  const answering = (stdout: string) => async () => ({ stdout, stderr: '' });
  const apple = answering('git version 2.39.5 (Apple Git-154)\n');
  expect(await defaultGitVersion(apple)).toBe('git version 2.39.5');
  expect(await defaultGitVersion(answering('no such thing'))).toBeNull();

  const home = temporaryFolder();
  vi.stubEnv('CODEX_HOME', home);
  onTestFinished(() => void vi.unstubAllEnvs());
  const login = join(home, 'auth.json');
  expect(await defaultCodexAuthPresent()).toBe(false);
  writeFileSync(login, '');
  expect(await defaultCodexAuthPresent()).toBe(false);
  writeFileSync(login, '{}');
  expect(await defaultCodexAuthPresent()).toBe(true);
});

test('commands and files here answer as those on other machines do', async () => {
  const host = new LocalHost({ appVersion: '1.0.0' });
  const failed = { code: 3, stdout: 'out\n', stderr: 'sk-ant-[REDACTED]\n', timedOut: false };
  const script = 'echo out; echo sk-ant-abc >&2; exit 3';
  expect(await host.exec(['sh', '-c', script])).toEqual(failed);
  expect(await host.exec(['sleep', '9'], { timeoutMs: 50 })).toMatchObject({ code: null, timedOut: true });
  expect(await host.exec(['no-such-program'])).toMatchObject({ code: null, stderr: /ENOENT/ });

  const folder = { hostId: 'local', path: join(temporaryFolder(), 'a/b') };
  const file = { ...folder, path: join(folder.path, 'env') };
  await host.fs.mkdirp(folder);
  writeFileSync(file.path, 'an older and longer text', { mode: 0o644 });
  await host.fs.writeFile(file, 'hello world', 0o600);
  expect([await host.fs.readFile(file, 5), await host.fs.readFile(file)]).toEqual(['hello', 'hello world']);
  expect(statSync(file.path).mode & 0o777).toBe(0o600);
  await expect(host.fs.readFile({ ...file, hostId: 'box' })).rejects.toThrow('not on local');
});

test('a program that hangs, never stops talking, is missing or leaves somebody behind gives a result', async () => {
  const run = (line: string, given = {}) => spawnCapture('sh', ['-c', line], { timeoutMs: 20_000, ...given });
  const stdin = { stdin: 'hello' };
  expect(await run('cat; echo err >&2; exit 3', stdin)).toEqual({
    code: 3,
    stdout: 'hello',
    stderr: 'err\n',
    timedOut: false,
  });
  expect(await run('sleep 30', { timeoutMs: 100 })).toMatchObject({ code: null, timedOut: true });
  const talking = await run('while :; do head -c 99999 /dev/zero; done');
  expect(talking).toMatchObject({
    code: null,
    timedOut: false,
    stderr: expect.stringContaining('more than'),
  });
  expect(await run('sleep 3 & echo done')).toMatchObject({ code: 0, stdout: 'done\n' });
  const missing = await spawnCapture('no-such-program', [], { timeoutMs: 1000 });
  expect(missing).toMatchObject({ code: null, timedOut: false });
  expect(missing.stderr).toContain('ENOENT');

  const stopping = new AbortController();
  const running = run('sleep 30', { signal: stopping.signal });
  stopping.abort();
  expect(await running).toMatchObject({ code: null, timedOut: false });
  expect(await run('touch /nowhere', { signal: stopping.signal })).toMatchObject({ stderr: 'aborted' });
});
