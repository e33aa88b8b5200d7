import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { machine as machineName } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { eventually, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { sshServer } from '../../../../test/stand-ins/sshServer';
import { clearShellPathCache } from '../../utils/shellPath';
import { SshHost } from './sshHost';
import { SshTransport } from './sshTransport';

async function sshMachine(sshTarget = 'box') {
  const server = await sshServer();
  for (const [name, value] of Object.entries(server.env)) vi.stubEnv(name, value);
  clearShellPathCache();
  const transport = new SshTransport(temporaryFolder(), recordingLogger());
  onTestFinished(() => {
    transport.closeMaster(sshTarget);
    vi.unstubAllEnvs();
    clearShellPathCache();
  });
  const options = { id: 'abc', label: 'Box', remoteRoot: '~/hv-remote/abc', appVersion: '1.0.0', transport };
  return { ...server, transport, host: new SshHost({ ...options, sshTarget }) };
}

test('files on another machine keep their text and mode, whatever their names and the login print', async () => {
  const { host, home } = await sshMachine();
  writeFileSync(join(home, '.bashrc'), 'echo "Welcome to the machine"\n');
  const folder = { hostId: 'abc', path: "~/with blanks/it's $(touch oops) `x`" };
  const file = { ...folder, path: `${folder.path}/notes.txt` };
  await host.fs.mkdirp(folder);
  await host.fs.mkdirp(folder);
  expect(await host.fs.exists(file)).toBe(false);
  await host.fs.writeFile(file, 'hello world\n', 0o600);
  expect(await host.fs.exists(file)).toBe(true);
  expect(await host.fs.readFile(file, 5)).toBe('hello');
  expect(await host.fs.readFile(file)).toBe('hello world\n');
  const path = join(home, file.path.slice(2));
  expect(readFileSync(path, 'utf8')).toBe('hello world\n');
  expect(statSync(path).mode & 0o777).toBe(0o600);

  const missing = host.fs.readFile({ ...file, path: '~/nothing' });
  await expect(missing).rejects.toThrow(/^Remote readFile failed: .*nothing/);
  await expect(host.fs.writeFile(folder, 'x', 0o600)).rejects.toThrow('is a folder');
});

test('arguments reach the program on the other machine as they are', async () => {
  const { host } = await sshMachine('busy');
  const words = ["it's", '$(touch /tmp/oops)', '`id`', 'a;b', 'two\nlines', '', '\\', '-n', '"'];
  const { code, stdout } = await host.exec(['printf', '%s\\0', ...words]);
  expect([code, stdout.split('\0').slice(0, -1)]).toEqual([0, words]);
});

test('a machine is checked row by row', async () => {
  const { host } = await sshMachine();
  const rows: string[] = [];
  const result = await host.preflight('full', ({ id }) => rows.push(id));
  expect(result).toMatchObject({
    reachable: true,
    probeComplete: true,
    arch: machineName(),
    runtimes: { claudeSdk: false, codexSdk: false },
  });
  expect(result.results.map(({ id }) => id)).toEqual(rows);
  expect(result.results[3]).toMatchObject({ id: 'git', status: 'pass', detail: /git version/ });
  expect(result.results[5]).toMatchObject({ status: 'warn', fix: /~\/hv-remote\/abc\/env$/ });
});

test.each([
  ['locked', 'Permission denied', 'ssh-copy-id locked'],
  ['stranger', 'Host key verification failed.', 'confirm the host key'],
  ['closed', 'Connection refused', 'Remote Login'],
])('"%s" is not reached, and the row says what to do', async (target, detail, fix) => {
  const { host } = await sshMachine(target);
  const { reachable, detectedTier, results } = await host.preflight('full');
  expect([reachable, detectedTier]).toEqual([false, null]);
  expect(results[0]?.detail).toContain(detail);
  expect(results[0]?.fix).toContain(fix);
  expect(results.slice(1).every(({ status }) => status === 'skipped')).toBe(true);
});

test('a check that is cancelled ends at once and says so', async () => {
  const { host } = await sshMachine();
  const cancelling = new AbortController();
  const checking = host.preflight('full', () => cancelling.abort(), cancelling.signal);
  const { results, probeComplete } = await checking;
  expect(probeComplete).toBe(false);
  expect(results.slice(1).map(({ detail }) => detail)).toEqual(Array(9).fill('Cancelled'));
});

test('the commands to one machine share a connection until it is closed', async () => {
  const { host, transport } = await sshMachine();
  const connection = async () => (await host.exec(['sh', '-c', 'echo $SSH_CONNECTION'])).stdout;
  const first = await connection();
  expect(await connection()).toBe(first);
  transport.closeMaster('box');
  await eventually(connection).not.toBe(first);
});
