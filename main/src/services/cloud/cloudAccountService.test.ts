/*
 * Runs the account service against a cloud on loopback, a store on a migrated database and a
 * keychain played by a plain object. The cloud, the store, the keychain's mood and the count of
 * its questions are shared variables that are set anew before each test. `account()` builds a
 * service on the shared store, so a second call within one test plays the next start of the
 * program. Tests bend the cloud's answers through `cloud.fault` and read what was sent from
 * `cloud.calls`.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { eventually, migratedDatabase, recordingLogger } from '../../../../test/builders';
import { type LoopbackCloud, loopbackCloud } from '../../../../test/stand-ins/cloud';
import type { SecretStore } from '../../shell';
import { SecretsUnavailableError } from '../safeStorageSecret';
import { AccountsHttpClient } from './accountsHttpClient';
import { CloudAccountService, type CloudAccountServiceDeps } from './cloudAccountService';
import { CloudAccountStore } from './cloudAccountStore';

let cloud: LoopbackCloud;
let store: CloudAccountStore;
/** What the keychain does with the next questions. */
let keychain: 'open' | 'locked' | 'refused';
let questions: number;
beforeEach(async () => {
  cloud = await loopbackCloud();
  store = new CloudAccountStore(migratedDatabase());
  keychain = 'open';
  questions = 0;
});

/**
 * Reversing the bytes is enough to make the stored form differ from the token. `decrypt` counts a
 * question before it may fail, so a refusal counts too, and it looks at the mood when called, so a
 * test can change it midway.
 */
const secrets: SecretStore = {
  loadKey: async () => 'key' as never,
  isAvailable: () => keychain === 'open',
  encrypt: (text) => Buffer.from(text).reverse(),
  decrypt: (bytes) => {
    questions += 1;
    // The service goes by the name of this error and answers `secrets_unavailable`; the plain
    // error below ends as `undecryptable`.
    if (keychain === 'locked') throw new SecretsUnavailableError();
    if (keychain === 'refused') throw new Error('the person said no');
    return Buffer.from(bytes).reverse().toString();
  },
};

/** The browser signs in by itself, as the computer with these three letters; null leaves it waiting. */
function account({
  as = 'ONE' as string | null,
  ...given
}: Partial<CloudAccountServiceDeps> & { as?: string | null } = {}) {
  const logger = recordingLogger();
  const opened: string[] = [];
  const service = new CloudAccountService({
    ...{ store, secrets, fetch, logger, appVersion: '1', platform: 'linux' },
    createHttpClient: (origin) => new AccountsHttpClient({ origin, fetch, appVersion: '1' }),
    async openExternal(address) {
      opened.push(address);
      // Not awaited, so `openExternal` returns while the page is still on its way, as with a real
      // browser.
      if (as) void fetch(`${address}&as=${as}`);
    },
    isEnabled: () => true,
    isDevBuild: () => true,
    getConfiguredOrigin: () => cloud.origin,
    defaultDeviceName: () => 'Laptop',
    captureError: () => {},
    ...given,
  });
  // Ends a waiting sign-in and open requests, so that they don't outlive the test.
  onTestFinished(() => service.stop());
  return { service, opened, logger };
}

test('a person signs in through the browser, and the next start finds the sign-in locked until it is opened', async () => {
  const { service, logger } = account();
  const heard = vi.fn();
  service.on('signedIn', heard);
  expect(await service.signIn({ deviceName: 'My laptop' })).toEqual({ ok: true });
  expect(heard).toHaveBeenCalledWith({ isNewDevice: true });
  // The login comes from the account check that a sign-in starts in the background, hence the
  // wait.
  await eventually(() => service.getStatus()).toMatchObject({
    display: 'signed_in',
    account: { deviceName: 'My laptop', deviceCode: 'ONE', displayLogin: 'ada@halvoran.example' },
  });
  const token = service.getToken()!;
  expect(JSON.stringify([service.getStatus(), logger.lines])).not.toContain(token);
  expect(store.read()?.tokenCiphertext.includes(token)).toBe(false);

  // From here a second service reads the same store, as after a restart. Building it asks neither
  // the keychain nor the cloud: the device comes from the row, and the missing token makes the
  // state `locked`.
  cloud.calls.length = 0;
  const next = account().service;
  expect([next.getState(), next.getDevice()?.deviceCode, next.getToken()]).toEqual(['locked', 'ONE', null]);
  expect([questions, cloud.calls.length]).toEqual([0, 0]);
  expect([await next.unlock('boot'), next.getToken(), questions]).toEqual(['ok', token, 1]);
});

test.each([
  ['locked', 'secrets_unavailable'],
  ['refused', 'undecryptable'],
] as const)(
  'a keychain that is %s is asked once, and again only when a person wants it',
  async (mood, state) => {
    await account().service.signIn();
    const { service } = account();
    keychain = mood;
    expect(await service.unlock('boot')).toBe(state);
    // Both calls return the remembered state. Even a person's unlock needs `explicitRetry` to
    // reach the keychain again, so the count stays at 1.
    expect([await service.unlock('boot'), await service.unlock('user'), questions]).toEqual([
      state,
      state,
      1,
    ]);
    keychain = 'open';
    expect(await service.unlock('user', { explicitRetry: true })).toBe('ok');
    // After a refusal the row was stored as `undecryptable` and the retry has to write it back.
    // With a locked keychain the row was `ok` all along.
    expect(store.read()?.state).toBe('ok');
  },
);

test('a sign-in that is cancelled leaves no device behind, also when the cloud was already at it', async () => {
  // First the cancellation comes while the browser is still out. The second `signIn` is turned
  // away and leaves the waiting one as it is.
  const waiting = account({ as: null });
  const result = waiting.service.signIn();
  await eventually(() => waiting.opened).toHaveLength(1);
  await expect(waiting.service.signIn()).rejects.toThrow('already in progress');
  expect([waiting.service.cancelSignIn(), await result]).toMatchObject([
    { cancelled: true },
    { ok: false, failure: { code: 'cancelled' } },
  ]);

  // Then the registration is held in the cloud until `answer()` runs, so the cancellation falls
  // between the request and its answer. Whatever comes of that request, no row may be left.
  let answer = () => {};
  const held = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const late = account();
  cloud.fault = ({ path }) => (path.endsWith('/register') ? held : undefined);
  const registering = late.service.signIn();
  await eventually(() => cloud.calls.some(({ path }) => path.endsWith('/register'))).toBe(true);
  late.service.cancelSignIn();
  answer();
  expect(await registering).toMatchObject({ ok: false });
  expect([store.read(), late.service.getState()]).toEqual([null, 'signed_out']);
});

// Where the body names an error, that name is the code. With an empty body the status decides, and
// a 201 with a malformed token fails the check of its shape.
test.each([
  [{ status: 409, body: { error: 'ref_code_taken' } }, 'ref_code_taken'],
  [{ status: 400, body: { error: 'invalid_code' } }, 'invalid_code'],
  [{ status: 426, body: {} }, 'upgrade_required'],
  [{ status: 503, body: {} }, 'service_unavailable'],
  [{ status: 201, body: { token: 'nonsense' } }, 'bad_response'],
])('a registration answered with %j says why', async (reply, code) => {
  cloud.fault = ({ path }) => (path.endsWith('/register') ? reply : undefined);
  const { service } = account();
  expect(await service.signIn()).toMatchObject({ ok: false, failure: { code } });
  expect(service.getStatus()).toMatchObject({ display: 'signed_out', lastSignInFailure: { code } });
});

test('a page that only guesses leaves the sign-in waiting', async () => {
  const { service, opened } = account({ as: null });
  const result = service.signIn();
  await eventually(() => opened).toHaveLength(1);
  const port = new URL(opened[0]!).searchParams.get('port');
  // The request reaches the right port with a wrong `state`. It gets a 400 and the run goes on
  // waiting, so the genuine callback below can still complete it.
  const guess = await fetch(`http://127.0.0.1:${port}/cb?code=${'a'.repeat(43)}&state=guessed`);
  expect([guess.status, service.getStatus()]).toMatchObject([
    400,
    { signIn: { phase: 'waiting_for_browser' } },
  ]);
  await fetch(`${opened[0]}&as=TWO`);
  expect(await result).toEqual({ ok: true });
});

test('a device that was revoked elsewhere is signed out here, and can sign in again', async () => {
  const { service } = account();
  await service.signIn();
  const order: unknown[] = [];
  service.on('revoked', (reason) => order.push(reason));
  service.on('stateChanged', (state) => order.push(state));
  cloud.accounts.revoke(cloud.accounts.devices[0]!);
  await service.refreshAccount({ force: true });
  // The second check finds no token and sends nothing. Had it told anything more, the last two
  // entries below would differ.
  await service.refreshAccount({ force: true });
  expect(order.slice(-2)).toEqual(['device_revoked', 'revoked']);
  expect([service.getToken(), service.getDevice()]).toEqual([null, null]);
  expect(await service.signIn()).toEqual({ ok: true });
});

test('a busy cloud is left alone as long as it asks for', async () => {
  const { service } = account();
  await service.signIn();
  // Lets the check that the sign-in began come to its end, so that the faulty answer below meets a
  // new one.
  await service.refreshAccount({ force: true });
  cloud.fault = () => ({ status: 503, headers: { 'Retry-After': '120' }, body: {} });
  const [one, other] = await Promise.all([
    service.refreshAccount({ force: true }),
    service.refreshAccount({ force: true }),
  ]);
  // Two calls at the same time share one request and so get the very same status object.
  expect(one).toBe(other);
  cloud.calls.length = 0;
  // Without `force` the 120 seconds still hold: `retryNotBefore` lies ahead and no request goes
  // out.
  await service.refreshAccount();
  expect(cloud.calls).toEqual([]);
  expect(service.getStatus()).toMatchObject({ lastError: { kind: 'retryable', httpStatus: 503 } });
});

test('signing out lets others finish first, revokes the device and forgets the token', async () => {
  const { service } = account();
  await service.signIn();
  const tokens: unknown[] = [];
  // This hook must still find the token in memory, and the failing one after it must not stop the
  // sign-out.
  service.onBeforeSignOut(async () => void tokens.push(service.getToken()));
  service.onBeforeSignOut(() => Promise.reject(new Error('no')));
  expect(await service.signOut()).toEqual({ remoteRevoked: 'yes' });
  expect(tokens).toEqual([expect.stringMatching(/^hvd_/)]);
  expect([store.read(), service.getState(), cloud.accounts.devices[0]?.revokedAt]).toEqual([
    null,
    'signed_out',
    expect.any(Number),
  ]);
});

test('the list of devices names this one first and no ids', async () => {
  // The sort puts ONE first as the current computer and OLD last because it is revoked, which
  // leaves TWO between them.
  cloud.accounts.revoke(cloud.accounts.add('OLD'));
  cloud.accounts.add('TWO');
  const { service } = account();
  await service.signIn();
  const list = await service.listDevices();
  expect(list).toMatchObject({
    ok: true,
    devices: [{ code: 'ONE', current: true }, { code: 'TWO' }, { code: 'OLD' }],
  });
  expect(JSON.stringify(list)).not.toContain(cloud.accounts.devices[0]?.deviceId);
  // The service keeps the names by id, although the list it gives out has dropped the ids.
  expect(service.deviceName(cloud.accounts.devices[1]!.deviceId)).toBe('Computer TWO');
});
