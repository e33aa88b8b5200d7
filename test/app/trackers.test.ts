/*
 * Runs the whole app against scripted trackers and checks that connecting, syncing, conflicts, a
 * renewed key, a crash and a replaced workspace leave both sides in agreement. `withTrackers`
 * prepares the remote side, a project in the database and the options for `startApp`. The tests
 * then change one side, through the page, the rpc or the tracker's model, and watch the other.
 * Where a change should travel by itself they poll; elsewhere they ask for a sync.
 */
import { basename, dirname } from 'node:path';
import { expect, test } from 'vitest';
import type { ConnectPayload } from '../../shared/types/trackerSync';
import { eventually, gitProject, migratedDatabaseService } from '../builders';
import { BeadsWorkspace, STAND_INS } from '../stand-ins/beadsWorkspace';
import { scriptedKeychain } from '../stand-ins/scriptedKeychain';
import { scriptedTrackers } from '../stand-ins/trackers';
import { axeFaults } from './axeFaults';
import { startApp } from './index';

/** A project without a tracker, and one that waits for it. */
async function withTrackers() {
  const trackers = await scriptedTrackers();
  const team = trackers.model.addContainer('Ferry');
  const records = migratedDatabaseService();
  const project = records.createProject('Shop', (await gitProject()).path);
  // The project is written before the app starts, and the database is closed again so that the app
  // opens it on its own.
  records.close();
  const env = { PATH: scriptedKeychain().path, HALVORAN_TRACKER_API: trackers.origin };
  // The data directory is the folder of that same database file, which is how the app comes to
  // know the project.
  const options = { dataDirectory: dirname(records.getDb().name), env, isDevelopmentBuild: true };
  return { trackers, team, project, options };
}

test('a person connects a tracker, and whatever happens on either side arrives on the other', async () => {
  const { trackers, team, project, options } = await withTrackers();
  const { model } = trackers;
  // An issue holds only the id of its state; the name is looked up in its team.
  const stateOf = (id: string) => team.states.find((state) => state.id === model.issue(id).stateId)?.name;
  const cabin = model.addIssue(team.id, { title: 'Choose a cabin', description: 'Inside.\n\nOr outside.' });
  const delays = model.addIssue(team.id, { title: 'Show delays' });
  const app = await startApp(options);
  const { page } = app;
  const { tasks } = app.rpc.halvoran;
  // Shares its title with a remote issue on purpose, so that the dialog has a pair to propose.
  await tasks.create.mutate({ projectId: project.id, title: 'Show delays', entityType: 'idea' });
  const next = () => page.getByRole('button', { name: 'Next' }).click();

  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Connect', exact: true }).click();
  // A refused key keeps the dialog on the same step, where the right one is then filled in.
  await page.getByRole('textbox', { name: 'Key' }).fill('a wrong one');
  await next();
  await page.getByText('The tracker does not take this key.').waitFor();
  await page.getByRole('textbox', { name: 'Key' }).fill(trackers.apiKey);
  await next();
  await page.getByRole('radio', { name: 'Ferry' }).click();
  await page.getByText('2 issues, every one.').waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await next();
  await next();
  await page.getByText('same title').waitFor();
  await next();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Connect/ })
    .click();
  await page.getByText('sync complete').waitFor();
  expect(await axeFaults(page)).toEqual([]);

  await page.getByRole('button', { name: 'Backlog', exact: true }).click();
  await page.getByRole('button', { name: /Synced with Linear/ }).waitFor();
  await page.getByText('Choose a cabin').waitFor();
  // The idea and the issue of the same title were joined, so the backlog shows one entry and not
  // two.
  expect(await page.getByText('Show delays').count()).toBe(1);
  await page.getByText('Choose a cabin').click();
  await page.getByRole('link', { name: 'FER-1' }).waitFor();
  await page.getByText('Or outside.').waitFor();
  const began = Date.now();
  await page.getByRole('button', { name: 'Stage: Idea' }).click();
  await page.getByRole('menuitemradio', { name: 'Done' }).click();
  await eventually(() => stateOf(cabin.id)).toBe('Done');
  // Nobody asked for a sync here: the change must go out by itself, within fifteen seconds
  // including the two clicks.
  expect(Date.now() - began).toBeLessThan(15_000);

  const items = await tasks.list.query({ projectId: project.id, withoutBodies: true });
  const { id: taskId } = items.find(({ title }) => title === 'Show delays')!;
  await tasks.update.mutate({ projectId: project.id, taskId, title: 'Show all delays' });
  // Both sides have now changed the same title, to 'Show all delays' here and 'Show long delays'
  // there. That makes a conflict, which a person settles in favour of the tracker.
  model.edit(delays.id, { title: 'Show long delays' });
  await page.getByRole('button', { name: /Synced with Linear/ }).click();
  await page.getByRole('button', { name: 'Sync now' }).click();
  await page.getByRole('button', { name: 'Take Linear’s' }).last().click();
  await eventually(async () => (await tasks.get.query({ taskId }))?.title).toBe('Show long delays');

  // From here on the tracker accepts only the new key. The archiving gives the next sync a change
  // to deal with while the app still holds the old key.
  trackers.apiKey = 'renewed';
  await tasks.archive.mutate({ projectId: project.id, taskId, archived: true });
  await page.getByRole('button', { name: 'Sync now' }).click();
  await page.getByRole('button', { name: 'New key' }).last().click();
  await page.getByRole('textbox', { name: 'New key' }).fill('renewed');
  await page.keyboard.press('Enter');
  // The offer to pause is the sign that the connection works again.
  await page.getByRole('button', { name: 'Pause', exact: true }).waitFor();
});

// The second value holds the fields that a provider's form has besides the key.
test.each([
  ['Plane', { Workspace: 'ferry' }],
  ['Dart', {}],
])(
  '%s is connected in the same dialog, and texts keep their paragraphs on both ways',
  async (name, entry) => {
    const { trackers, team, project, options } = await withTrackers();
    const { model } = trackers;
    // A single line break, a blank line and a list item with emphasis: forms that a conversion
    // between text formats could flatten.
    const description = 'Inside,\nor outside.\n\n- *one*';
    const cabin = model.addIssue(team.id, { title: 'Choose a cabin', description });
    const { page, rpc } = await startApp(options);
    const { tasks, tracker } = rpc.halvoran;
    const next = () => page.getByRole('button', { name: 'Next' }).click();

    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('button', { name: 'Connect', exact: true }).click();
    await page.getByRole('dialog').getByText(name, { exact: true }).click();
    for (const [label, value] of Object.entries({ ...entry, Key: trackers.apiKey }))
      await page.getByRole('textbox', { name: label }).fill(value);
    // One answer is a redirect to another address. The app does not follow it but proposes that
    // address, without its path, to the person. The mishap is used up by then, so the second
    // 'Next' goes through.
    trackers.mishaps.push({ status: 308, location: 'https://tracker.ferry.example/api' });
    await next();
    await page.getByText('Enter https://tracker.ferry.example instead').waitFor();
    await next();
    await page.getByRole('radio', { name: 'Ferry' }).click();
    await page.getByText('1 issue, every one.').waitFor();
    await next();
    await next();
    const connect = page.getByRole('dialog').getByRole('button', { name: /^Connect/ });
    await connect.click();
    await page.getByText('sync complete').waitFor();

    const items = await tasks.list.query({ projectId: project.id, withoutBodies: true });
    const taskId = items.find(({ title }) => title === 'Choose a cabin')!.id;
    const item = () => tasks.get.query({ taskId });
    expect((await item())?.body).toContain(description);
    const body = 'Rewritten\nin two lines.\n\n# Why\n\nBecause.';
    await tasks.update.mutate({ projectId: project.id, taskId, body });
    // The new text goes out without a sync being asked for; only the change made in the tracker
    // needs one below.
    await eventually(() => model.issue(cabin.id).description).toContain('Because.');
    model.moveTo(cabin.id, 'Done');
    const [connection] = await tracker.connections.query({ projectId: project.id });
    await tracker.syncNow.mutate({ connectionId: connection!.id });
    // The sync brings in the new state and leaves the rewritten body with its line breaks and
    // paragraphs.
    expect(await item()).toMatchObject({ body: expect.stringContaining(body), isDone: true });
  },
);

test('an issue whose answer a crash has lost is filed once, and linked after the next start', async () => {
  const { trackers, team, project, options } = await withTrackers();
  const app = await startApp(options);
  const { tracker, tasks } = app.rpc.halvoran;
  // New ideas are pushed by hand in this connection, so the one created below is not filed until
  // `syncNow` is called, and the crash can be timed.
  const payload: ConnectPayload = {
    projectId: project.id,
    credentials: { provider: 'linear', apiKey: trackers.apiKey },
    source: { containerId: team.id, narrowId: 'all', narrowKind: 'all' },
    ...{ sourceLabel: 'Ferry', selectionMode: 'all', selectionJson: null, stateMapping: {}, reconcile: [] },
    ...{ statusSyncMode: 'auto', pullMode: 'auto', pushMode: 'manual', conflictMode: 'auto' },
    mirrorSubissues: true,
  };
  const { connectionId } = await tracker.connect.mutate(payload);
  // The first sync has to be over before the idea is made, so that the two do not mix.
  await eventually(
    async () => (await tracker.connections.query({ projectId: project.id }))[0]?.lastSyncAt,
  ).toBeTruthy();
  const { taskId } = await tasks.create.mutate({
    projectId: project.id,
    title: 'From here',
    entityType: 'idea',
  });

  // Set only now, so that connecting is undisturbed. The tracker creates the issue but holds back
  // its answer, which leaves the app without the new identifier.
  trackers.beforeAnswer = ({ body }) => {
    if (JSON.stringify(body).includes('issueCreate')) trackers.mishaps.push('answer held');
  };
  // Not awaited, as its answer is being held. The call may fail when the app is killed, and the
  // empty catch keeps that from becoming an unhandled rejection.
  const cutOff = tracker.syncNow.mutate({ connectionId }).catch(() => {});
  // Kill the app only once the issue exists on the other side; earlier, there would be nothing to
  // find again.
  await eventually(() => trackers.model.issues.size).toBe(1);
  await app.kill();
  void cutOff;

  // The same options mean the same data directory, so the new start sees what the killed one had
  // stored.
  const again = (await startApp(options)).rpc.halvoran.tracker;
  await again.syncNow.mutate({ connectionId });
  expect(await again.linksForEntity.query({ entityType: 'idea', entityId: taskId })).toMatchObject([
    { identifier: 'FER-1' },
  ]);
  // Still one issue: the sync found the one already filed and linked it instead of filing another.
  expect(trackers.model.issues.size).toBe(1);
});

test('a person makes a beads workspace for a project, and works in both', async () => {
  const { project, options } = await withTrackers();
  // Replaces `env` as a whole, so the keychain path and tracker address from `withTrackers` do not
  // apply. The scripted command comes first in PATH and wins over an installed one.
  const app = await startApp({ ...options, env: { PATH: `${STAND_INS}:${process.env.PATH}` } });
  const { page } = app;
  const next = () => page.getByRole('button', { name: 'Next' }).click();

  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Connect', exact: true }).click();
  await page.getByRole('radio', { name: 'beads' }).click();
  await next();
  await page.getByText('Run `bd init` in it').waitFor();
  await page.getByRole('button', { name: 'Make a workspace there' }).click();
  // The workspace is offered under the folder's name in lower case.
  const prefix = basename(project.path).toLowerCase();
  const part = page.getByRole('radio', { name: prefix });
  await part.waitFor();
  // Opened from outside once the app has made the workspace, so the test and the app work on the
  // same one. The issue filed next is the one that the dialog counts.
  const workspace = new BeadsWorkspace(project.path, prefix);
  const known = workspace.file('Choose a cabin', '--description', 'Inside.\n\nOr outside.');
  await part.click();
  await page.getByText('1 issue, every one.').waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await next();
  await next();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Connect/ })
    .click();
  await page.getByText('sync complete').waitFor();
  await page.getByRole('button', { name: 'Backlog', exact: true }).click();
  await page.getByText('Choose a cabin').click();
  await page.getByText('Or outside.').waitFor();
  await page.getByRole('button', { name: 'Stage: Idea' }).click();
  await page.getByRole('menuitemradio', { name: 'Done' }).click();
  // 'Done' here is 'closed' on the other side.
  await eventually(() => workspace.issue(known).status).toBe('closed');

  // Another workspace takes the place of the connected one. The app must not simply go on syncing
  // with it, but asks the person first.
  workspace.replace();
  workspace.file('Nothing was here before');
  workspace.file('Show delays');
  await page.getByRole('button', { name: /Synced with beads/ }).click();
  await page.getByRole('button', { name: 'Sync now' }).click();
  await page.getByRole('button', { name: 'Take over the new one' }).last().click();
  await page.getByText('sync complete').waitFor();
  await page.getByRole('button', { name: 'Backlog', exact: true }).click();
  // This issue was filed only after the replacement, so seeing it shows that the new workspace was
  // taken over.
  await page.getByText('Show delays').waitFor();
});
