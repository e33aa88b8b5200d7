/*
 * Checks how `mapInboundPage` turns a page from the relay into a batch of messages and receipts, a
 * list of skipped items and the cursor for the next request. The cases cover items it cannot use,
 * links in reports, sequence numbers out of range and the decision whether more is waiting.
 */
import { expect, test } from 'vitest';
import { mapInboundPage } from './inbound';
import type { BridgeRemoteV1 } from './remote';

const remote = { transport: 'relay-http' } as BridgeRemoteV1;
const NOW = Date.parse('2027-01-01T12:00:00.000Z');

/**
 * By default the request stood at epoch 1, sequence 4, and the relay's head is 5; `page` overrides
 * these page fields.
 */
function map(items: unknown[], page: object = {}, requested = { epoch: 1, seq: 4 }) {
  return mapInboundPage({ page: { epoch: 1, items, head: 5, ...page }, requested, remote, nowMs: NOW });
}

test.each([
  ['nothing at all', null],
  ['a kind of tomorrow', { relaySeq: 5, id: 'm', kind: 'hologram' }],
  ['no id', { relaySeq: 5, kind: 'text', body: 'Hello' }],
  ['a receipt for nothing', { relaySeq: 5, id: 'r', kind: 'receipt', receipt: { event: 'picked_up' } }],
])('an envelope with %s is passed over', (_what, item) => {
  const { batch, skipped } = map([item]);
  expect(skipped).toHaveLength(1);
  // A skipped item with a number still moves the cursor to 5, so it is not fetched again; null has
  // no number and leaves it at 4.
  expect(batch).toMatchObject({ messages: [], receipts: [], nextCursor: `bridge:v1:1:${item ? 5 : 4}` });
});

test('a report keeps only a link that opens a page', () => {
  const report = (prUrl: string) => ({
    relaySeq: 5,
    id: prUrl,
    kind: 'delivery_report',
    delivery: { prUrl, summary: 'Two berths moved' },
  });
  const good = 'https://code.example/pull/1';
  // The second link has a scheme other than a web page's, so its report becomes plain text made of
  // the summary.
  const { batch } = map([report(good), report('javascript://code.example/%0aalert(1)')]);
  expect(batch.messages).toMatchObject([
    { kind: 'delivery_report', body: '', delivery: { prUrl: good } },
    { kind: 'text', body: 'Two berths moved' },
  ]);
  expect(batch.messages[1]).not.toHaveProperty('delivery');
});

test('a number that the relay would not take back moves nothing', () => {
  const { batch } = map([{ relaySeq: Number.MAX_SAFE_INTEGER, id: 'm', kind: 'text', body: 'a' }]);
  expect(batch).toMatchObject({ messages: [{ body: 'a' }], nextCursor: 'bridge:v1:1:4' });
});

test('more is waiting only while pages move on', () => {
  // Head 9 is beyond 4, but an empty page leaves the cursor in place, and asking again could go on
  // without end.
  expect(map([], { head: 9 }).batch.hasMore).toBe(false);
  expect(map([{ relaySeq: 5, id: 'm', kind: 'text', body: 'a' }], { head: 9 }).batch.hasMore).toBe(true);
  expect(map([], { epoch: 2, head: 9 }).batch).toMatchObject({ nextCursor: 'bridge:v1:2:0' });
});
