import { chmodSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually, gitProject, migratedDatabaseService, temporaryFolder } from '../builders';
import { type LoopbackCloud, loopbackCloud } from '../stand-ins/cloud';
import { scriptedKeychain } from '../stand-ins/scriptedKeychain';
import { type AppOptions, type RunningApp, startApp } from '.';

/** What one person's computer is started with. Its browser signs in by itself, with these three letters. */
async function computer(cloud: LoopbackCloud, letters: string): Promise<Partial<AppOptions>> {
  const { path: repository, git } = await gitProject();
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
  writeFileSync(browser, `#!/bin/sh\nexec curl -sL "$1&as=${letters}"\n`);
  chmodSync(browser, 0o755);
  const env = { PATH: `${dirname(browser)}:${scriptedKeychain().path}` };
  return { dataDirectory, env, isDevelopmentBuild: true };
}

async function signIn({ rpc }: RunningApp): Promise<void> {
  await rpc.halvoran.cloud.signIn.mutate();
  await eventually(() => rpc.halvoran.cloud.status.query()).toMatchObject({ display: 'signed_in' });
}

const titles = async ({ rpc }: RunningApp) =>
  (await rpc.halvoran.tasks.list.query({ projectId: 1 })).map(({ title }) => title);

test('a card that is made on one computer is on the other, also after a kill and a revoked sign-in', async () => {
  const cloud = await loopbackCloud();
  const [atHome, atWork] = [await computer(cloud, 'HOM'), await computer(cloud, 'WRK')];
  let home = await startApp(atHome);
  const work = await startApp(atWork);
  await Promise.all([signIn(home), signIn(work)]);
  const { remoteSync, tasks } = home.rpc.halvoran;
  await tasks.create.mutate({ projectId: 1, entityType: 'task', title: 'From home' });
  await remoteSync.enableProject.mutate({ projectId: 1, mode: 'create' });
  const choices = await work.rpc.halvoran.remoteSync.getProjectChoices.query({ projectId: 1 });
  const remoteProjectId = 'matches' in choices ? choices.matches[0]!.id : '';
  await work.rpc.halvoran.remoteSync.enableProject.mutate({ projectId: 1, mode: 'join', remoteProjectId });
  await eventually(() => titles(work)).toEqual(['From home']);

  cloud.fault = ({ path }) => (path.endsWith('/push') ? 'drop-answer' : undefined);
  await tasks.create.mutate({ projectId: 1, entityType: 'task', title: 'Before the crash' });
  await eventually(() => cloud.calls.filter(({ path }) => path.endsWith('/push')).length).toBeGreaterThan(1);
  await home.kill();
  cloud.fault = null;
  home = await startApp(atHome);
  await home.rpc.halvoran.cloud.unlock.mutate();
  await work.rpc.halvoran.remoteSync.syncNow.mutate({ projectId: 1 });
  await eventually(() => titles(home)).toEqual(['From home', 'Before the crash']);
  await eventually(() => titles(work)).toEqual(['From home', 'Before the crash']);

  cloud.accounts.revoke(cloud.accounts.devices.find(({ deviceCode }) => deviceCode === 'WRK')!);
  await work.rpc.halvoran.remoteSync.syncNow.mutate({ projectId: 1 });
  expect(await work.rpc.halvoran.cloud.status.query()).toMatchObject({ display: 'revoked' });
  await work.rpc.halvoran.tasks.create.mutate({ projectId: 1, entityType: 'task', title: 'From work' });
  await signIn(work);
  await eventually(async () => {
    await home.rpc.halvoran.remoteSync.syncNow.mutate({ projectId: 1 });
    return titles(home);
  }).toContain('From work');
});
