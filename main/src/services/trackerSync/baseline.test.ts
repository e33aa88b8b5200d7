/*
 * Checks the helpers that decide how far back a pass reads, which issues it may take in and what a
 * link remembers, together with the footers, markers and keys by which an issue is recognised
 * later. Most cases hand stored JSON text or plain values straight to a function and need no
 * database. The last test builds a project with a connection, because the key that is minted
 * depends on what the outbox already holds.
 */
import { expect, test } from 'vitest';
import { backlog } from '../../../../test/builders/backlog';
import { trackerConnection } from '../../../../test/builders/trackerConnection';
import {
  compareCursor,
  composeBaselineJson,
  computeSince,
  parseBaseline,
  parseSourceSelection,
  passesSelectionFilter,
  remoteStateChanges,
} from './baseline';
import { formClientKey, mintClientKey } from './clientKeys';
import { joinBody, provenanceFooter, splitBody, splitSyncMarker, withSyncMarker } from './issueTexts';
import { enqueueOutbox } from './store';

test('issues are read in one order, whatever form their times have', () => {
  // The unreadable time counts as instant 0, so "n" leads, and "z" is one second earlier than the
  // rest. The other three are the same instant: "a" and "b" share their text and fall back to the
  // id, while "c" is written as 12:00+02:00, which sorts after 10:00 as text.
  const keys = [
    { updatedAt: '2026-07-30T12:00:00+02:00', externalId: 'c' },
    { updatedAt: '2026-07-30T10:00:00.000Z', externalId: 'b' },
    { updatedAt: '2026-07-30T10:00:00.000Z', externalId: 'a' },
    { updatedAt: '2026-07-30T09:59:59Z', externalId: 'z' },
    { updatedAt: 'never', externalId: 'n' },
  ];
  // The copy matters because `sort` works in place, and `keys[1]` is used again below.
  expect(
    [...keys]
      .sort(compareCursor)
      .map(({ externalId }) => externalId)
      .join(''),
  ).toBe('nzabc');
  expect(compareCursor(keys[1]!, { ...keys[1]! })).toBe(0);
});

// The first row shows the overlap window: 10:00 less ten minutes is 09:50. Without a readable
// cursor the answer is undefined, which leads to a full read.
test.each([
  ['2026-07-30T10:00:00.000Z', '2026-07-30T09:50:00.000Z'],
  ['some day', undefined],
  [null, undefined],
])('after a pass up to %s, changes are asked for from %s on', (cursor_updated_at, since) => {
  expect(computeSince({ cursor_updated_at })).toBe(since);
});

// Each row gets one check further than the row before: nothing stored, text that does not parse,
// JSON that is no object, and an object without `narrowId`.
test.each([
  [null, 'connection c1 has no source selected'],
  ['{', 'connection c1 has an unparseable source_json'],
  ['3', 'connection c1 has a malformed source_json'],
  ['{"containerId":"t"}', 'connection c1 source_json is missing container/narrow ids'],
])('the source %s cannot drive a pass', (source_json, message) => {
  expect(() => parseSourceSelection({ id: 'c1', source_json })).toThrow(message);
});

test('a source keeps only what it knows', () => {
  // The number in `pushContainerId` and the unknown `label` are dropped, and the missing
  // `narrowKind` becomes "all".
  const source_json = '{"containerId":"t","narrowId":"n","pushContainerId":3,"label":"Team"}';
  expect(parseSourceSelection({ id: 'c1', source_json })).toEqual({
    containerId: 't',
    narrowId: 'n',
    narrowKind: 'all',
  });
});

// A bare text in place of a list counts as an empty list. Were it kept, `includes` would search
// inside the text and "ada" would match by accident.
test.each([
  ['assignee', '{"assigneeIds":["ada"]}', true],
  ['assignee', '{"assigneeIds":"ada"}', false],
  ['manual', '{"issueIds":["other"]}', false],
  ['manual', 'broken', false],
  ['all', null, true],
] as const)('"%s" with %s takes the issue: %s', (selection_mode, selection_json, isTaken) => {
  const issue = { externalId: 'x', assignee: { id: 'ada', name: 'Ada', initials: 'A' } };
  expect(passesSelectionFilter({ selection_mode, selection_json }, issue)).toBe(isTaken);
});

test('each side of the sync keeps its own notes on a link', () => {
  const stored = '{"lastWrittenGroup":"started","lastWrittenAt":"t","stateId":"doing"}';
  expect(parseBaseline(stored)).toBeNull();
  // The reported state is the stored one, so `remoteStateChanges` gives nothing and
  // `lastWrittenGroup` survives the merge.
  const merged = composeBaselineJson(stored, { title: 'New', ...remoteStateChanges(stored, 'doing', null) });
  expect(JSON.parse(merged)).toMatchObject({ title: 'New', lastWrittenGroup: 'started', lastWrittenAt: 't' });
  // The tracker moved on, so a later "started" of ours is a new instruction.
  const moved = composeBaselineJson(merged, remoteStateChanges(merged, 'todo', null));
  // `lastWrittenGroup` was set to undefined, and `JSON.stringify` leaves such keys out, so it is
  // gone from the record.
  expect(JSON.parse(moved)).toEqual({ title: 'New', stateId: 'todo', lastWrittenAt: 't' });
  // An absent priority and a null one must stay apart: the first was not recorded, the second says
  // that the issue had none.
  expect(parseBaseline('{"title":"t","stateId":"s"}')).not.toHaveProperty('priority');
  expect(parseBaseline('{"title":"t","stateId":"s","priority":null}')).toHaveProperty('priority', null);
});

test('only the footer that ends a body proves where it comes from', () => {
  const footer = provenanceFooter('beads', 'bd-1');
  const body = joinBody('The local description.', footer);
  expect(splitBody(body)).toEqual({
    description: 'The local description.',
    footer,
    origin: { provider: 'beads', externalId: 'bd-1' },
  });
  expect(splitBody(footer)).toMatchObject({ description: null, footer });
  // Once text follows the footer, the whole body is description again, footer included.
  const typed = `${body}\n\nSomebody wrote more.`;
  expect(splitBody(typed)).toEqual({ description: typed, footer: null, origin: null });
});

test('a key travels in the last paragraph of an issue', () => {
  expect(splitSyncMarker(withSyncMarker('Fresh body', 'k1'))).toEqual({
    description: 'Fresh body',
    clientKey: 'k1',
  });
  expect(splitSyncMarker(withSyncMarker(null, 'k1'))).toEqual({ description: null, clientKey: 'k1' });
  // The same line in the middle of a text is something a person wrote, so it must neither be cut
  // out nor be taken for a key.
  const quoted = 'They write\n\nhalvoran-sync: k1\n\nat the end.';
  expect(splitSyncMarker(quoted)).toEqual({ description: quoted, clientKey: null });
});

test('every computer files an item under the same key, and a second time under another', async () => {
  const project = backlog();
  const connection = trackerConnection(project);
  const key = mintClientKey(project.db, connection, 'idea-1');
  expect(key).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  expect(formClientKey({ ...connection, base_url: '' }, 'idea-1')).toBe(key);
  expect(formClientKey(connection, 'idea-2')).not.toBe(key);
  // With the key in the outbox, minting for the same item has to give another one, or the second
  // filing would pass for a repeat of the first.
  enqueueOutbox(project.db, {
    connection_id: connection.id,
    kind: 'create_issue',
    payload_json: '{}',
    client_key: key,
  });
  expect(mintClientKey(project.db, connection, 'idea-1')).not.toBe(key);
});
