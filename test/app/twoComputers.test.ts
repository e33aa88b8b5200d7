/*
 * Runs two apps against one loopback cloud and checks that their task lists come to agree. Home
 * puts project 1 into the cloud and work joins it; after that, titles are polled through each
 * app's rpc. The stages build on one another: a plain sync, a kill while pushes go unanswered,
 * then a card made under a revoked sign-in.
 */
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { loopbackCloud } from '../stand-ins/cloud';
import { type RunningApp, startApp } from '.';
import { computer, signIn } from './computer';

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

  // Set before the card is made, so that its very first push already meets the fault.
  cloud.fault = ({ path }) => (path.endsWith('/push') ? 'drop-answer' : undefined);
  await tasks.create.mutate({ projectId: 1, entityType: 'task', title: 'Before the crash' });
  await eventually(() => cloud.calls.filter(({ path }) => path.endsWith('/push')).length).toBeGreaterThan(1);
  await home.kill();
  // Lifted only after the kill, so the old process cannot get an answer for this card and the
  // restarted one has to settle it.
  cloud.fault = null;
  home = await startApp(atHome);
  await home.rpc.halvoran.cloud.unlock.mutate();
  await work.rpc.halvoran.remoteSync.syncNow.mutate({ projectId: 1 });
  // The exact list would also fail on a doubled card, which a push repeated after a lost answer
  // could cause.
  await eventually(() => titles(home)).toEqual(['From home', 'Before the crash']);
  await eventually(() => titles(work)).toEqual(['From home', 'Before the crash']);

  cloud.accounts.revoke(cloud.accounts.devices.find(({ deviceCode }) => deviceCode === 'WRK')!);
  await work.rpc.halvoran.remoteSync.syncNow.mutate({ projectId: 1 });
  expect(await work.rpc.halvoran.cloud.status.query()).toMatchObject({ display: 'revoked' });
  await work.rpc.halvoran.tasks.create.mutate({ projectId: 1, entityType: 'task', title: 'From work' });
  await signIn(work);
  // Syncs on each try, since home may ask before work has pushed its card.
  await eventually(async () => {
    await home.rpc.halvoran.remoteSync.syncNow.mutate({ projectId: 1 });
    return titles(home);
  }).toContain('From work');
});
