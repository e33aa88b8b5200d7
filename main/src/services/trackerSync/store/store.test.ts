/*
 * Checks the store of the tracker sync against the database of a small backlog: connections and
 * their settings, links between items and issues, the outbox, conflicts and the ledger. `project`
 * is module state that is replaced before each test, and `connect` and `link` read it when they
 * are called. A link and an outbox row belong to a connection, so a test makes the connection
 * first. Where exact times matter, rows are inserted directly instead of through the store.
 */
import { beforeEach, expect, test } from 'vitest';
import type { TrackerSelection } from '../../../../../shared/types/trackerSync';
import { insertRow } from '../../../../../test/builders';
import { type Backlog, backlog } from '../../../../../test/builders/backlog';
import { trackerConnection } from '../../../../../test/builders/trackerConnection';
import {
  canonicalizeUrl,
  claimNextPending,
  claimPushTarget,
  effectiveStatusSyncMode,
  enqueueOutbox,
  findDisconnectedConnection,
  findSiblingLinkForExternal,
  getConnection,
  hasActiveLinkedDescendant,
  hasOpenConflictForLink,
  insertConflict,
  listConnections,
  listDuplicatePushTargets,
  listLedgerEntries,
  listLinks,
  listUnresolvedOutbox,
  markOrphaned,
  type NewConnection,
  readSecret,
  requeueInFlightAsAmbiguous,
  resolveConflict,
  resolveOutbox,
  supersedeQueuedStateWrites,
  updateConnectionSettings,
  upsertLedgerEntry,
  upsertLink,
} from '.';

let project: Backlog;
const connect = (given: Partial<NewConnection> = {}) => trackerConnection(project, given);
/**
 * The provider is read from the stored connection, so the connection has to exist before anything
 * is linked to it. Without an `issue`, the external id follows from the item: an id of `t1` gives
 * `ext-t1`, so two items do not collide by accident.
 */
const link = (connection: string, entityType: 'idea' | 'epic' | 'task', id: string, issue = `ext-${id}`) =>
  upsertLink(project.db, {
    connection_id: connection,
    entity_type: entityType,
    entity_id: id,
    provider: getConnection(project.db, connection)!.provider,
    external_id: issue,
  });

// Fresh data per test keeps push targets and outbox rows from leaking into the next one. The test
// of push targets also counts on the project having the id 1.
beforeEach(() => {
  project = backlog();
});

// The default port, the trailing slash, the query, the fragment and the capitals of the host all
// go. An address without a scheme keeps its port: a URL parser left to itself would read
// `plane.local:` as the scheme. What is empty once blanks and the slash are gone counts as no
// address.
test.each([
  ['https://Plane.Example:443/app/?x=1#y', 'https://plane.example/app'],
  ['https://plane.example', 'https://plane.example'],
  ['plane.local:8080/', 'plane.local:8080'],
  ['Other.local:8080', 'other.local:8080'],
  ['  /', null],
  [null, null],
])('the address %s is known as %s', (raw, canonical) => {
  expect(canonicalizeUrl(raw)).toBe(canonical);
});

test('a connection keeps its settings, and its key to itself', () => {
  const { id } = connect({ secret_ciphertext: Buffer.from('sealed'), category_mapping_json: '{"a":1}' });
  // Only the named fields may change: `category_mapping_json` is not mentioned here and has to
  // survive.
  updateConnectionSettings(project.db, id, { priority_mapping_json: '{"b":2}', actor_label: null });
  const stored = getConnection(project.db, id)!;
  expect(stored).toMatchObject({ category_mapping_json: '{"a":1}', priority_mapping_json: '{"b":2}' });
  // In JSON a Buffer becomes a list of byte numbers, so it is mainly the column name that would
  // show a key travelling along with the row.
  expect(JSON.stringify(stored)).not.toMatch(/secret|sealed/);
  expect(readSecret(project.db, id)?.toString()).toBe('sealed');
  // The switch at 0 is enough to make the effective mode "off", without a change of any mode.
  updateConnectionSettings(project.db, id, { status_sync_enabled: 0 });
  expect(effectiveStatusSyncMode(getConnection(project.db, id)!)).toBe('off');
});

const scope = (narrowId: string, containerId = 'team', narrowKind = 'project') =>
  ({ containerId, narrowId, narrowKind }) as TrackerSelection;

// The stored selection comes first, the requested one second. A request for the whole container
// covers a single project in it. For dartboards the container is a path: `Engineering` covers
// `Engineering/Sprint` because a slash follows it, while `Eng` is merely the beginning of a name.
test.each([
  ['the same project', scope('a'), scope('a'), true],
  ['another project of the team', scope('a'), scope('b'), false],
  ['the whole team', scope('a'), scope('all', 'team', 'all'), true],
  ['another team', scope('a'), scope('all', 'other', 'all'), false],
  [
    'the space of a dartboard',
    scope('all', 'Engineering/Sprint', 'all'),
    scope('all', 'Engineering', 'space'),
    true,
  ],
  [
    'a space whose name only begins alike',
    scope('all', 'Engineering/Sprint', 'all'),
    scope('all', 'Eng', 'space'),
    false,
  ],
])('a retired connection is taken up again by %s: %#', (_, stored, asked, isRevived) => {
  // The stored address has a capital and a trailing slash, the one asked for has neither. They
  // still have to match, so the comparison must not be one of raw text.
  const retired = connect({
    status: 'disconnected',
    base_url: 'https://Plane.example/',
    source_json: JSON.stringify(stored),
  });
  const identity = { provider: 'linear', workspaceId: 'ws', baseUrl: 'https://plane.example' } as const;
  const find = (given = identity) => findDisconnectedConnection(project.db, project.projectId, given, asked);
  expect(find()?.id).toBe(isRevived ? retired.id : undefined);
  // A different address rules the connection out even in the rows where the selection fits.
  expect(find({ ...identity, baseUrl: 'https://other.example' as never })).toBeNull();
});

test('one connection of a tracker files new ideas', () => {
  const [active, paused, retired, other] = [
    connect(),
    connect({ status: 'paused' }),
    connect({ status: 'disconnected' }),
    connect({ provider: 'dart' }),
  ];
  // The three linear connections start out as push targets, and so does the one of dart, which has
  // no rival and is not reported.
  expect(listDuplicatePushTargets(project.db)).toEqual([{ project_id: 1, provider: 'linear' }]);
  claimPushTarget(project.db, project.projectId, 'linear', paused.id);
  const targets = listConnections(project.db, 1, { includeDisconnected: true }).filter(
    ({ push_target }) => push_target,
  );
  // The claim takes the flag from the active connection only. The retired one keeps its flag, and
  // so does the one of another provider. Since no duplicate is reported afterwards, a disconnected
  // connection does not count as a rival.
  expect(targets.map(({ id }) => id).sort()).toEqual([paused.id, retired.id, other.id].sort());
  expect(listDuplicatePushTargets(project.db)).toEqual([]);
  claimPushTarget(project.db, project.projectId, 'linear', active.id);
  expect(getConnection(project.db, active.id)?.push_target).toBe(1);
});

test('an item has one issue per tracker, and a new link of it replaces the old one', async () => {
  const [connection, sibling] = [connect(), connect()];
  const idea = await project.add('idea');
  const first = link(connection.id, 'idea', idea, 'ext-1');
  markOrphaned(project.db, first.id);
  const again = link(connection.id, 'idea', idea, 'ext-2');
  // Linking again reuses the row: the id stays, the issue is exchanged and the orphan mark is
  // cleared. A second row would leave the item with two issues in one tracker.
  expect(again).toMatchObject({ id: first.id, external_id: 'ext-2', orphaned_at: null });
  expect(listLinks(project.db, connection.id)).toHaveLength(1);

  const ask = { provider: 'linear', workspaceId: 'ws', baseUrl: null, externalId: 'ext-2' } as const;
  const siblingOf = (id: string) =>
    findSiblingLinkForExternal(project.db, { ...ask, excludeConnectionId: id })?.id;
  // The sibling learns that `ext-2` is taken. The owner leaves itself out of the search and finds
  // nobody, or it would take its own link for a foreign one.
  expect([siblingOf(sibling.id), siblingOf(connection.id)]).toEqual([first.id, undefined]);
});

test('a removal knows whether it takes linked children along', async () => {
  const { id } = connect();
  const idea = await project.add('idea');
  const epic = await project.add('epic', { originatingIdeaId: idea });
  const task = await project.add('task', { parentEpicId: epic });
  // The answers come in the order idea, epic, task. The idea reaches the task through the epic, so
  // the search has to go down two levels.
  const isLinkedBelow = () =>
    (
      [
        ['idea', idea],
        ['epic', epic],
        ['task', task],
      ] as const
    ).map(([type, entity]) => hasActiveLinkedDescendant(project.db, type, entity));
  expect(isLinkedBelow()).toEqual([false, false, false]);
  const child = link(id, 'task', task);
  // The link of the task counts for the epic and the idea above it, but not for the task itself,
  // which has nothing below it.
  expect(isLinkedBelow()).toEqual([true, true, false]);
  markOrphaned(project.db, child.id);
  expect(isLinkedBelow()).toEqual([false, false, false]);
});

test('writes leave in their order, when they are due, and only the allowed kinds', () => {
  const { id } = connect();
  // Rows go in directly, because the test needs fixed values for `created_at` and
  // `next_attempt_at`.
  const insert = (kind: string, created_at: string, next_attempt_at: string | null = null) =>
    insertRow(project.db, 'tracker_outbox', { connection_id: id, kind, created_at, next_attempt_at });
  insert('update_state', '2026-06-01 00:00:02');
  insert('create_issue', '2026-06-01 00:00:01');
  insert('update_content', '2026-06-01 00:00:00', '2026-06-01 00:05:00');
  const claim = (now: string, kinds?: ('update_state' | 'create_issue')[]) =>
    claimNextPending(project.db, id, now, kinds);

  // Two older rows exist, but the filter admits only `update_state`. Claiming marks the row as in
  // flight and counts the attempt.
  const state = claim('2026-06-01T00:04:59.900Z', ['update_state'])!;
  expect(state).toMatchObject({ kind: 'update_state', state: 'in_flight', attempts: 1 });
  expect(claim('2026-06-01T00:04:59.900Z')?.kind).toBe('create_issue');
  // The remaining row is due at 00:05:00, a tenth of a second later. Compared as plain text, the
  // `T` of the ISO form sorts after the blank of the stored form and the row would leave too
  // early, so the time has to be converted first, and not rounded up.
  expect(claim('2026-06-01T00:04:59.900Z')).toBeNull();
  expect(claim('2026-06-01T00:05:00.000Z')?.kind).toBe('update_content');

  const retry = { lastError: 'no answer', nextAttemptAtIso: '2026-06-01T00:06:00.000Z' };
  // A failure with a next attempt puts the row back to wait. It is claimed again at 00:06:00 and
  // not a second earlier, with its error kept and its attempts at 2.
  resolveOutbox(project.db, state.id, 'failed', retry);
  expect(claim('2026-06-01 00:05:59')).toBeNull();
  expect(claim('2026-06-01 00:06:00')).toMatchObject({ id: state.id, attempts: 2, last_error: 'no answer' });
  // Without a next attempt the failure is final. Of the three rows, the other two are still in
  // flight, and these are what gets requeued. The second call finds nothing in flight and returns
  // 0.
  resolveOutbox(project.db, state.id, 'failed', { lastError: 'refused' });
  expect(listUnresolvedOutbox(project.db, id)).toHaveLength(2);
  expect(requeueInFlightAsAmbiguous(project.db, id)).toBe(2);
  expect(requeueInFlightAsAmbiguous(project.db, id)).toBe(0);
});

test('a newer state of an issue settles the older ones that still wait', () => {
  const { id } = connect();
  const write = (kind: 'update_state' | 'close_parent' | 'update_content', external_id: string) =>
    enqueueOutbox(project.db, { connection_id: id, kind, external_id, payload_json: '{}' }).id;
  write('close_parent', 'ext-1');
  // These two must survive: one is no state write, the other concerns another issue.
  // `close_parent` does count as a state write and is settled by the newer one.
  const kept = [write('update_content', 'ext-1'), write('update_state', 'ext-2')];
  const newest = write('update_state', 'ext-1');
  supersedeQueuedStateWrites(project.db, id, 'ext-1', newest);
  // The newest write is passed by id so that it does not settle itself.
  expect(listUnresolvedOutbox(project.db, id).map((row) => row.id)).toEqual([...kept, newest]);
});

test('an open conflict holds its item until somebody has decided', async () => {
  const { id } = connect();
  const { id: link_id } = link(id, 'idea', await project.add('idea'));
  const conflict = insertConflict(project.db, { connection_id: id, kind: 'field_conflict', link_id });
  expect(hasOpenConflictForLink(project.db, link_id)).toBe(true);
  // Resolving the conflict is all it takes to release the link, which itself is not touched.
  resolveConflict(project.db, conflict.id, 'manual-local');
  expect(hasOpenConflictForLink(project.db, link_id)).toBe(false);
});

test('the ledger holds the latest verdict on an issue', () => {
  const { id } = connect();
  const verdict = { connection_id: id, external_id: 'bd-1', config_generation: 0 };
  upsertLedgerEntry(project.db, { ...verdict, reason: 'filtered', last_seen_revision: 'r1' });
  upsertLedgerEntry(project.db, { ...verdict, reason: 'awaiting-adoption', last_seen_revision: 'r2' });
  const entries = listLedgerEntries(project.db, id);
  // The same connection and issue meet in one entry, so the second verdict overwrites the first
  // instead of standing beside it.
  expect([entries.size, entries.get('bd-1')?.reason]).toEqual([1, 'awaiting-adoption']);
});
