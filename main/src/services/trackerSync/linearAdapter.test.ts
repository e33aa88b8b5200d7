/*
 * Runs the Linear adapter against scripted trackers that are set up anew before each test. A
 * shared contract covers the common behaviour, and the tests after it cover placement, paging,
 * error meanings and the handling of the key. Failures are queued in `trackers.mishaps`, which
 * requests use up in order: a null entry lets one request through, so the next entry hits the
 * request after it.
 */
import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import type { TrackerSelection } from '../../../../shared/types/trackerSync';
import { type Container, type ScriptedTrackers, scriptedTrackers } from '../../../../test/stand-ins/trackers';
import { adapterContract } from '../../../../test/stand-ins/trackers/adapterContract';
import { TrackerApiError, TrackerAuthError } from './errors';
import { LinearAdapter, type LinearAdapterOptions } from './linearAdapter';

let trackers: ScriptedTrackers;
let team: Container;
let selection: TrackerSelection;
/**
 * Built on call and not once, because `trackers` has no value until `beforeEach` has run. Whatever
 * is given overrides the defaults.
 */
const adapter = (given: Partial<LinearAdapterOptions> = {}) =>
  new LinearAdapter({ apiKey: trackers.apiKey, origin: trackers.addressOf('linear'), ...given });

beforeEach(async () => {
  trackers = await scriptedTrackers();
  team = trackers.model.addContainer('Ferry');
  selection = { containerId: team.id, narrowId: 'all', narrowKind: 'all' };
});

// The contract takes a function for the same reason: team and selection exist only once a test has
// begun. The adapter sends its key unaltered, so the `Bearer` prefix alone makes it a different
// key.
adapterContract('Linear', async () => ({
  adapter: adapter(),
  selection,
  strangersAdapter: adapter({ apiKey: `Bearer ${trackers.apiKey}` }),
  colleague: {
    file: async (title) => trackers.model.addIssue(team.id, { title }).id,
    rename: async (id, title) => void trackers.model.edit(id, { title }),
    delete: async (id) => trackers.model.delete(id),
  },
}));

test('a new issue joins the part of the team that the connection reads', async () => {
  const project = trackers.model.addPart(team, 'project', 'Booking');
  // The empty name makes `listNarrows` fall back to the bare number, hence `Cycle 2` at the end.
  const cycle = trackers.model.addPart(team, 'cycle', '');
  const inside = ({ id, kind }: typeof project) => ({ ...selection, narrowId: id, narrowKind: kind });
  const idea = await adapter().createIssue(
    inside(project),
    { title: 'Idea', description: null },
    randomUUID(),
  );
  expect(await adapter().listIssueIds(inside(project))).toEqual([idea.externalId]);

  // With a cycle on the parent, `createSubIssue` has to send an update after the create, or the
  // child would be absent from the cycle's listing.
  trackers.model.edit(idea.externalId, { partIds: [project.id, cycle.id] });
  const child = await adapter().createSubIssue(
    idea.externalId,
    { title: 'T', description: null },
    randomUUID(),
  );
  expect(await adapter().listIssueIds(inside(cycle))).toEqual([idea.externalId, child.externalId].reverse());

  // The create passes and the placing update gets the 500. The issue still comes back, only
  // without a project.
  trackers.mishaps.push(null, { status: 500 });
  const alone = await adapter().createIssue(
    inside(project),
    { title: 'Alone', description: null },
    randomUUID(),
  );
  expect(trackers.model.issue(alone.externalId).partIds).toEqual([]);

  const narrows = await adapter().listNarrows(team.id);
  expect(narrows.map(({ name }) => name)).toEqual(['Whole team · all open issues', 'Booking', 'Cycle 2']);
});

test('a long listing waits where the tracker asks for patience, and gets through whole', async () => {
  // At 100 issues a page this takes five requests, more than the three that the limit below admits
  // in 900 ms.
  for (let number = 0; number < 450; number++) trackers.model.addIssue(team.id, { title: `Issue ${number}` });
  trackers.limit = { requests: 3, inMs: 900 };
  expect(new Set(await adapter().listIssueIds(selection)).size).toBe(450);

  trackers.limit = null;
  // The first page arrives, the second is refused for 600 seconds. The listing hands that on as
  // 600,000 ms and doesn't sit it out.
  trackers.mishaps.push(null, { status: 429, retryAfterSeconds: 600 });
  await expect(adapter().listIssues(selection)).rejects.toMatchObject({ status: 429, retryAfterMs: 600_000 });
  trackers.mishaps.push(null, { status: 500 });
  await expect(adapter().listIssues(selection)).rejects.toMatchObject({ status: 500 });
});

test('a team that the key no longer sees is no empty backlog', async () => {
  trackers.model.addIssue(team.id, { title: 'Still there' });
  // Hiding the team empties the `team` field of the answer, which has to reject and not pass for a
  // list without issues.
  trackers.hidden.add(team.id);
  await expect(adapter().listIssueIds(selection)).rejects.toBeInstanceOf(TrackerApiError);
});

test.each([
  [200, 'authentication error', { name: 'TrackerAuthError' }],
  [400, 'authentication_error', { name: 'TrackerAuthError' }],
  [400, 'ratelimited', { status: 429 }],
  [200, 'forbidden', { status: 400, message: '[linear] No.' }],
  [200, 'internal error', { status: 200 }],
])('under status %s, "%s" means %o', async (status, type, expected) => {
  const body = JSON.stringify({ data: null, errors: [{ message: 'No.', extensions: { type } }] });
  // The answer is made up on the spot, so status and error type can be paired freely.
  const answering = adapter({ fetchImpl: async () => new Response(body, { status }) });
  await expect(answering.getIssue('x')).rejects.toMatchObject(expected);
});

test('a key is never taken along to another address, and never quoted', async () => {
  trackers.mishaps.push({ status: 307, location: 'https://elsewhere.example/graphql' });
  await expect(adapter().validateCredentials()).rejects.toThrow('Enter https://elsewhere.example instead');
  // The answer doesn't come within 50 ms, so there is no HTTP status to report and it is null.
  trackers.mishaps.push('answer held');
  await expect(adapter({ requestTimeoutMs: 50 }).getIssue('x')).rejects.toMatchObject({
    status: null,
    message: '[linear] timed out after 50ms',
  });
  trackers.mishaps.length = 0; // on a busy machine the request may have ended before it was read
  // Catching turns the rejection into a value, so that its class and its text can both be checked.
  const refused = await adapter({ apiKey: 'lin_secret' })
    .validateCredentials()
    .catch((error: Error) => error);
  expect(refused).toBeInstanceOf(TrackerAuthError);
  expect(String(refused)).not.toContain('lin_secret');
});
