/*
 * Tests the store of machines and the rules for the tier a machine may be used at. Each store test
 * starts from a migrated database with one SSH machine, `h1`, beside the built-in `local`, and
 * checks state through `get` and `list`, refusals by error name and, for archiving, the emitted
 * events. The tier rules are plain functions and need no store.
 */
import { expect, onTestFinished, test } from 'vitest';
import { HOSTS_ERROR_NAMES, type PreflightResult } from '../../../../shared/types/hosts';
import { insertRun, migratedDatabase, projectWithSession } from '../../../../test/builders';
import { hostEvents } from '../rpc/events';
import { HostStore } from './hostStore';
import { clampUserCap, computeDetectedTier, effectiveTier } from './tierRule';

async function storeWithBox() {
  const db = migratedDatabase();
  const heard: unknown[] = [];
  const hear = (event: unknown) => heard.push(event);
  // Attached before the machine is added, so `heard` may already hold events when a test begins.
  hostEvents.on('changed', hear);
  // `hostEvents` is shared by the tests of this module, so a listener left behind would go on
  // hearing later ones.
  onTestFinished(() => void hostEvents.off('changed', hear));
  let added = 0;
  // Counted ids make the first machine `h1`, which the expected `remoteRoot` below depends on.
  const store = new HostStore(db, { newId: () => `h${++added}` });
  const id = await store.addSsh({ label: ' Box ', sshTarget: 'ada@box' });
  return { db, store, id, heard };
}

/**
 * A complete check that reached the machine; each test overrides only the fields it is about.
 */
const result = (given: Partial<PreflightResult> = {}): PreflightResult => ({
  hostId: 'h1',
  mode: 'full',
  startedAt: '2027-01-01T10:00:00.000Z',
  finishedAt: '2027-01-01T10:00:05.000Z',
  results: [],
  reachable: true,
  probeComplete: true,
  detectedTier: 'cli',
  runtimes: { claudeSdk: false, codexSdk: false, claudeCli: true, codexCli: false },
  arch: 'arm64',
  osVersion: 'macOS 15.1',
  toolchainHash: null,
  appVersion: '1.0.0',
  ...given,
});

const refusal = (key: keyof typeof HOSTS_ERROR_NAMES) => ({ name: HOSTS_ERROR_NAMES[key] });

test('what is known of a machine outlives checks that do not reach it or do not finish', async () => {
  const { store, id } = await storeWithBox();
  const good = result();
  await store.recordPreflight(id, good);
  // Not reached: the lifecycle state changes, but the tier and the last good check stay.
  await store.recordPreflight(id, result({ reachable: false, probeComplete: false, detectedTier: null }));
  expect(store.get(id)).toMatchObject({
    lifecycleState: 'unreachable',
    detectedTier: 'cli',
    preflight: good,
  });
  // Reached but not finished: the machine is online again, and the null tier and arch do not
  // overwrite what was known.
  await store.recordPreflight(id, result({ probeComplete: false, detectedTier: null, arch: null }));
  const known = { lifecycleState: 'online', detectedTier: 'cli', arch: 'arm64', preflight: good };
  expect(store.get(id)).toMatchObject(known);

  await store.setUserCap(id, 'cli');
  // The target is sent again unchanged, which must not count as a move to another machine.
  await store.update(id, { label: 'Attic', sshTarget: 'ada@box' });
  expect(store.get(id)).toMatchObject({ ...known, label: 'Attic' });
  // A new target may be a different machine, so everything that was detected is dropped. The
  // user's cap and the remote root are not findings and remain.
  await store.update(id, { sshTarget: 'ada@attic' });
  const unknown = {
    lifecycleState: null,
    detectedTier: null,
    arch: null,
    preflight: null,
    preflightAt: null,
  };
  expect(store.get(id)).toMatchObject({ ...unknown, userCapTier: 'cli', remoteRoot: '~/hv-remote/h1' });
});

test('a machine stays while work hangs on it, and leaves its name and the projects free', async () => {
  const { db, store, id, heard } = await storeWithBox();
  const { project, session } = projectWithSession(db);
  await store.setProjectDefault(project.id, id);
  db.prepare("UPDATE sessions SET host_id = ?, status = 'running' WHERE id = ?").run(id, session.id);
  // Has no host id and is therefore counted under `local`.
  insertRun(db, { status: 'running' });
  // Finished work is not active, so this run neither shows in the count nor prevents archiving
  // later.
  insertRun(db, { status: 'completed', host_id: id });
  expect([store.activeWork(id), store.activeWork('local')]).toEqual([
    { sessions: 1, runs: 0 },
    { sessions: 0, runs: 1 },
  ]);
  // Forgets the events of the setup, so that the checks below see those of `archive` alone.
  heard.length = 0;
  await expect(store.archive(id)).rejects.toMatchObject(refusal('hasActiveWork'));
  // A refused archive must not announce a change.
  expect(heard).toEqual([]);

  db.prepare("UPDATE sessions SET status = 'stopped'").run();
  await store.archive(id);
  expect(heard).toEqual([{ kind: 'hosts', hostId: id }]);
  expect(db.prepare('SELECT default_host_id AS host FROM projects').get()).toEqual({ host: null });
  expect(store.list().map((host) => host.id)).toEqual(['local']);
  expect(store.list({ includeArchived: true }).map((host) => host.id)).toEqual(['local', id]);
  // The archived machine had this very label, so the call succeeds only if archiving has freed it.
  await store.addSsh({ label: 'Box', sshTarget: 'box' });
  // An archived row is still listed on request, yet a late check result is refused as if the
  // machine were gone.
  await expect(store.recordPreflight(id, result())).rejects.toMatchObject(refusal('notFound'));
});

// Each row breaks one rule and leaves the other field valid, so the expected error can come only
// from that rule. The first relies on " Box " having been trimmed when it was added.
test.each([
  ['a name that is taken', 'Box', 'other', 'labelTaken'],
  ['an empty name', '  ', 'other', 'invalidLabel'],
  ['a name with a line break', 'a\nb', 'other', 'invalidLabel'],
  ['an option', 'Other', '-oProxyCommand=x', 'invalidTarget'],
  ['a command', 'Other', 'box;id', 'invalidTarget'],
  ['a line break at the end', 'Other', 'box\n', 'invalidTarget'],
  ['too much', 'Other', 'x'.repeat(254), 'invalidTarget'],
] as const)('%s is refused', async (_, label, sshTarget, key) => {
  const { store } = await storeWithBox();
  await expect(store.addSsh({ label, sshTarget })).rejects.toMatchObject(refusal(key));
  // Still `local` and the first machine: a refusal leaves no row behind.
  expect(store.list()).toHaveLength(2);
});

test('this computer stays as it is, and the order of its writes is that of the calls', async () => {
  const { store, id } = await storeWithBox();
  await expect(store.archive('local')).rejects.toMatchObject(refusal('localImmutable'));
  await expect(store.update('local', { label: 'Mine' })).rejects.toMatchObject(refusal('localImmutable'));
  // The three updates start without waiting for one another, so "c" stands at the end only if they
  // are applied in call order.
  await Promise.all(['a', 'b', 'c'].map((label) => store.update(id, { label })));
  expect(store.get(id)?.label).toBe('c');
});

test('a machine is used for no more than it can and the user wants', () => {
  // An undetected tier stays null whatever the cap, while a null cap sets no limit.
  expect(effectiveTier(null, 'cli')).toBeNull();
  expect(effectiveTier('full', 'cli')).toBe('cli');
  expect(effectiveTier('full', null)).toBe('full');
  expect(() => clampUserCap(null, 'full')).toThrow(expect.objectContaining(refusal('capAboveDetected')));

  const runtimes = { claudeSdk: true, codexSdk: false, claudeCli: true, codexCli: false };
  // Runs the rule on a single check, with a runtime set that allows `full`, so that only the check
  // can lower the result.
  const tier = (tierImpact: 'blocks-cli' | 'blocks-full', status: 'pass' | 'warn' | 'skipped') =>
    computeDetectedTier([{ tierImpact, status }], runtimes);
  expect([tier('blocks-cli', 'pass'), tier('blocks-cli', 'warn')]).toEqual(['full', null]);
  // For `blocks-full` a warning is tolerated but a skipped check lowers the tier to `cli`, whereas
  // a warning on `blocks-cli` already leaves no tier.
  expect([tier('blocks-full', 'warn'), tier('blocks-full', 'skipped')]).toEqual(['full', 'cli']);
  // With no SDK runtime left, the CLI alone gives `cli`, even though no check stands in the way.
  expect(computeDetectedTier([], { ...runtimes, claudeSdk: false })).toBe('cli');
});
