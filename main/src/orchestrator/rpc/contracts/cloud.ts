import type { CloudDeviceList, CloudStatus } from '../../../../../shared/types/cloudAccount';

/** This computer's sign-in to the cloud. Refuses with the errors of `CLOUD_ERROR_NAMES`. */
export interface CloudAccountFacade {
  getStatus(): CloudStatus;
  startSignIn(options?: { deviceName?: string }): Promise<{ expiresAt: string }>;
  cancelSignIn(): { cancelled: boolean };
  signOut(): Promise<{ remoteRevoked: 'yes' | 'no' }>;
  refreshAccount(options?: { force?: boolean }): Promise<CloudStatus>;
  listDevices(): Promise<CloudDeviceList>;
  openDevicesPage(): Promise<void>;
  unlockStatus(options?: { explicitRetry?: boolean }): Promise<CloudStatus>;
  reopenSignInPage(): Promise<{ opened: boolean }>;
}

declare module '../context' {
  interface RpcContext {
    /** Absent in a release build, which knows no cloud. */
    cloud?: CloudAccountFacade;
  }
}
