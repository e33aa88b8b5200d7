import { onTestFinished } from 'vitest';
import { temporaryFolder } from '../builders';
import { type SshServer, startSshServer } from './startSshServer';

/** A real SSH server that goes away with the test. */
export async function sshServer(): Promise<SshServer> {
  const server = await startSshServer(temporaryFolder('halvoran-ssh-'));
  onTestFinished(server.switchOff);
  return server;
}
