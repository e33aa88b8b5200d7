/**
 * The maker's cloud, as far as this program speaks to it.
 *
 *   server      one origin for all of it, with faults on request
 *   accounts    who is signed in on which device
 *   syncRules   who wins when two computers change the same
 *   relayRules  the mailboxes between computers and agents that run elsewhere
 *   doorbells   tell a computer that something waits there
 */
import { onTestFinished } from 'vitest';
import { type LoopbackCloud, startCloud } from './server';

export type { CloudDeviceEntry } from './accounts';
export type { LoopbackCloud } from './server';

/** Gone with the test. */
export async function loopbackCloud(options?: Parameters<typeof startCloud>[0]): Promise<LoopbackCloud> {
  const cloud = await startCloud(options);
  onTestFinished(() => cloud.close());
  return cloud;
}
