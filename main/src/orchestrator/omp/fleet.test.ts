/*
 * Covers both directions of the fleet: reading its registry file and sending it commands. A
 * registry is parsed into a snapshot or a list of errors and then reduced to a view for the page.
 * A command goes through a supervising adapter, which checks the principal and writes audit
 * records, to an adapter that words it for the bridge. Problems with the registry's content and
 * failed commands come back as answers, not as exceptions. The bridge is a mock, while the
 * registry and the token are real files in temporary folders.
 */
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { NO_REGISTRY } from '../../../../shared/types/omp';
import type { OmpAuditRecord } from '../../../../shared/types/ompCommand';
import { temporaryFolder } from '../../../../test/builders';
import { FleetRegistryReader, resolveDefaultFleetRegistryPath } from './fleetRegistryReader';
import { type OmpBridgeAnswer, resolveOmpBridgeCommandConfig } from './ompBridge';
import { OmpBridgeCommandAdapter, OmpCommandStub, OmpSupervisedAdapter } from './ompCommandAdapters';
import { resolveOmpPrincipal } from './ompPrincipal';
import { parseRegistrySnapshot, toFleetView } from './registryContract';

const savedAt = '2026-10-26T00:00:00Z';
/**
 * `task` and `lastOutput` both hold "secret", and `addedLater` is a field that the contract does
 * not know, so one search in the view finds whatever slipped through.
 */
const worker = {
  ...{
    id: 'w1',
    paneId: 'w1:p1',
    workspaceId: 'w1',
    backend: 'pane',
    model: 'zai/glm-5.2:high',
    task: 'secret',
  },
  ...{ label: 'tea', status: 'working', spawnedAt: savedAt, lastSeenAt: savedAt, leaseExpiresAt: savedAt },
  ...{ lastOutput: 'secret', addedLater: 1 },
};
const registry = (...workers: unknown[]) => ({ version: 1, savedAt, workers });

// A list in the last column means a malformed registry, a number an unsupported version. Version 2
// comes without `savedAt` and `workers`, yet only the version is reported, so it is judged before
// the shape. Errors of several workers are gathered, each with its index.
test.each<[string, unknown, string[] | number]>([
  ['a text', 'fleet', ['root: expected object']],
  ['a version in quotes', { version: '1' }, ['version: expected number']],
  ['a later version of another shape', { version: 2 }, 2],
  ['no workers', { version: 1, savedAt }, ['workers: expected array']],
  [
    'two wrong workers',
    registry(
      { ...worker, scope: { repo: { path: '/r', access: 'all' }, network: 'yes' } },
      {
        ...worker,
        id: 7,
        failureReport: { state: 'pending', idempotencyKey: 'k', output: '', transitionStatus: 'stuck' },
      },
    ),
    [
      'workers[0].scope.repo.access: expected a valid repo access level',
      'workers[0].scope.network: expected object',
      'workers[1].id: expected string',
      'workers[1].failureReport.transitionStatus: expected "failed" | "dead"',
    ],
  ],
])('a registry that is %s shows nothing but what is wrong', (_, data, wrong) => {
  const answer = parseRegistrySnapshot(data);
  expect(answer).toEqual(
    Array.isArray(wrong)
      ? { ok: false, reason: 'malformed', errors: wrong }
      : { ok: false, reason: 'unsupported-version', version: wrong },
  );
});

test('the page learns of each worker only what it may know', () => {
  const answer = parseRegistrySnapshot(registry(worker));
  // Parsing keeps the unknown field, so a newer registry is not refused for it. Leaving it out is
  // the work of `toFleetView`.
  expect(answer).toMatchObject({ ok: true, snapshot: { workers: [{ addedLater: 1 }] } });
  const view = toFleetView(answer);
  expect(view).toMatchObject({ ok: true, snapshot: { totalWorkers: 1, workers: [{ label: 'tea' }] } });
  expect(JSON.stringify(view)).not.toMatch(/secret|addedLater/);
});

test('the registry is read from one certain place', async () => {
  const path = join(temporaryFolder(), 'fleet.json');
  const read = () => new FleetRegistryReader(path).readSnapshot();
  // A missing file and one that breaks off halfway are both answers with an error, not exceptions,
  // and the same path is read again each time.
  expect(await read()).toMatchObject({ errors: [NO_REGISTRY] });
  writeFileSync(path, '{"vers');
  expect(await read()).toMatchObject({ errors: ['root: expected JSON'] });
  // The dots in the pattern match a slash as well as a backslash, so it holds on each platform.
  expect(resolveDefaultFleetRegistryPath()).toMatch(/\.omp.agent.fleet-registry\.json$/);
  // A path that is set but not absolute is refused instead of being replaced by the default:
  // "fleet.json" would lead to another file in each working folder.
  for (const ambiguous of ['', 'fleet.json']) {
    vi.stubEnv('OMP_FLEET_REGISTRY_PATH', ambiguous);
    expect(resolveDefaultFleetRegistryPath).toThrow('must be an absolute path');
  }
  vi.unstubAllEnvs();
});

test('a token that others can read opens no bridge', () => {
  const file = join(temporaryFolder(), 'token');
  writeFileSync(file, ' made-up \n');
  vi.stubEnv('OMP_BRIDGE_URL', 'http://127.0.0.1:9');
  vi.stubEnv('OMP_BRIDGE_SESSION_ID', 's');
  vi.stubEnv('OMP_BRIDGE_TOKEN_FILE', file);
  // The mode 0o644 lets everybody read the file, and 0o600 only its owner. It is set with
  // `chmodSync` because the umask can change the mode of a file on its creation.
  chmodSync(file, 0o644);
  expect(resolveOmpBridgeCommandConfig()).toBeUndefined();
  chmodSync(file, 0o600);
  expect(resolveOmpBridgeCommandConfig()).toMatchObject({ token: 'made-up' });
  vi.unstubAllEnvs();
});

function bridge(answer: Partial<OmpBridgeAnswer> | Error) {
  // An Error stands for a bridge that cannot be reached, so the call rejects. Otherwise `isError`
  // is the reverse of `ok`, unless the test gives its own.
  const callTool = vi.fn(async () => {
    if (answer instanceof Error) throw answer;
    return { ok: true, isError: answer.ok === false, text: '', ...answer };
  });
  return { callTool, adapter: new OmpBridgeCommandAdapter({ callTool }) };
}

test('a worker is asked for in the words of the fleet', async () => {
  const { adapter, callTool } = bridge({ text: 'worker=w1' });
  // `as const` makes `include` a readonly list, which is why it is copied into a new array for the
  // request below.
  const repo = { path: '/r', access: 'overlay_write', include: ['src'] } as const;
  const answer = await adapter.spawn({
    ...{ operationId: 'op', model: 'm', task: 't', timeoutMs: 1500, executionMode: 'shepherd' },
    scope: { repo: { ...repo, include: [...repo.include] }, shell: { allowed: true } },
  });
  expect(answer).toEqual({ ok: true, operationId: 'op', detail: 'worker=w1' });
  // The 1500 ms arrive as a `timeout` of 2, so the half second is not cut off. The operation id
  // and the shell scope are not passed on; the id only comes back in the answer.
  expect(callTool).toHaveBeenCalledWith({
    name: 'fleet_spawn',
    arguments: { model: 'm', task: 't', timeout: 2, execution_mode: 'shepherd', scope: { repo } },
  });
});

/**
 * The status sits in the structured content and the text stays empty, so the details expected for
 * these cases are worded by the adapter.
 */
const verification = (status: string) => ({ ok: false, structuredContent: { verification: { status } } });

// A verification status picks the error "blocked" or "shadow". A refusal without one is
// "unavailable" with the text of the fleet as its detail, and so is a thrown error with its
// message.
test.each<[string, Partial<OmpBridgeAnswer> | Error, string, string]>([
  ['the policy denies', verification('denied'), 'blocked', 'apply denied by verification policy'],
  ['only its shadow may pass', verification('shadow_warning'), 'shadow', 'apply allowed only in shadow mode'],
  ['the fleet refuses', { ok: false, text: 'no such proposal' }, 'unavailable', 'no such proposal'],
  ['nobody answers', new Error('timed out'), 'unavailable', 'timed out'],
])('a proposal that %s is not applied', async (_, given, error, detail) => {
  const answer = await bridge(given).adapter.apply({ operationId: 'op', proposalId: 'p', reason: 'r' });
  expect(answer).toEqual({ ok: false, operationId: 'op', error, detail });
});

test('only who may commands the fleet, and each attempt is written down', async () => {
  const written: OmpAuditRecord[] = [];
  const { adapter, callTool } = bridge({ text: 'done' });
  // The principal is handed over as a function and looked up for each command, so changing this
  // variable later takes effect on the same adapter.
  let isVesk = false;
  const supervised = new OmpSupervisedAdapter(
    adapter,
    () => resolveOmpPrincipal(isVesk),
    (record) => written.push(record),
  );
  const request = { operationId: 'op', workerId: 'w1' };
  expect(await supervised.kill(request)).toMatchObject({ ok: false, error: 'forbidden', operationId: 'op' });
  expect(await supervised.state(request)).toMatchObject({ error: 'forbidden' });
  expect(callTool).not.toHaveBeenCalled();
  // The refused kill leaves two records, one for the attempt and one for its outcome. The refused
  // `state` call leaves none.
  expect(written.map(({ outcome, detail }) => [outcome, detail])).toEqual([
    ['attempted', ''],
    ['completed', 'forbidden'],
  ]);
  isVesk = true;
  expect(await supervised.kill(request)).toMatchObject({ ok: true });

  // Without an argument the principal follows the environment variable. " OFF " shows that spaces
  // and capitals do not matter.
  for (const [wish, may] of [
    [' OFF ', 0],
    ['1', 1],
  ] as const) {
    vi.stubEnv('HALVORAN_OMP_SUPERVISE', wish);
    expect(resolveOmpPrincipal().capabilities.size).toBe(may);
  }
  vi.unstubAllEnvs();
  // The stub answers like a bridge that is not there instead of throwing, so its callers need no
  // case of their own for it.
  expect(await new OmpCommandStub().kill(request)).toMatchObject({
    ...{ error: 'unavailable', operationId: 'op' },
    detail: 'omp:kill not implemented (Phase 3 ADR: transport NO-GO)',
  });
});
