/*
 * Imitates a cloud account whose whole state is the list of revocations: it is signed in while
 * that list is empty. The first markRevoked therefore changes device, token and state together,
 * and nothing here signs it in again.
 */
import { EventEmitter } from 'node:events';
import type { CloudAccountHandle } from '../../main/src/services/cloud';
import type { CloudDeviceEntry, LoopbackCloud } from '../stand-ins/cloud';

/** What the rest of the program sees of a sign-in, until somebody says that it is over. */
export function signedInAccount(cloud: LoopbackCloud, device: CloudDeviceEntry) {
  const revocations: string[] = [];
  const isSignedIn = () => revocations.length === 0;
  const account = Object.assign(new EventEmitter(), {
    getDevice: () => (isSignedIn() ? { ...device, origin: cloud.origin } : null),
    getToken: () => (isSignedIn() ? device.token : null),
    getState: () => (isSignedIn() ? 'ok' : 'revoked'),
    deviceName: () => null,
    markRevoked(reason: string) {
      // Recorded before the events go out, so that listeners already find the token and device
      // gone.
      revocations.push(reason);
      account.emit('revoked', reason);
      account.emit('stateChanged', 'revoked');
    },
    onBeforeSignOut: () => () => {},
    requestAccountRefresh: () => {},
    ...{ fetch, appVersion: '1' },
  });
  return { account: account as unknown as CloudAccountHandle, revocations };
}
