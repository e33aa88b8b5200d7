/** This computer's sign-in to the cloud, in the words that both processes and the cloud itself use. */

export const CLOUD_SYNC_PROTOCOL_HEADER = 'Halvoran-Sync-Protocol';
export const CLOUD_SYNC_PROTOCOL_VERSION = 1;

export const DEVICE_TOKEN_RE = /^hvd_[A-Za-z0-9_-]{43}$/;
export const DEVICE_CODE_RE = /^[A-Z]{3}$/;
export const CLOUD_ID_RE = /^[A-Za-z0-9_-]{1,128}$/;
export const LOGIN_CODE_RE = /^[A-Za-z0-9_-]{43}$/;

/** As they are stored. */
export const CLOUD_ACCOUNT_STATES = ['ok', 'revoked', 'needs_update', 'undecryptable'] as const;
export type StoredCloudState = (typeof CLOUD_ACCOUNT_STATES)[number];

/** Without a token nobody calls the cloud, so it can be reached in "ok" and "needs_update" only. */
export type CloudAccountState = StoredCloudState | 'signed_out' | 'locked' | 'secrets_unavailable';

export type CloudDisplayState = Exclude<CloudAccountState, 'ok'> | 'signing_in' | 'signed_in';

/** By these names the RPC layer knows the errors of the account. */
export const CLOUD_ERROR_NAMES = {
  notAvailable: 'CloudNotAvailableError',
  alreadySignedIn: 'CloudAlreadySignedInError',
  signInInProgress: 'CloudSignInInProgressError',
  notSignedIn: 'CloudNotSignedInError',
  signInStart: 'CloudSignInStartError',
} as const;

export type CloudSignInFailureCode =
  | 'cancelled'
  | 'expired'
  | 'network'
  | 'rate_limited'
  | 'service_unavailable'
  | 'upgrade_required'
  | 'bad_response'
  | 'invalid_code'
  | 'bad_request'
  | 'ref_code_taken'
  | 'secrets_unavailable'
  | 'unexpected'
  /** The three of a sign-in that could not begin. */
  | 'bad_origin'
  | 'no_callback'
  | 'no_browser';

export interface CloudSignInFailure {
  code: CloudSignInFailureCode;
  httpStatus: number | null;
  /** ISO 8601, as all times here. */
  at: string;
}

export interface CloudLastError {
  kind: string;
  code: string;
  httpStatus: number;
  at: string;
  /** Until then nobody asks again by himself. */
  retryNotBefore: string | null;
}

export interface CloudDeviceSummary {
  code: string;
  name: string;
  platform: string | null;
  appVersion: string | null;
  createdAt: string;
  lastSeenAt: string | null;
  revokedAt: string | null;
  current: boolean;
}

export type CloudStatus =
  | { available: false }
  | {
      available: true;
      display: CloudDisplayState;
      configuredOrigin: string;
      staging: boolean;
      /** The device stays with the service at which it was registered. */
      originMismatch: boolean;
      /** `expiresAt` tells until when the browser may take. */
      signIn: { phase: 'waiting_for_browser' | 'registering'; expiresAt: string } | null;
      lastSignInFailure: CloudSignInFailure | null;
      lastError: CloudLastError | null;
      account: {
        state: StoredCloudState;
        origin: string;
        displayLogin: string | null;
        deviceName: string;
        deviceCode: string;
        signedInAt: string;
        lastOkAt: string | null;
      } | null;
      defaultDeviceName: string;
    };

export type CloudDeviceList =
  { ok: true; devices: CloudDeviceSummary[] } | { ok: false; error: CloudLastError };
