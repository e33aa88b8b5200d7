/*
 * Drives the sync service against a loopback cloud that is made anew for each test. The `computer`
 * helper builds a service with its own backlog, settings and sign-in, and two of them share the
 * one cloud when a test needs a second computer. Linking a project answers before its first pass
 * is over, so the tests wait with `eventually` or `idle` before they look. What happened is read
 * from the status, the backlog and the list of calls the cloud took.
 */
import { EventEmitter } from 'node:events';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { eventually, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { signedInAccount } from '../../../../test/builders/signedInAccount';
import { type CloudDeviceEntry, type LoopbackCloud, loopbackCloud } from '../../../../test/stand-ins/cloud';
import type { ConfigManager } from '../configManager';
import type { LiveConnection } from '../trackerSync/claimGate';
import { RemoteSyncService } from './remoteSyncService';
import { getProject, readLog } from './store';

let cloud: LoopbackCloud;
let device: CloudDeviceEntry;
beforeEach(async () => {
  cloud = await loopbackCloud();
  device = cloud.accounts.add('ONE');
});

/** A computer with one project, signed in and switched on. */
function computer(signedIn: CloudDeviceEntry = device) {
  const board = backlog();
  const { account, revocations } = signedInAccount(cloud, signedIn);
  const settings = new EventEmitter();
  // Read through the closure on each `isRemoteSyncEnabled` call, so `switchTo` changes what the
  // running service sees without building it anew.
  let isOn = true;
  const sync = new RemoteSyncService({
    ...{ db: board.db, router: board.router, cloud: account, logger: recordingLogger() },
    configManager: Object.assign(settings, {
      isRemoteSyncAvailable: () => true,
      isRemoteSyncEnabled: () => isOn,
    }) as unknown as ConfigManager,
    git: async () => 'git@host:team/shop.git',
    ...{ reportError: () => {}, subscribeWake: () => () => {}, fileFinding: () => {} },
    restoreExportDir: temporaryFolder(),
  });
  sync.start();
  onTestFinished(async () => {
    // Stopping comes first, so no timer or event can begin another pass while `idle` waits for the
    // one still under way.
    sync.stop();
    await sync.idle();
  });
  const switchTo = (next: boolean) => {
    // The flag has to change before the event goes out: the service reads it inside the listener
    // and does nothing if it equals the last value it saw.
    isOn = next;
    settings.emit('config-updated');
  };
  const status = () => {
    const answer = sync.getStatus();
    return answer.available ? answer.projects[0] : undefined;
  };
  return { ...board, sync, revocations, switchTo, status };
}

/**
 * Each successful pass is expected to ask this path once, so the difference between two counts is
 * the number of passes.
 */
const heads = () => cloud.calls.filter(({ path }) => path === '/v1/head').length;

test('a project is made equal on a second computer, and leaves it again', async () => {
  const home = computer();
  await home.add('task');
  expect(await home.sync.enableProject({ projectId: 1, mode: 'create' })).toEqual({ ok: true });
  await eventually(home.status).toMatchObject({ status: 'active', syncing: false });
  expect(readLog(home.db, 1)[0]).toMatch(/created remote project /);

  const work = computer(cloud.accounts.add('TWO'));
  // Both computers report the same git remote, so the fingerprints are equal and the service
  // refuses a second project for it. The refusal carries the existing one.
  const refused = await work.sync.enableProject({ projectId: 1, mode: 'create' });
  expect(refused).toMatchObject({ ok: false, reason: 'project_exists', project: { name: 'Shop' } });
  const { matches, others } = await work.sync.getProjectChoices(1);
  expect([matches.length, others.length]).toEqual([1, 0]);
  await work.sync.enableProject({ projectId: 1, mode: 'join', remoteProjectId: matches[0]!.id });
  await eventually(() => work.sync.localItemCount(1)).toBe(1);

  await work.sync.disableProject(1);
  expect([work.status(), work.sync.localItemCount(1)]).toMatchObject([{ remoteProjectId: null }, 1]);
});

test('a project joins only what its account has', async () => {
  const { sync, status } = computer();
  const join = (remoteProjectId: string) =>
    sync.enableProject({ projectId: 1, mode: 'join', remoteProjectId });
  expect(await join('made-up')).toMatchObject({
    ok: false,
    message: 'Your account does not have that project.',
  });
  // This project does exist at the service, but under another account, and the answer must be the
  // same as for an id that nobody has.
  const stranger = cloud.accounts.add('STR', 'somebody else');
  const foreign = cloud.sync.createProject(stranger, 'Theirs', 'host/theirs').id;
  expect(await join(foreign)).toMatchObject({
    ok: false,
    message: 'Your account does not have that project.',
  });
  expect(status()?.remoteProjectId).toBeNull();
});

test('a burst of edits is sent in one pass, and requests during a pass make one more', async () => {
  const { sync, add, status } = computer();
  await sync.enableProject({ projectId: 1, mode: 'create' });
  await eventually(status).toMatchObject({ status: 'active', syncing: false });
  // Faked once the first pass is over, so the debounce timers of the edits below land on a clock
  // the test moves by hand.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const before = heads();
  await add('task');
  await add('task');
  // The second edit restarted the wait of 2,000 ms, so 1,900 ms is still too early; the 200 ms
  // added below bring it to 2,100 and the pass begins.
  await vi.advanceTimersByTimeAsync(1_900);
  expect(heads()).toBe(before);
  await vi.advanceTimersByTimeAsync(200);
  vi.useRealTimers();
  await sync.idle();
  expect(heads()).toBe(before + 1);
  // The first call starts a pass and the other two only ask for a rerun. That makes two passes for
  // three calls, and with the one from the burst three since `before`.
  await Promise.all([sync.syncProject(1, 'a'), sync.syncProject(1, 'b'), sync.syncProject(1, 'c')]);
  expect(heads()).toBe(before + 3);
});

test('a service that wants to be left alone is asked again only by a person', async () => {
  const { sync, status } = computer();
  await sync.enableProject({ projectId: 1, mode: 'create' });
  await eventually(status).toMatchObject({ status: 'active', syncing: false });
  cloud.fault = () => ({ status: 503, headers: { 'Retry-After': '120' }, body: {} });
  await sync.syncAll('tick');
  // Counted after the failing pass, because that pass may have reached the service itself; the
  // next tick must add nothing to it.
  const after = heads();
  await sync.syncAll('tick');
  expect([heads(), status()?.backoffUntil]).toEqual([after, expect.any(String)]);
  cloud.fault = null;
  // A forced pass ignores the wait that is still running, and its success sets the wait back to
  // zero, which the status shows as null.
  await sync.syncNow(1);
  expect([heads(), status()?.backoffUntil]).toEqual([after + 1, null]);
});

test('a revoked device is handed back to the sign-in, and new refs lose its letters', async () => {
  const { sync, status, revocations, add, item } = computer();
  await sync.enableProject({ projectId: 1, mode: 'create' });
  await eventually(status).toMatchObject({ status: 'active', syncing: false });
  expect(item(await add('task')).ref).toBe('TASK-ONE-001');
  cloud.accounts.revoke(device);
  await sync.syncNow(1);
  expect([revocations, status()?.status]).toEqual([['device_revoked'], 'active']);
  // With the sign-in marked as revoked, even a forced pass must stop before it makes a request.
  const calls = cloud.calls.length;
  await sync.syncNow(1);
  expect(cloud.calls.length).toBe(calls);
});

test('switched off, nothing is sent and refs are plain again', async () => {
  const { sync, switchTo, add, item } = computer();
  await sync.enableProject({ projectId: 1, mode: 'create' });
  // Without this wait the first pass could still add calls after the count below is taken.
  await sync.idle();
  switchTo(false);
  const calls = cloud.calls.length;
  expect(item(await add('task')).ref).toBe('TASK-001');
  await sync.syncAll('tick');
  expect(cloud.calls.length).toBe(calls);
});

test('one computer runs a tracker, the other waits and says where it runs', async () => {
  const tracker = { projectId: 1, provider: 'linear', workspaceId: 'w', workspaceName: 'acme' } as const;
  const connect = (sync: RemoteSyncService) => {
    // The service pauses and resumes this one object through the callbacks, so the test can read
    // the effect from its `status`.
    const connection: LiveConnection = { ...tracker, id: 'c', status: 'active' };
    sync.trackerClaims.setConnections({
      listLive: () => [connection],
      pause: () => void (connection.status = 'paused'),
      async resume() {
        const decision = await sync.trackerClaims.acquire(tracker);
        if (decision.allowed) connection.status = 'active';
        return decision;
      },
    });
    return connection;
  };
  const home = computer();
  const own = connect(home.sync);
  await home.sync.enableProject({ projectId: 1, mode: 'create' });
  await home.sync.idle();
  const work = computer(cloud.accounts.add('TWO'));
  const other = connect(work.sync);
  const [match] = (await work.sync.getProjectChoices(1)).matches;
  await work.sync.enableProject({ projectId: 1, mode: 'join', remoteProjectId: match!.id });
  expect(other.status).toBe('paused'); // until both backlogs have met
  await work.sync.idle();
  // The pass has ended the hold of the join, yet the second computer stays paused because the
  // first one holds the claim.
  expect([own.status, other.status]).toEqual(['active', 'paused']);
  expect(work.sync.trackerClaims.holdReason(tracker)).toBe('Paused: Linear (acme) runs on Computer ONE');
  expect(work.status()?.trackerClaims).toEqual([
    { label: 'Linear (acme) runs on Computer ONE', mine: false },
  ]);

  // While the service fails, the computer that holds the claim may go on and the other one may not
  // start.
  cloud.fault = () => ({ status: 503, body: {} });
  expect(await home.sync.trackerClaims.acquire(tracker)).toEqual({ allowed: true });
  expect(await work.sync.trackerClaims.acquire(tracker)).toMatchObject({ allowed: false });
  // The service must answer again before the project is disabled, so that the claim can be given
  // back and the second computer can take it.
  cloud.fault = null;
  await home.sync.disableProject(1);
  expect(getProject(home.db, 1)).toBeNull();
  expect(await work.sync.trackerClaims.acquire(tracker)).toEqual({ allowed: true });
});
