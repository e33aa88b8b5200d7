/*
 * Prepares the data, the settings and the environment with which a test starts the program as one
 * person's computer, and signs such a computer in once it runs.
 */
import { chmodSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { eventually, gitProject, migratedDatabaseService, temporaryFolder } from '../builders';
import type { LoopbackCloud } from '../stand-ins/cloud';
import { scriptedKeychain } from '../stand-ins/scriptedKeychain';
import type { AppOptions, RunningApp } from '.';

/** What one person's computer is started with. Its browser signs in by itself, with these three letters. */
export async function computer(cloud: LoopbackCloud, letters: string): Promise<Partial<AppOptions>> {
  const { path: repository, git } = await gitProject();
  // Each computer has a repository of its own, but the address of the remote is the same on all of
  // them.
  await git(['remote', 'add', 'origin', 'https://code.example/team/shop.git']);
  const records = migratedDatabaseService();
  records.createProject('Shop', repository);
  records.close();
  const dataDirectory = dirname(records.getDb().name);
  const settings = {
    cloud: { origin: cloud.origin },
    agents: { enabled: true },
    remoteSync: { enabled: true },
  };
  writeFileSync(join(dataDirectory, 'config.json'), JSON.stringify(settings));
  const browser = join(temporaryFolder(), 'xdg-open');
  // Takes the place of the command that opens a browser. With the letters HOM it fetches the
  // address with &as=HOM added, which needs a query to be there already, and -L follows the
  // redirects to their end.
  writeFileSync(browser, `#!/bin/sh\nexec curl -sL "$1&as=${letters}"\n`);
  chmodSync(browser, 0o755);
  // The folder with this browser comes first, so its xdg-open is found before any other.
  const env = { PATH: `${dirname(browser)}:${scriptedKeychain().path}` };
  return { dataDirectory, env, isDevelopmentBuild: true };
}

export async function signIn({ rpc }: RunningApp, deviceName?: string): Promise<void> {
  await rpc.halvoran.cloud.signIn.mutate(deviceName ? { deviceName } : undefined);
  // The status is polled, so whoever calls this may count on being signed in when it returns.
  await eventually(() => rpc.halvoran.cloud.status.query()).toMatchObject({ display: 'signed_in' });
}
