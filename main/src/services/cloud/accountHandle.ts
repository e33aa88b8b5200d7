import type { CloudAccountState } from '../../../../shared/types/cloudAccount';
import type { FetchLike } from '../../utils/httpRequest';

/** This computer as the cloud knows it. */
export interface CloudDevice {
  /** Where the device is registered, whatever the settings name by now. */
  origin: string;
  accountId: string;
  deviceId: string;
  /** Three capital letters, part of the refs that this computer gives out. */
  deviceCode: string;
  deviceName: string;
}

export type CloudAccountEvents = {
  signedIn: [{ isNewDevice: boolean }];
  signedOut: [];
  /** Comes before its `stateChanged`. */
  revoked: [reason: string];
  /** Also when only an error or what the status shows has changed. */
  stateChanged: [state: CloudAccountState];
};

type AccountListener<Name extends keyof CloudAccountEvents> = (...args: CloudAccountEvents[Name]) => void;

/** The sign-in of this computer, for everything that talks to the cloud with it. */
export interface CloudAccountHandle {
  /** Null without a usable sign-in. A locked account still has its device. */
  getDevice(): CloudDevice | null;
  /** The token in memory, or null. Never asks the keychain or the network. */
  getToken(): string | null;
  getState(): CloudAccountState;
  /** The name of another computer of this account. Null while it is not known; `stateChanged` tells that it is. */
  deviceName(deviceId: string): string | null;
  /** For a caller whom the cloud told that this sign-in is over. */
  markRevoked(reason: string): void;
  /** Checks the account in the background; events tell the outcome. */
  requestAccountRefresh(): void;
  /** `hook` runs while the token is still good. The answer removes it. */
  onBeforeSignOut(hook: () => Promise<void>): () => void;
  on<Name extends keyof CloudAccountEvents>(event: Name, listener: AccountListener<Name>): unknown;
  off<Name extends keyof CloudAccountEvents>(event: Name, listener: AccountListener<Name>): unknown;
  fetch: FetchLike;
  appVersion: string;
}
