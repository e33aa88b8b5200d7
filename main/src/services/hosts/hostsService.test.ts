import { spawn } from 'node-pty';
import { expect, onTestFinished, test } from 'vitest';
import type { PreflightCheck, PreflightResult } from '../../../../shared/types/hosts';
import {
  eventually,
  isRunning,
  migratedDatabase,
  recordingLogger,
  temporaryFolder,
} from '../../../../test/builders';
import { HostStore } from '../../orchestrator/hosts/hostStore';
import { createContext } from '../../orchestrator/rpc/context';
import { hostEvents } from '../../orchestrator/rpc/events';
import { hostsRouter } from '../../orchestrator/rpc/routers/hosts';
import type { ExecutionHost } from './executionHost';
import { HostsService, summarizePreflight } from './hostsService';
import { HostTerminalManager } from './hostTerminalManager';
import { LocalHost } from './localHost';
import { selectDueHosts } from './preflightScheduler';

interface AskedPreflight {
  id: string;
  signal: AbortSignal | undefined;
  finish: (result: Partial<PreflightResult>) => void;
}

/** The service with machines whose checks end when the test says so. */
function machines() {
  const logger = recordingLogger();
  const asked: AskedPreflight[] = [];
  const env: Record<string, string> = {};
  const settings = { isEnabled: true };
  const output: Record<string, string> = {};
  const ended: string[] = [];
  let added = 0;
  const store = new HostStore(migratedDatabase(), { newId: () => `h${++added}` });
  const localHost = new LocalHost({ appVersion: '1.0.0' });
  const get = (id: string) =>
    ({
      ...localHost,
      preflight: (_mode, _onCheck, signal) =>
        new Promise((resolve) => {
          const finish = (given: Partial<PreflightResult>) => resolve(result(given));
          asked.push({ id, signal, finish });
        }),
    }) as ExecutionHost;
  // In place of ssh: it prints its target, and does as it is told.
  const terminals = new HostTerminalManager(
    (id, chunk) => {
      output[id] = (output[id] ?? '') + chunk;
    },
    (_file, args, options) => spawn('/bin/sh', ['-c', `echo "[${args.at(-1)}]"; exec sh`], options),
    { homedir: temporaryFolder, logger, onExit: (id) => ended.push(id), maxOpen: 2 },
  );
  onTestFinished(() => terminals.destroyAll());
  const service = new HostsService({
    store,
    registry: { get, invalidate() {}, closeAllMasters() {} },
    terminals,
    isAvailable: () => true,
    isEnabled: () => settings.isEnabled,
    env,
    logger,
  });
  const router = hostsRouter.createCaller(createContext({ hosts: service }));
  return { service, router, terminals, asked, env, settings, output, ended };
}

const row = (id: PreflightCheck['id'], status: PreflightCheck['status'], detail = ''): PreflightCheck => ({
  id,
  label: '',
  status,
  detail,
  tierImpact: 'none',
  durationMs: 0,
});

const result = (given: Partial<PreflightResult>): PreflightResult => ({
  hostId: 'h1',
  mode: 'full',
  startedAt: '',
  finishedAt: '2027-01-01T10:00:00.000Z',
  results: [],
  reachable: true,
  probeComplete: true,
  detectedTier: 'cli',
  runtimes: { claudeSdk: false, codexSdk: false, claudeCli: false, codexCli: false },
  arch: null,
  osVersion: null,
  toolchainHash: null,
  appVersion: '1.0.0',
  ...given,
});

test('one check runs for a machine, and a new address begins it anew', async () => {
  const { service, asked } = machines();
  const done: unknown[] = [];
  const hear = (event: { done: boolean }) => event.done && done.push(event);
  hostEvents.on('preflightProgress', hear);
  onTestFinished(() => void hostEvents.off('preflightProgress', hear));
  const { id } = await service.addSsh({ label: 'Box', sshTarget: 'box' });
  const joined = service.runPreflight(id);
  expect(asked).toHaveLength(1);
  expect(service.get(id).preflightRunning).toBe(true);

  await service.update(id, { label: 'Attic' });
  expect(asked).toHaveLength(1);
  await service.update(id, { sshTarget: 'attic' });
  await eventually(() => asked.length).toBe(2);
  expect(asked[0]?.signal?.aborted).toBe(true);
  asked[0]?.finish({ arch: 'old' });
  await joined;
  expect(service.get(id)).toMatchObject({ preflightRunning: true, arch: null, lastAttempt: null });
  asked[1]?.finish({ arch: 'new' });
  await eventually(() => service.get(id)).toMatchObject({ preflightRunning: false, arch: 'new' });
  expect(done).toHaveLength(1);
});

test('the switches keep what is new away, and let people read and close', async () => {
  const { router, env, settings, terminals } = machines();
  const added = await router.add({ label: ' Box ', sshTarget: 'box' });
  const id = added.ok ? added.id : '';
  expect(await router.get({ id })).toMatchObject({ label: 'Box' });
  const opened = await router.terminalOpen({ hostId: id });
  const terminalId = opened.ok ? opened.terminalId : '';
  const attempts = () =>
    Promise.all([
      router.add({ label: 'Other', sshTarget: 'other' }),
      router.update({ id, label: 'Other' }),
      router.archive({ id }),
      router.setProjectDefault({ projectId: 1, hostId: id }),
      router.terminalOpen({ hostId: id }),
      router.terminalInput({ terminalId, text: 'x' }),
    ]);

  env.HALVORAN_DISABLE_REMOTE_HOSTS = '1';
  for (const answer of await attempts()) expect(answer).toMatchObject({ error: 'remote_hosts_disabled' });
  settings.isEnabled = false;
  for (const answer of await attempts()) expect(answer).toMatchObject({ error: 'feature_disabled' });
  expect(await router.list()).toHaveLength(2);
  expect(await router.terminalBacklog({ terminalId })).toMatchObject({ exited: false });
  await router.terminalClose({ terminalId });
  expect(terminals.listOwnedShells()).toEqual([]);
});

test('refusals come as answers, and bad input does not get that far', async () => {
  const { router } = machines();
  await router.add({ label: 'Box', sshTarget: 'box' });
  const refused = (error: string) => expect.objectContaining({ ok: false, error });
  expect(await router.add({ label: 'Box', sshTarget: 'box' })).toEqual(refused('label_taken'));
  expect(await router.archive({ id: 'local' })).toEqual(refused('local_immutable'));
  expect(await router.terminalOpen({ hostId: 'local' })).toEqual(refused('terminal_unavailable'));
  expect(await router.runPreflight({ id: 'ghost' })).toEqual(refused('not_found'));
  await expect(router.get({ id: 'ghost' })).rejects.toMatchObject({ code: 'NOT_FOUND' });
  await expect(router.add({ label: 'x', sshTarget: '-oX' })).rejects.toMatchObject({ code: 'BAD_REQUEST' });

  const without = hostsRouter.createCaller(createContext());
  expect(await without.list()).toEqual([]);
  expect(await without.archive({ id: 'h1' })).toEqual(refused('feature_disabled'));
});

test('terminals that have ended can be read until others need their place', async () => {
  const { terminals, output, ended } = machines();
  const first = terminals.open('a', 'ada@a');
  const second = terminals.open('b', 'b');
  expect([first, second]).toEqual(['host::a::t1', 'host::b::t2']);
  expect(() => terminals.open('c', 'c')).toThrow(/Close one of them first/);
  terminals.resize(second, 0, 40);
  terminals.write(first, 'exit 3\n');
  await eventually(() => ended).toEqual([first]);
  const last = terminals.getBacklog(first);
  expect(last).toEqual({ backlog: output[first], exited: true, exitCode: 3 });
  expect(last.backlog).toContain('[ada@a]');

  terminals.open('c', 'c');
  expect(terminals.getBacklog(first)).toEqual({ backlog: '', exited: true, exitCode: null });
  const [ofB] = terminals.listOwnedShells();
  terminals.closeForHost('b');
  await eventually(() => isRunning(ofB!.pid)).toBe(false);
  expect(terminals.listOwnedShells().map(({ hostId }) => hostId)).toEqual(['c']);
});

test('stale machines are due again', () => {
  const now = Date.parse('2027-01-02T12:00:00Z');
  const host = (id: string, preflightAt: string | null, given = {}) => ({
    id,
    kind: 'ssh' as const,
    archivedAt: null,
    preflightAt,
    preflightAppVersion: '1.0.0',
    ...given,
  });
  const due = selectDueHosts(
    [
      host('here', null, { kind: 'local' }),
      host('fresh', '2027-01-01T12:00:00.001Z'),
      host('a day old', '2027-01-01T12:00:00.000Z'),
      host('never', null),
      host('garbage', 'yesterday'),
      host('other version', '2027-01-02T11:59:00Z', { preflightAppVersion: '0.9.0' }),
      host('archived', null, { archivedAt: '2027-01-01T12:00:00Z' }),
    ],
    '1.0.0',
    now,
  );
  expect(due.map(({ id }) => id)).toEqual(['a day old', 'never', 'garbage', 'other version']);
});

test('a check is summed up in a line', () => {
  const rows = [
    row('arch', 'pass'),
    row('git', 'pass'),
    row('node22', 'warn'),
    row('sdk-binary-hash', 'skipped'),
  ];
  expect(summarizePreflight(result({ results: rows }))).toBe('2 passed · 1 warning · 1 skipped');
  const off = result({ reachable: false, results: [row('ssh-reachable', 'fail', 'Asleep.')] });
  expect(summarizePreflight(off)).toBe('Not reachable: Asleep.');
  expect(summarizePreflight(result({ probeComplete: false }))).toMatch(/did not finish/);
});
