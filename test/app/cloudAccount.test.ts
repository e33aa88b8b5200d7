/*
 * Runs two copies of the program as two computers of one person, joined by a cloud that lives in
 * the test. The first signs in by hand and shares its project, and the second joins it. Both then
 * change the same task while the cloud refuses them, and the clash is settled on the first.
 */
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { loopbackCloud } from '../stand-ins/cloud';
import { startApp } from '.';
import { axeFaults } from './axeFaults';
import { computer, signIn } from './computer';

test('a person signs in, shares a project, and chooses between two texts of one task', async () => {
  const cloud = await loopbackCloud();
  const home = await startApp(await computer(cloud, 'HOM'));
  const { page } = home;
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Cloud account' }).click();
  await page.getByRole('textbox', { name: 'Name of this computer' }).fill('kitchen');
  await page.getByRole('button', { name: 'Sign in' }).click();
  await page.getByText('ada@halvoran.example').waitFor();
  // The three letters given to the computer come back in the numbers of its tasks, as in
  // TASK-HOM-001 below.
  await page.getByText('this one, HOM').waitFor();
  const { taskId } = await home.rpc.halvoran.tasks.create.mutate({
    ...{ projectId: 1, entityType: 'task', title: 'Undo a refund' },
  });
  await page.getByRole('switch', { name: 'Shop on all computers' }).click();
  await page.getByText('The same on all your computers.').waitFor();

  const work = await startApp(await computer(cloud, 'WRK'));
  await signIn(work, 'office');
  await work.page.getByRole('button', { name: 'Settings' }).click();
  await work.page.getByRole('button', { name: 'Cloud account' }).click();
  await work.page.getByRole('switch', { name: 'Shop on all computers' }).click();
  await work.page.getByRole('button', { name: 'Join it' }).click();
  await eventually(() => work.rpc.halvoran.tasks.list.query({ projectId: 1 })).toHaveLength(1);

  // While the cloud answers 503, neither computer can learn of the other's change. Both new titles
  // thus start from the same old one, which is what makes them clash.
  cloud.fault = () => ({ status: 503, body: { error: 'busy' } });
  await home.rpc.halvoran.tasks.update.mutate({ projectId: 1, taskId, title: 'Undo a refund today' });
  await work.rpc.halvoran.tasks.update.mutate({ projectId: 1, taskId, title: 'Undo a refund for ever' });
  cloud.fault = null;
  // The order counts. The first computer delivers its title, the second then syncs against it, and
  // the second round at home brings the clash into view there.
  await home.rpc.halvoran.remoteSync.syncNow.mutate({ projectId: 1 });
  await work.rpc.halvoran.remoteSync.syncNow.mutate({ projectId: 1 });
  await home.rpc.halvoran.remoteSync.syncNow.mutate({ projectId: 1 });
  const clash = page.getByRole('article').filter({ hasText: 'TASK-HOM-001' });
  await clash.getByText('for ever', { exact: true }).waitFor();
  await clash.getByText(/^Office, /).waitFor();
  if (process.env['SHOTS']) await page.screenshot({ path: `${process.env['SHOTS']}/cloud.png` });
  expect(await axeFaults(page)).toEqual([]);
  await clash.getByRole('button', { name: /Use the text of/ }).click();
  // Taken from either computer, so that the outcome can be read where the choice was not made.
  const title = async ({ rpc }: typeof home) =>
    (await rpc.halvoran.tasks.list.query({ projectId: 1 }))[0]?.title;
  // The sync is repeated inside the wait, since the choice may reach the cloud a little later than
  // the first attempt.
  await eventually(async () => {
    await work.rpc.halvoran.remoteSync.syncNow.mutate({ projectId: 1 });
    return title(work);
  }).toBe('Undo a refund today');
  await clash.waitFor({ state: 'detached' });
});
