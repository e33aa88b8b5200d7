import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import type { TrackerSelection } from '../../../../shared/types/trackerSync';
import { type Container, type ScriptedTrackers, scriptedTrackers } from '../../../../test/stand-ins/trackers';
import { adapterContract } from '../../../../test/stand-ins/trackers/adapterContract';
import { DartAdapter, type DartAdapterOptions, inferStateGroup, mapEstimate } from './dartAdapter';

let trackers: ScriptedTrackers;
let board: Container;
/**
 * Each call gives a new adapter with no remembered configuration or tasks. Options passed in
 * override the defaults, as the stranger's key does below.
 */
const adapter = (given: Partial<DartAdapterOptions> = {}) =>
  new DartAdapter({ apiKey: trackers.apiKey, origin: trackers.addressOf('dart'), ...given });
const onBoard = (title: string): TrackerSelection => ({
  ...{ containerId: title, narrowId: 'all', narrowKind: 'all' },
});
const inSpace = (name: string, pushContainerId?: string): TrackerSelection => ({
  ...{ containerId: name, narrowId: 'all', narrowKind: 'space', pushContainerId },
});
const draft = { title: 'Idea', description: null };

beforeEach(async () => {
  trackers = await scriptedTrackers();
  board = trackers.model.addContainer('Ferry');
});

adapterContract('Dart', async () => ({
  adapter: adapter(),
  selection: onBoard('Ferry'),
  strangersAdapter: adapter({ apiKey: 'another' }),
  storedAs: (text) => text.replace('*two*', '_two_'),
  colleague: {
    // These act on the model directly, so the adapter learns of them only by asking.
    file: async (title) => trackers.model.addIssue(board.id, { title }).id,
    rename: async (id, title) => void trackers.model.edit(id, { title }),
    delete: async (id) => void trackers.model.archive(id, true),
  },
}));

test('boards named after a space are offered together, beside loose ones of the same name', async () => {
  for (const title of ['Ferry/Sprint', 'Docks/Ideas', 'Ferry/Later']) trackers.model.addContainer(title);
  const { sections } = await adapter().listGroups();
  expect(sections.map(({ label, groups }) => [label, groups.map(({ id }) => id)])).toEqual([
    ['Spaces', ['space:Ferry', 'space:Docks']],
    ['Dartboards', ['board:Ferry']],
  ]);
  // The space files into its first listed board, here "Ferry/Sprint", unless the selection names
  // another.
  expect(sections[0]!.groups[0]).toMatchObject({
    sourceLabel: 'Ferry · whole space',
    selection: inSpace('Ferry', 'Ferry/Sprint'),
  });

  const client = adapter();
  const key = randomUUID();
  const idea = await client.createIssue(inSpace('Ferry', 'Ferry/Later'), draft, key);
  // The step names no board. It lands on "Ferry/Later" because the adapter copies the board of its
  // parent, and so it shows up in the space's listing below.
  const step = await client.createSubIssue(idea.externalId, draft, randomUUID());
  trackers.model.addIssue(board.id, { title: 'Loose' });
  expect(await client.listIssueIds(inSpace('Ferry'))).toEqual([idea.externalId, step.externalId]);
  const lookIn = (narrowKind?: 'all' | 'space') =>
    client.findIssueByClientKey({ containerId: 'Ferry', narrowKind, parentExternalId: null }, key);
  expect(await lookIn('space')).toMatchObject({ externalId: idea.externalId });
  // A board is titled exactly "Ferry", so a scope without a kind means that board and not the
  // space. The idea lies on "Ferry/Later", hence null both times.
  expect([await lookIn('all'), await lookIn()]).toEqual([null, null]);
});

test('a board that was renamed is no empty board', async () => {
  const client = adapter();
  const gone = onBoard('Old name');
  await expect(client.listIssues(gone)).rejects.toThrow('"Old name" no longer exists');
  // A null status tells that the error comes from the adapter's own title check and not from an
  // HTTP answer.
  await expect(client.listIssueIds(gone)).rejects.toMatchObject({ status: null });
  await expect(client.createIssue(gone, draft, randomUUID())).rejects.toThrow('no longer exists');
  const scope = { containerId: 'Old name', parentExternalId: null };
  await expect(client.findIssueByClientKey(scope, randomUUID())).rejects.toThrow('no longer exists');
  await expect(client.listIssues(inSpace('Docks'))).rejects.toThrow('"Docks" has no dartboards left');
  trackers.model.addContainer('Docks/New');
  // A new adapter is needed, as the first one still holds the configuration from before
  // "Docks/New" existed. The space is now found, yet its chosen board is not, and the task must
  // not land on a neighbour instead.
  const elsewhere = adapter().createIssue(inSpace('Docks', 'Docks/Old'), draft, randomUUID());
  await expect(elsewhere).rejects.toThrow('Re-pick the source in Settings → Integrations.');
  // None of the refused creates got as far as a write.
  expect(trackers.requests.every(({ method }) => method === 'GET')).toBe(true);
});

test('a long board comes whole, finished tasks included, and waits where Dart asks for it', async () => {
  // With pages of 100, these 130 tasks take two requests to list.
  for (let number = 0; number < 130; number++) trackers.model.addIssue(board.id, { title: `Task ${number}` });
  const [first, second, third] = [...trackers.model.issues.values()];
  // Finishing the first task makes it the one changed last, which moves it to the end of the
  // result.
  trackers.model.moveTo(first!.id, 'Done');
  trackers.beforeAnswer = ({ path }) => {
    if (path.endsWith(second!.id)) trackers.model.archive(second!.id, true); // after it was listed
    // The third task is refused once with a 429. The flag keeps the misfortune from repeating when
    // the task is asked for again.
    if (path.endsWith(third!.id) && trackers.mishaps.length === 0 && !hasWaited)
      hasWaited = trackers.mishaps.push({ status: 429, retryAfterSeconds: 1 }) > 0;
  };
  let hasWaited = false;
  const titles = (await adapter().listIssues(onBoard('Ferry'))).map(({ title }) => title);
  expect(hasWaited).toBe(true);
  // 130 were listed, and the one archived between listing and reading is left out.
  expect(titles).toHaveLength(129);
  expect([titles[0], titles.at(-1)]).toEqual(['Task 2', 'Task 0']); // by their last change
});

test('a task is read anew after it was written, and unset fields are cleared', async () => {
  const { id } = trackers.model.addIssue(board.id, { title: 'Old', priority: 2, category: 'Bug' });
  const client = adapter();
  expect(await client.getIssue(id)).toMatchObject({ priority: 'High', category: 'Bug', identifier: id });
  await client.updateIssueState(id, 'In Progress');
  expect(await client.getIssue(id)).toMatchObject({ stateId: 'In Progress' });
  const cleared = await client.updateIssueContent(id, { priority: null, category: null });
  expect(cleared).toMatchObject({ title: 'Old', priority: null, category: null });
  // The adapter sends an unknown category as it is, and the refusal comes from the service.
  await expect(client.updateIssueContent(id, { category: 'Chore' })).rejects.toMatchObject({ status: 400 });
  await client.archiveIssue(id);
  expect(await client.getIssue(id)).toBeNull();
});

test('a key of nobody is refused, though Dart takes it', async () => {
  const answering = (body: object) => adapter({ fetchImpl: async () => Response.json(body) });
  await expect(answering({ isLoggedIn: false }).validateCredentials()).rejects.toMatchObject({
    ...{ name: 'TrackerAuthError', status: null },
  });
  // With neither id nor name in the answer, the email serves for both.
  const known = await answering({ isLoggedIn: true, user: { email: 'ada@x.example' } }).validateCredentials();
  expect(known).toMatchObject({ workspaceId: 'ada@x.example', workspaceName: 'ada@x.example' });
});

test.each([
  ["Won't do", 'cancelled'],
  ['Cancelled — done investigating', 'cancelled'],
  ['Shipped', 'completed'],
  ['In Review', 'started'],
  ['Not started', 'unstarted'],
  ['Unresolved', 'unstarted'],
  ['Up next', 'unstarted'],
  ['Marinating', 'backlog'],
])('the status "%s" is %s', (title, group) => {
  // Several titles hold words of two groups: "Unresolved" contains "resolved", and the second
  // title has both "cancel" and "done". They pin the order of the word list.
  expect(inferStateGroup(title)).toBe(group);
});

test('only sizes that are numbers are estimates', () => {
  // An empty string must not turn into 0, which is what Number('') gives.
  expect(['M', ' 5 ', '', null, 3, Number.NaN].map(mapEstimate)).toEqual([null, 5, null, null, 3, null]);
});
