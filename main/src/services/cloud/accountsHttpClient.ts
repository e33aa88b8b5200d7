/*
 * Turns the account endpoints of the cloud into typed calls and checks what comes back before
 * others use it. The public methods describe a request and pass it to one private method, which
 * adds the protocol version and the limits on time and size and turns a failed outcome into a
 * `CloudHttpError`. A body arrives as unknown data, and the functions below the class check its
 * fields. A body of the wrong shape becomes `bad_response` with status 0. The client remembers
 * nothing between calls, so the token comes in as an argument.
 */
import {
  CLOUD_ID_RE,
  CLOUD_SYNC_PROTOCOL_HEADER,
  CLOUD_SYNC_PROTOCOL_VERSION,
  DEVICE_CODE_RE,
  DEVICE_TOKEN_RE,
} from '../../../../shared/types/cloudAccount';
import { isRecord } from '../../../../shared/utils/isRecord';
import type { FetchLike } from '../../utils/httpRequest';
import { CloudCallError, type CloudFailureKind, cloudRequest } from './cloudRequest';

export const DEFAULT_TIMEOUT_MS = 15_000;
export const DEFAULT_MAX_RESPONSE_BYTES = 1_048_576;

/** Its message never holds anything that the cloud or this computer has said. */
export class CloudHttpError extends CloudCallError {
  override name = 'CloudHttpError';

  /**
   * Status 0 with `bad_response` means that an answer came but made no sense. That is `terminal`,
   * so the account service plans no backoff for it. For another code or status the base class
   * decides.
   */
  get kind(): CloudFailureKind {
    return this.code === 'bad_response' && this.status === 0 ? 'terminal' : this.usualKind;
  }
}

export interface RegistrationRequest {
  /** What the browser has brought. */
  code: string;
  verifier: string;
  name: string;
  platform: string;
  appVersion: string;
  protocol: 1;
}

export interface Registration {
  token: string;
  deviceId: string;
  accountId: string;
  deviceCode: string;
  deviceName: string;
}

export interface ListedDevice {
  id: string;
  code: string;
  name: string;
  platform: string | null;
  appVersion: string | null;
  /** Milliseconds. */
  createdAt: number;
  lastSeenAt: number | null;
  revokedAt: number | null;
  current: boolean;
}

export interface AccountsHttpClientOptions {
  origin: string;
  fetch: FetchLike;
  appVersion: string;
  timeoutMs?: number;
  maxResponseBytes?: number;
}

interface Call {
  path: string;
  method?: string;
  token?: string;
  body?: unknown;
  signal?: AbortSignal;
}

/** The account side of the cloud. Fails only with a `CloudHttpError`. */
export class AccountsHttpClient {
  constructor(private readonly options: AccountsHttpClientOptions) {}

  async register(request: RegistrationRequest, signal?: AbortSignal): Promise<Registration> {
    const call = { path: '/v1/devices/register', method: 'POST', body: request, signal };
    const { status, body } = await this.call(call);
    try {
      // A status other than 201 is refused even with a whole body. The throw stays inside the
      // `try` so that a token in that body is still revoked.
      if (status !== 201) throw badResponse();
      return validateRegistration(body);
    } catch (error) {
      // The cloud has a new device that nobody here knows.
      const token = isRecord(body) ? body['token'] : undefined;
      // Not awaited, so the caller gets the first error at once, and a failed revocation is
      // swallowed. It runs without the caller's `signal`, so cancelling the registration does not
      // stop it.
      if (typeof token === 'string' && DEVICE_TOKEN_RE.test(token)) this.revokeSelf(token).catch(() => {});
      throw error;
    }
  }

  async getAccount(
    token: string,
    signal?: AbortSignal,
  ): Promise<{ accountId: string; displayLogin: string | null }> {
    const { body } = await this.call({ path: '/v1/account', token, signal });
    // A body that is no record leaves `accountId` undefined and fails the check. A missing
    // `displayLogin` counts as null, but a number there is refused.
    const { accountId, displayLogin = null } = isRecord(body) ? body : {};
    if (!isId(accountId) || (displayLogin !== null && typeof displayLogin !== 'string')) throw badResponse();
    return { accountId, displayLogin };
  }

  async listDevices(token: string, signal?: AbortSignal): Promise<ListedDevice[]> {
    const { body } = await this.call({ path: '/v1/devices', token, signal });
    const devices = isRecord(body) ? body['devices'] : undefined;
    if (!Array.isArray(devices)) throw badResponse();
    // An entry that can't be read is dropped and the others stay: of three entries, one without an
    // `id`, two are returned.
    return devices.flatMap((entry) => toDevice(entry) ?? []);
  }

  async revokeSelf(token: string, signal?: AbortSignal): Promise<{ revoked: true }> {
    await this.call({ path: '/v1/devices/self', method: 'DELETE', token, signal });
    return { revoked: true };
  }

  private async call(call: Call): Promise<{ status: number; body: unknown }> {
    // Taking the two limits out lets their defaults apply; the other options are passed on as they
    // are.
    const {
      timeoutMs = DEFAULT_TIMEOUT_MS,
      maxResponseBytes: maxBytes = DEFAULT_MAX_RESPONSE_BYTES,
      ...options
    } = this.options;
    const protocol = { header: CLOUD_SYNC_PROTOCOL_HEADER, version: CLOUD_SYNC_PROTOCOL_VERSION };
    const answer = await cloudRequest({ ...options, ...call, protocol, timeoutMs, maxBytes });
    switch (answer.outcome) {
      case 'done':
        return answer;
      case 'refused': {
        const { status, code, details, retryAfterMs } = answer;
        throw new CloudHttpError(status, code, `the cloud answered ${status}`, details, retryAfterMs);
      }
      case 'unreadable':
        if (answer.code === 'bad_response') throw badResponse();
        throw new CloudHttpError(0, answer.code, 'the answer was too large');
      case 'unanswered':
        throw new CloudHttpError(0, answer.code, 'the cloud did not answer');
    }
  }
}

export function validateRegistration(body: unknown): Registration {
  const { token, deviceId, accountId, deviceCode, deviceName } = isRecord(body) ? body : {};
  // With the `u` flag the length of a name counts code points, and with `s` a line break counts as
  // a character too. An empty name fails. The checks are type guards, so the return below needs no
  // cast.
  const isWhole =
    matches(DEVICE_TOKEN_RE, token) &&
    isId(deviceId) &&
    isId(accountId) &&
    matches(DEVICE_CODE_RE, deviceCode) &&
    matches(/^.{1,100}$/su, deviceName);
  if (!isWhole) throw badResponse();
  return { token, deviceId, accountId, deviceCode, deviceName };
}

function toDevice(entry: unknown): ListedDevice | null {
  if (!isRecord(entry)) return null;
  const { id, code, name, createdAt, current } = entry;
  const isKnown = typeof id === 'string' && typeof code === 'string' && typeof name === 'string';
  // The other times may be missing, but this one costs the entry its place: it is later made into
  // an ISO date, and NaN would throw there.
  if (!isKnown || typeof createdAt !== 'number' || !Number.isFinite(createdAt)) return null;
  const text = (value: unknown) => (typeof value === 'string' ? value : null);
  const time = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null);
  return {
    ...{ id, code, name, createdAt, current: current === true },
    platform: text(entry['platform']),
    appVersion: text(entry['appVersion']),
    lastSeenAt: time(entry['lastSeenAt']),
    revokedAt: time(entry['revokedAt']),
  };
}

function matches(pattern: RegExp, value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value);
}

function isId(value: unknown): value is string {
  return matches(CLOUD_ID_RE, value);
}

function badResponse(): CloudHttpError {
  return new CloudHttpError(0, 'bad_response', 'response did not match the expected shape');
}
