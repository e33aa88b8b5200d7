/*
 * Keeps the signed-in devices in memory and serves the pages and calls that sign them in, list
 * them and revoke them. A sign-in takes two steps: the page stores a challenge under a fresh code
 * and sends the browser back to the program, which then registers with that code and the verifier
 * behind the challenge. The token it receives identifies the device in later calls. Devices are
 * marked as revoked but never removed, so an old token can be told from an unknown one.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { CloudRefusal } from './refusal';
import type { CloudCall, CloudReply, Route } from './server';

export interface CloudDeviceEntry {
  accountId: string;
  deviceId: string;
  deviceCode: string;
  deviceName: string;
  token: string;
  platform: string;
  appVersion: string;
  createdAt: number;
  revokedAt: number | null;
}

/** Who is signed in on which device. Everybody who comes by the sign-in page is the same person. */
export class Accounts {
  readonly devices: CloudDeviceEntry[] = [];
  /** By login code: who has shown the challenge, and what they are called. */
  private readonly logins = new Map<string, { challenge: string; deviceCode: string }>();

  /**
   * Called on each revocation, after the device is marked, so that whoever holds connections for
   * it can end them.
   */
  constructor(private readonly onRevoked: (device: CloudDeviceEntry) => void = () => {}) {}

  /** Signed in without a browser. */
  add(deviceCode: string, accountId = 'account', given: Partial<CloudDeviceEntry> = {}): CloudDeviceEntry {
    // The given fields win over the defaults, so a test can fix the token or create a device that
    // is already revoked. Nothing here checks whether the device code is taken; only register
    // does.
    const device: CloudDeviceEntry = {
      ...{ accountId, deviceCode, deviceId: randomUUID(), deviceName: `Computer ${deviceCode}` },
      ...{ platform: 'linux', appVersion: '1', createdAt: Date.now(), revokedAt: null },
      token: `hvd_${randomBytes(32).toString('base64url')}`,
      ...given,
    };
    this.devices.push(device);
    return device;
  }

  byToken(authorization: string | undefined): CloudDeviceEntry {
    // Without a header nothing matches, since each candidate is a whole "Bearer ..." string.
    const device = this.devices.find(({ token }) => authorization === `Bearer ${token}`);
    if (!device) throw new CloudRefusal(401, 'unauthorized');
    // A separate code lets the program tell a revoked device from a token that was never valid.
    if (device.revokedAt !== null) throw new CloudRefusal(401, 'device_revoked');
    return device;
  }

  revoke(device: CloudDeviceEntry): void {
    // A second revocation keeps the first time, but the callback runs again.
    device.revokedAt ??= Date.now();
    this.onRevoked(device);
  }

  /** What the browser takes back to the program. */
  login(challenge: string, deviceCode: string): string {
    const code = randomBytes(32).toString('base64url');
    this.logins.set(code, { challenge, deviceCode });
    return code;
  }

  /**
   * Turns a login code into a device. The verifier must hash to the challenge that was stored at
   * sign-in, which proves that the caller is the program that began it.
   */
  register({ code, verifier, name, platform, appVersion }: Record<string, string>): CloudDeviceEntry {
    const login = this.logins.get(code ?? '');
    // Removed before the check, so a wrong verifier uses the code up as well.
    this.logins.delete(code ?? ''); // it is good for one try
    const challenge = createHash('sha256')
      .update(verifier ?? '')
      .digest('base64url');
    // An unknown code leaves `login` undefined, which never equals a hash, so it fails here too
    // and the destructuring below can rely on a login.
    if (login?.challenge !== challenge) throw new CloudRefusal(400, 'invalid_code');
    const { deviceCode } = login;
    // Only devices that aren't revoked hold their code; after a revocation the same letters can be
    // registered again.
    const isTaken = this.devices.some((one) => one.deviceCode === deviceCode && one.revokedAt === null);
    if (isTaken) throw new CloudRefusal(409, 'ref_code_taken');
    return this.add(deviceCode, 'account', { deviceName: name, platform, appVersion });
  }
}

/** The pages that a person sees, and what the program asks of the accounts. */
export function accountRoutes(accounts: Accounts): Route {
  return (call) => {
    const { method, path, headers, body } = call;
    switch (`${method} ${path}`) {
      case 'GET /device/new':
        return signInPage(accounts, call);
      case 'GET /devices':
        return devicesPage(accounts, call);
      case 'POST /v1/devices/register': {
        const device = accounts.register(body as Record<string, string>);
        const { token, deviceId, accountId, deviceCode, deviceName } = device;
        // Registration is the one route here that hands out the token; the device list leaves it
        // out.
        return { status: 201, body: { token, deviceId, accountId, deviceCode, deviceName } };
      }
      case 'GET /v1/account': {
        const { accountId } = accounts.byToken(headers.authorization);
        return { body: { accountId, displayLogin: 'ada@halvoran.example' } };
      }
      case 'GET /v1/devices': {
        const own = accounts.byToken(headers.authorization);
        const devices = accounts.devices.filter(({ accountId }) => accountId === own.accountId);
        return { body: { devices: devices.map((device) => toEntry(device, own)) } };
      }
      case 'DELETE /v1/devices/self':
        // The token picks the device, so a computer can revoke only itself this way.
        accounts.revoke(accounts.byToken(headers.authorization));
        return { status: 204 };
      default:
        return undefined;
    }
  };
}

/**
 * `current` compares objects, not ids. That works because byToken returns the very entry that is
 * in the list.
 */
function toEntry(device: CloudDeviceEntry, own: CloudDeviceEntry) {
  const { deviceId: id, deviceCode: code, deviceName: name, platform, appVersion } = device;
  const { createdAt, revokedAt } = device;
  const lastSeenAt = createdAt;
  return { id, code, name, platform, appVersion, createdAt, lastSeenAt, revokedAt, current: device === own };
}

function signInPage(accounts: Accounts, { query }: CloudCall): CloudReply {
  const { challenge = '', state = '', port = '', as } = Object.fromEntries(query);
  // The first visit has no `as` and gets the form. Submitting a form by GET replaces the query, so
  // the challenge, state and port are carried along as hidden fields.
  if (!as) {
    const fields = [...query].map(
      ([name, value]) => `<input type="hidden" name="${name}" value="${escaped(value)}">`,
    );
    return {
      body: `<!doctype html><title>Sign in</title><h1>Sign this computer in</h1>
        <form>${fields.join('')}<label>Three letters for this computer
        <input name="as" pattern="[A-Z]{3}" required autofocus></label> <button>Sign in</button></form>`,
    };
  }
  const answer = new URLSearchParams({ code: accounts.login(challenge, as), state });
  // Number keeps anything but a number out of the address. The state goes back unchanged, so the
  // program can recognize its own request.
  return { status: 302, headers: { Location: `http://127.0.0.1:${Number(port)}/cb?${answer}` } };
}

function devicesPage(accounts: Accounts, { query }: CloudCall): CloudReply {
  const revoked = accounts.devices.find(({ deviceId }) => deviceId === query.get('revoke'));
  // Revoked before the rows are built, so the page already shows the new status.
  if (revoked) accounts.revoke(revoked);
  const rows = accounts.devices.map(({ deviceId, deviceName, deviceCode, revokedAt }) => {
    const action = revokedAt === null ? `<a href="?revoke=${deviceId}">Revoke</a>` : 'revoked';
    return `<li>${escaped(deviceName)} (${deviceCode}) ${action}</li>`;
  });
  return { body: `<!doctype html><title>Devices</title><h1>Your computers</h1><ul>${rows.join('')}</ul>` };
}

function escaped(text: string): string {
  // Each character is replaced once in a single pass, so "a<b" becomes "a&#60;b" and the new "&"
  // isn't escaped again.
  return text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
}
