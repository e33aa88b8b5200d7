/*
 * Runs the persistent agent store against a migrated database and checks what it returns, what it
 * stores and which events it sends out. The agents helper builds a store with a settable clock,
 * counted ids and a list of heard events; its helpers then bring an agent to the point where a
 * test begins. From there the tests follow connections through creation, swap, repair and
 * disconnection, messages through claiming, settling and reconciling, and inbound pages through
 * their effects. Order matters within a test, since each step builds on the stored state, and time
 * stands still until the test moves the clock. The last two tests cover text cleaning and row
 * parsing without a store.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { CapabilityDescriptor, ConnectorKind } from '../../../../shared/types/persistentAgents';
import { migratedDatabase } from '../../../../test/builders';
import {
  PERSISTENT_AGENTS_CHANNEL,
  persistentAgentEvents,
  persistentAgentThreadChannel,
} from '../rpc/events';
import type { InboundBatch, InboundMessage } from './connector';
import { sanitizeInboundBody } from './foreignText';
import { parseCapabilities, parseVerifyFacts } from './rows';
import { PersistentAgentStore } from './store';

/**
 * Two-way messaging makes a round trip something this connection may be seen to do. One test later
 * swaps in an inbound-only variant to take that away.
 */
const DESCRIPTOR: CapabilityDescriptor = {
  messaging: 'two-way',
  inbound: ['agent-initiated'],
  activityStream: true,
  usage: false,
  control: ['interrupt'],
  taskBriefs: 'message',
  deliveries: 'agent-reported',
  attachments: false,
};
const NOON = Date.parse('2027-01-01T12:00:00.000Z');
/**
 * Gives the text form in which the store writes times, so expected columns can be compared
 * directly: at(5) is 12:05 on the same day, and at(24 * HOUR) is noon of the next.
 */
const at = (minutes: number) => new Date(NOON + minutes * 60_000).toISOString();
const HOUR = 60;

/** The store on a clock that the test sets, in minutes after noon. */
function agents() {
  const db = migratedDatabase();
  const clock = { minutes: 0 };
  let ids = 0;
  // Reads the clock at each call, so setting clock.minutes takes effect in a store that already
  // exists.
  const now = () => new Date(at(clock.minutes));
  const store = new PersistentAgentStore({ db, now, newId: () => `id${++ids}` });
  const heard: unknown[] = [];
  // The emitter belongs to the imported module and outlives a test. Without the removal at the
  // end, listeners of earlier tests would pile up on it.
  const hear = (channel: string) => {
    const listener = (event: unknown) => void heard.push(event);
    persistentAgentEvents.on(channel, listener);
    onTestFinished(() => void persistentAgentEvents.off(channel, listener));
  };
  hear(PERSISTENT_AGENTS_CHANNEL);

  // The kind serves as connector id as well, which is why the tests can ask for the bridge
  // connector by that name.
  const way = (kind: ConnectorKind = 'bridge', credentialId: string | null = null) => ({
    kind,
    connectorId: kind,
    connectorVersion: 1,
    transport: null,
    credentialId,
    descriptor: DESCRIPTOR,
  });
  // What a connector reports once the other side is set up. Relay epoch 1 and the client name duet
  // are the starting values that the repair test compares against.
  const outcome = (remoteId: string) => ({
    remoteId,
    remote: { client: 'duet' },
    transport: 'relay-http',
    inboundCursor: null,
    relayEpoch: 1,
    pairing: null,
    facts: [],
  });
  // Leaves the connection half made, for nothing has been reported from the other side yet. Use
  // connected for one that is complete.
  const add = (displayName = 'Kim', connection = way()) =>
    store.createAgent({ agent: { displayName, vendor: 'other' }, connection });
  /** An agent whose connection stands on both sides. */
  const connected = async (kind?: ConnectorKind, credentialId?: string) => {
    const { agentId, connectionId } = await add('Kim', way(kind, credentialId));
    await store.completeConnectionCreate(connectionId, outcome(`remote-${connectionId}`));
    // The thread channel is named after the agent, so it can be joined no earlier than here.
    hear(persistentAgentThreadChannel(agentId));
    // Empties the array in place, because the listeners hold on to this very array. What was heard
    // while the agent was set up then does not count in the test.
    heard.length = 0;
    return { agentId, connectionId };
  };
  const say = async (agentId: string, body = 'Hello') =>
    (await store.enqueueOutbound(agentId, { kind: 'text', body, links: [] })).messageId;
  // Reads the table directly, so the assertions see the stored columns and not what a store method
  // makes of them.
  const message = (id: string) => {
    const row = db.prepare('SELECT * FROM persistent_agent_messages WHERE id = ?').get(id);
    return row as Record<string, unknown>;
  };
  return { db, store, clock, now, heard, way, outcome, add, connected, say, message };
}

/**
 * A page without any news; a test names just the part it is about.
 */
const page = (given: Partial<InboundBatch> = {}): InboundBatch => ({
  messages: [],
  receipts: [],
  activity: [],
  observed: [],
  nextCursor: null,
  hasMore: false,
  ...given,
});

/**
 * The remote event id is what tells messages apart: the same id delivered twice is stored once.
 */
const answer = (remoteEventId: string, given: Partial<InboundMessage> = {}): InboundMessage => ({
  remoteEventId,
  author: 'agent',
  kind: 'text',
  body: 'Hi',
  links: [],
  remoteCreatedAt: at(0),
  ...given,
});

test('each agent has a handle of its own, made from its name', async () => {
  const { store, add } = agents();
  const long = "Zoë's Agent for the Harbour Ferries";
  // The handle ends at 32 characters, here in the middle of the last word. Accents are folded, and
  // other characters turn into hyphens.
  expect((await add(long)).handle).toBe('zoe-s-agent-for-the-harbour-ferr');
  // The number has to fit within the same 32 characters, so the base gives way: 30 characters are
  // kept and -2 fills the rest.
  expect((await add(long)).handle).toBe('zoe-s-agent-for-the-harbour-fe-2');
  // A name that leaves no usable characters falls back to agent, which is numbered like any other
  // handle.
  expect([(await add('狐')).handle, (await add('狐')).handle]).toEqual(['agent', 'agent-2']);
  // A handle that the caller chooses is taken literally. It is neither cleaned nor numbered, so a
  // bad or used one is refused, unlike one derived from the name.
  const named = (handle: string) =>
    store.createAgent({ agent: { displayName: 'X', vendor: 'other', handle }, connection: agents().way() });
  await expect(named('Bad_Handle')).rejects.toMatchObject({
    name: 'InvalidAgentInputError',
    field: 'handle',
  });
  await expect(named('agent')).rejects.toMatchObject({ name: 'HandleTakenError', handle: 'agent' });
});

test('a connection that never came to be leaves no trace, unless somebody has written over it', async () => {
  const { store, add, connected, way, say } = agents();
  const first = await add();
  // The agent was made together with this connection and has nothing else, so it goes as well.
  expect(await store.abortConnectionCreate(first.connectionId, 'offline')).toEqual({ agentDeleted: true });
  expect(store.getAgentRow(first.agentId)).toBeUndefined();

  const { agentId, connectionId } = await connected();
  await say(agentId);
  const target = await store.createPendingConnection(agentId, way());
  // One swap at a time: while a target is pending, a second one is refused.
  await expect(store.createPendingConnection(agentId, way())).rejects.toMatchObject({
    name: 'SwapInProgressError',
  });
  expect(await store.abortConnectionCreate(target.connectionId, 'offline')).toEqual({ agentDeleted: false });
  expect(store.getConnectionRow(target.connectionId)).toBeUndefined();
  // The row of the target is gone, so the reason is kept on the connection that remains current.
  expect(store.getConnectionRow(connectionId)).toMatchObject({ swap_error: 'offline', is_current: 1 });
});

test('what was given up while it was being made is revoked on the other side', async () => {
  const { store, connected, way, outcome, now, heard } = agents();
  const { agentId } = await connected();
  const { connectionId: target } = await store.createPendingConnection(agentId, way());
  // The swap is given up just when it stands in one of these states. Here it is still connecting,
  // as the creation has not been completed.
  const cancel = { revokeNew: true, fromStates: ['connecting', 'awaiting_verify'] as const };
  expect(await store.failSwap(target, 'Switch cancelled', cancel)).toBe(true);
  // The answer of the other side arrives after the cancellation. It has to be recorded all the
  // same, since without the remote id nobody could revoke what now exists there; the row becomes
  // due for revoking at once.
  await store.completeConnectionCreate(target, outcome('late'));
  expect(store.listRevokeDue(now()).map(({ id }) => id)).toEqual([target]);
  await expect(store.completeConnectionCreate(target, outcome('again'))).rejects.toMatchObject({
    name: 'ConnectionNotFoundError',
  });
  heard.length = 0;
  // A transition names the state it starts from. If the row is in another one, the call returns
  // false, changes nothing and sends no event.
  expect(await store.markSwapState(target, 'awaiting_verify', 'fencing')).toBe(false);
  expect(heard).toEqual([]);

  // With countAttempt false the failure leaves the counter at 0. The next one counts, which makes
  // 1, and its null for the next time means that no further try follows.
  await store.recordRemoteRevoke(target, { ok: false, error: 'x', nextAt: at(1), countAttempt: false });
  await store.recordRemoteRevoke(target, { ok: false, error: 'x', nextAt: null });
  const given = { remote_revoke_state: 'gave_up', remote_revoke_attempts: 1 };
  expect(store.getConnectionRow(target)).toMatchObject(given);
  await store.recordRemoteRevoke(target, { ok: true });
  // Done is final: a failure that is reported late does not reopen the revocation.
  await store.recordRemoteRevoke(target, { ok: false, error: 'late', nextAt: at(9) });
  expect(store.getConnectionRow(target)?.remote_revoke_state).toBe('done');
});

test('an agent moves with its thread and what waits, and what is on its way stays behind', async () => {
  const { store, connected, way, outcome, say, now, message } = agents();
  const { agentId, connectionId: old } = await connected();
  const [sending, late, waiting] = [await say(agentId), await say(agentId), await say(agentId)];
  // Two claims take the two oldest messages and leave the third queued. A message in flight does
  // not hold up the next claim.
  await store.claimOutbound(agentId, now());
  await store.claimOutbound(agentId, now());
  const { connectionId: target } = await store.createPendingConnection(agentId, way());
  await store.completeConnectionCreate(target, outcome('new'));
  await store.markSwapState(target, 'awaiting_verify', 'fencing');
  // From here on the old connection takes no message back into its queue, which the settling below
  // relies on.
  expect(await store.fenceSwap(target)).toBe(true);

  // Not back into the queue: it may go out over the new connection a second time.
  const retry = { state: 'queued', nextAttemptAt: at(1), error: 'busy' } as const;
  await store.settleOutbound(agentId, late, retry);
  expect(message(late)).toMatchObject({ send_state: 'ambiguous', connection_id: old });
  // One and not two: late has already become ambiguous by its settling, so sending is the last one
  // in flight.
  expect(await store.demoteInFlightToAmbiguous(old)).toBe(1);
  const receipt = { state: 'on_bridge', acceptedAt: at(0) } as const;
  const nextAt = (attempts: number) => at(attempts);
  // The old side is asked what became of both. A message found there is settled on that
  // connection; one not found may be queued again and can move.
  await store.applyReconcile(
    old,
    [
      { messageId: sending, outcome: 'found', receipt },
      { messageId: late, outcome: 'not_found' },
    ],
    nextAt,
  );
  // The states have to be passed in this order, because each call states where it starts and
  // activation comes last.
  await store.markSwapState(target, 'reconciling', 'revoking_remote');
  await store.markSwapState(target, 'revoking_remote', 'activating');
  expect(await store.activateSwap(target, { from: 'the old one', to: 'Bridge' })).toBe(true);
  // Activation works once. A repeated call finds the swap finished and returns false, so a retry
  // does not move anything a second time.
  expect(await store.activateSwap(target, { from: 'the old one', to: 'Bridge' })).toBe(false);

  expect(store.getCurrentConnection(agentId)?.id).toBe(target);
  expect(store.getConnectionRow(old)).toMatchObject({ state: 'revoked', replaced_at: at(0) });
  // The found message keeps the connection that delivered it. The one not found and the one that
  // was never claimed go to the new connection.
  expect([sending, late, waiting].map((id) => message(id).connection_id)).toEqual([old, target, target]);
  // Rows come oldest first, so the last one is the system note that the activation added to the
  // thread.
  const { rows } = store.getThreadPage(agentId, null, 9);
  expect(rows.at(-1)).toMatchObject({ direction: 'local', kind: 'system', body: /Bridge.*the old one/ });
});

test('an agent does not move to a connection that is gone', async () => {
  const { store, connected, way, outcome } = agents();
  const { agentId, connectionId } = await connected();
  const { connectionId: target } = await store.createPendingConnection(agentId, way());
  await store.completeConnectionCreate(target, outcome('new'));
  // The target is revoked before the swap is through. That ends the swap, with the reason kept on
  // the target itself, and the agent stays where it was.
  await store.setConnectionState(target, { state: 'revoked', lastError: 'Deleted there.' });
  expect(store.getSwapTarget(agentId)).toBeUndefined();
  expect(store.getConnectionRow(target)).toMatchObject({ state: 'revoked', swap_error: 'Deleted there.' });
  expect(store.getCurrentConnection(agentId)).toMatchObject({ id: connectionId, state: 'pending' });
  // A revoked connection does not come back to life, whatever is reported about it later.
  await store.setConnectionState(target, { state: 'verified' });
  expect(store.getConnectionRow(target)?.state).toBe('revoked');
});

test('a disconnected agent can be put away, and takes no messages', async () => {
  const { store, connected, say, now } = agents();
  const { agentId, connectionId } = await connected();
  await expect(store.archiveAgent(agentId)).rejects.toThrow('Disconnect this agent before archiving it.');
  const waiting = await say(agentId);
  // No credential is attached, hence the null id, and there is no last reference to report.
  expect(await store.disconnectAgent(agentId)).toEqual({
    connectionId,
    credentialId: null,
    lastReference: false,
  });
  // Disconnecting here does not revoke there; it puts the connection on the list of those still to
  // be revoked.
  expect(store.listRevokeDue(now())).toHaveLength(1);
  await expect(say(agentId)).rejects.toMatchObject({ name: 'AgentNotSendableError', reason: 'revoked' });
  // The waiting message stays in the thread but is no longer handed out, and the agent drops out
  // of the list of those with something due.
  expect(await store.claimOutbound(agentId, now())).toBeNull();
  expect(store.listAgentsWithDueOutbound(now())).toEqual([]);
  await store.archiveAgent(agentId);
  // The connection is still revoked, yet the reason is now archived, so that check takes
  // precedence.
  await expect(say(agentId)).rejects.toMatchObject({ reason: 'archived' });
  expect(store.getThreadPage(agentId, null, 5).rows.map(({ id }) => id)).toEqual([waiting]);
  expect(store.listAgentsWithConnections(false).agents).toEqual([]);
});

test('a message arrives once, also when the application ends while it is being sent', async () => {
  const { store, connected, say, now, clock, message } = agents();
  const { agentId, connectionId } = await connected();
  const [first, second] = [await say(agentId, 'one'), await say(agentId, 'two')];
  // The list limits the claim to certain connections. With a foreign id nothing is claimed, and
  // the message stays queued.
  expect(await store.claimOutbound(agentId, now(), ['another'])).toBeNull();
  const claimed = await store.claimOutbound(agentId, now(), [connectionId]);
  expect(claimed).toMatchObject({
    id: first,
    send_state: 'in_flight',
    send_attempts: 1,
    claim_generation: 1,
  });

  // Stands for a restart: nobody knows whether the message in flight went out, so it is neither
  // sent again nor given up until the other side has been asked.
  expect(await store.requeueInFlightAsAmbiguous()).toBe(1);
  expect(await store.claimOutbound(agentId, now())).toBeNull(); // nothing overtakes it
  // Unknown keeps the message ambiguous and sets the time of the next question; not_found puts it
  // back in the queue. With five minutes for each attempt, the first unknown answer leads to
  // at(5).
  const ask = (outcome: 'unknown' | 'not_found') =>
    store.applyReconcile(connectionId, [{ messageId: first, outcome }], (attempts) => at(attempts * 5));
  await ask('unknown');
  // With a time, the list holds just what is due by then, and at(5) is still ahead. With null it
  // holds all that is ambiguous.
  expect(store.listAmbiguous(connectionId, now(), 9)).toEqual([]);
  expect(store.listAmbiguous(connectionId, null, 9)).toMatchObject([{ id: first, next_attempt_at: at(5) }]);
  clock.minutes = 5;
  await ask('not_found');
  expect(await store.claimOutbound(agentId, now())).toMatchObject({ id: first });

  // The second claim raised the counter to 2; takesBackAttempt brings it down to 1, so a pause
  // does not use up an attempt.
  const later = { state: 'queued', nextAttemptAt: at(9), error: 'paused', takesBackAttempt: true } as const;
  await store.settleOutbound(agentId, first, later);
  expect(message(first)).toMatchObject({ send_state: 'queued', send_attempts: 1, next_attempt_at: at(9) });
  // A message that waits for a later time lets the next one pass, whereas an ambiguous one held
  // the queue above.
  expect(await store.claimOutbound(agentId, now())).toMatchObject({ id: second });
  await store.settleOutbound(agentId, second, { state: 'on_bridge', acceptedAt: at(5) });
  // The message has already been accepted, so a late failure changes neither its state nor its
  // error.
  await store.settleOutbound(agentId, second, { state: 'failed', error: 'late' });
  expect(message(second)).toMatchObject({ send_state: 'on_bridge', sent_at: at(5), last_error: null });
});

test('a page counts once, and one without news changes nothing', async () => {
  const { store, connected, heard } = agents();
  const { agentId, connectionId } = await connected();
  // 27 links go in: one with another scheme, one of more than 3000 characters and 25 ordinary
  // ones. No more than 20 are stored.
  const links = [
    'ftp://x',
    `https://x/${'y'.repeat(3000)}`,
    ...Array.from({ length: 25 }, (_, i) => `https://x/${i}`),
  ];
  const news = page({ messages: [answer('e1', { links })], nextCursor: 'c1' });
  const { insertedMessageIds } = await store.applyInboundBatch(connectionId, news);
  expect(insertedMessageIds).toHaveLength(1);
  expect(heard).toEqual([
    { kind: 'connection', agentId },
    { agentId, kind: 'messages', messageIds: insertedMessageIds },
    { kind: 'unread', agentId },
  ]);
  const { rows } = store.getThreadPage(agentId, null, 5);
  expect(JSON.parse(rows[0]!.links_json!)).toHaveLength(20);

  heard.length = 0;
  // The same page again: e1 is known and the cursor has not moved, so nothing is inserted and no
  // event goes out.
  expect(await store.applyInboundBatch(connectionId, news)).toMatchObject({ insertedMessageIds: [] });
  expect(heard).toEqual([]);
  // An id that is not in the thread marks nothing as read. Without an id the whole thread is read.
  expect(await store.markThreadRead(agentId, 'ghost')).toEqual({ unread: 1 });
  expect(await store.markThreadRead(agentId)).toEqual({ unread: 0 });
  expect(heard).toHaveLength(2);
  // There was nothing left to mark, so the count of events stays at two.
  expect(await store.markThreadRead(agentId)).toEqual({ unread: 0 });
  expect(heard).toHaveLength(2);
});

test('an agent is verified once it has answered a message', async () => {
  const { store, connected, say, now, clock } = agents();
  const { agentId, connectionId } = await connected('native');
  const hearing = (id: string) => store.applyInboundBatch(connectionId, page({ messages: [answer(id)] }));
  // The agent spoke first, so this message answers nothing and proves no round trip.
  expect(await hearing('e1')).toMatchObject({ becameVerified: false });
  const id = await say(agentId);
  await store.claimOutbound(agentId, now());
  await store.settleOutbound(agentId, id, { state: 'sent', acceptedAt: at(0) });
  // Each message arrives at a minute of its own, so the stored time shows which of them verified
  // the connection: the second, at minute 1. The third does not overwrite it.
  clock.minutes = 1;
  expect(await hearing('e2')).toMatchObject({ becameVerified: true });
  clock.minutes = 2;
  expect(await hearing('e3')).toMatchObject({ becameVerified: false });
  const row = store.getConnectionRow(connectionId)!;
  expect(row).toMatchObject({ state: 'verified', verified_at: at(1) });
  expect(parseCapabilities(row.capabilities_json).observed).toEqual({ 'round-trip': at(1) });

  await store.refreshDescriptor(connectionId, { ...DESCRIPTOR, messaging: 'inbound-only' }, 1);
  expect(store.getConnectionRow(connectionId)?.connector_version).toBe(1);
  // The higher connector version brings in the new descriptor. It no longer declares two-way
  // messaging, so the observed round trip is dropped by the rule in isFlagDeclared.
  await store.refreshDescriptor(connectionId, { ...DESCRIPTOR, messaging: 'inbound-only' }, 2);
  expect(parseCapabilities(store.getConnectionRow(connectionId)!.capabilities_json).observed).toEqual({});
});

test('a page from before the agent was let in anew brings only its messages', async () => {
  const { store, connected } = agents();
  const { connectionId } = await connected();
  const pairing = { kind: 'bridge', connectionId, transport: 'relay-http' } as never;
  // Letting the agent in anew raises the epoch from 1 to 2 and sets a new cursor. Pages fetched
  // under epoch 1 are outdated from now on.
  await store.applyRepair(connectionId, { pairing, relayEpoch: 2, inboundCursor: 'new' });
  const old = page({
    messages: [answer('e1')],
    observed: ['round-trip'],
    remotePatch: { client: 'old' },
    nextCursor: 'old',
    cursorEpoch: 1,
  });
  const apply = (expectedRelayEpoch: number | null) =>
    store.applyInboundBatch(connectionId, old, { expectedRelayEpoch });
  // The page expects epoch 1 and the row holds 2, so it is fenced: its message is stored, while
  // the observed flag, the patch and the cursor are ignored.
  const applied = await apply(1);
  expect(applied).toMatchObject({ fenced: true, becameVerified: false });
  expect(applied.insertedMessageIds).toHaveLength(1);
  expect(await apply(null)).toMatchObject({ fenced: true }); // that of the very first page
  const row = store.getConnectionRow(connectionId)!;
  // Had the old cursor been taken over, reading would go on from a position that belongs to the
  // earlier pairing.
  expect(row).toMatchObject({ state: 'pending', relay_epoch: 2, inbound_cursor: 'new' });
  expect(store.toHandle(row)?.remote).toMatchObject({ client: 'duet' });
});

test('receipts prove that a doubtful message has arrived, and the first pick-up counts', async () => {
  const { store, connected, say, now, message } = agents();
  const { agentId, connectionId } = await connected();
  const other = await connected();
  const [mine, foreign] = [await say(agentId), await say(other.agentId)];
  await store.claimOutbound(agentId, now());
  // The message of this agent is now ambiguous, while that of the other agent is still queued.
  await store.requeueInFlightAsAmbiguous();
  const receipt = (localMessageId: string, event: 'picked_up' | 'declined', minutes: number) =>
    store.applyInboundBatch(
      connectionId,
      page({ receipts: [{ localMessageId, remoteEventId: null, event, at: at(minutes) }] }),
    );
  // A pick-up proves the arrival, so the message leaves the ambiguous state and takes the time of
  // the receipt as its sending time. The second pick-up, at minute 5, does not move the first.
  await receipt(mine, 'picked_up', 1);
  await receipt(mine, 'picked_up', 5);
  // The latest answer replaces the acknowledgement, but the time of the pick-up stays.
  await receipt(mine, 'declined', 6);
  // A receipt counts just for messages of the connection it came through, so it cannot touch the
  // queue of another agent.
  await receipt(foreign, 'picked_up', 1);
  const known = { send_state: 'on_bridge', sent_at: at(1), picked_up_at: at(1), remote_ack: 'declined' };
  expect(message(mine)).toMatchObject(known);
  expect(message(foreign)).toMatchObject({ send_state: 'queued', picked_up_at: null });
});

test('an agent of which nobody hears for a day reads as stale until it is back', async () => {
  const { store, connected, clock, now } = agents();
  const { connectionId } = await connected();
  const tomorrow = at(24 * HOUR); // by a clock that is wrong
  // A sighting in the future is held to the present, which is minute 0. Otherwise the agent would
  // not be stale until a day after the wrong time.
  await store.applyInboundBatch(connectionId, page({ observed: ['round-trip'], lastSeenAt: tomorrow }));
  clock.minutes = 24 * HOUR;
  // Exactly 24 hours are still within the limit; one minute more is beyond it.
  expect(await store.markStale(now())).toEqual([]);
  clock.minutes += 1;
  expect(await store.markStale(now())).toEqual([connectionId]);
  await store.applyInboundBatch(connectionId, page({ lastSeenAt: NOON }));
  expect(store.getConnectionRow(connectionId)?.state).toBe('stale');
  await store.applyInboundBatch(connectionId, page({ lastSeenAt: at(clock.minutes) }));
  // The connection returns to verified and keeps its first verification time, so being stale does
  // not undo the proof.
  expect(store.getConnectionRow(connectionId)).toMatchObject({ state: 'verified', verified_at: at(0) });
});

test('a key can be replaced under its agents, and not forgotten without asking', async () => {
  const { store, connected } = agents();
  const cipher = Buffer.from('cipher');
  const key = { vendor: 'anthropic', label: 'Work', cipher, fingerprint: '…abc' } as const;
  const { id } = await store.insertCredential(key);
  const { agentId, connectionId } = await connected('native', id);
  expect(store.toHandle(store.getConnectionRow(connectionId)!)?.credential).toEqual({ id, version: 1 });
  // The refusal marks the connection and, through credentialStateIfAuth, also the key behind it. A
  // connection in this state is left out of the pump targets.
  const refused = { state: 'auth_failed', errorKind: 'auth', credentialStateIfAuth: 'auth_failed' } as const;
  await store.setConnectionState(connectionId, refused);
  expect([store.getCredentialRow(id)?.state, store.listPumpTargets()]).toEqual(['auth_failed', []]);

  const rotated = { version: 2, reopenedConnectionIds: [connectionId] };
  // Replacing the key raises its version and reopens the connections it had failed for. They are
  // due for a retry at once, hence at(0).
  expect(await store.rotateCredential(id, cipher, '…def')).toEqual(rotated);
  expect(store.listPumpTargets()).toMatchObject([{ id: connectionId, auth_retry_at: at(0) }]);
  // Even an empty page shows that the new key is accepted, which clears the error. The state is
  // pending because the agent has not been verified yet.
  await store.applyInboundBatch(connectionId, page());
  expect(store.getConnectionRow(connectionId)).toMatchObject({ state: 'pending', error_kind: null });

  const referencedBy = [{ agentId, displayName: 'Kim', connectionId }];
  // Without force the call changes nothing and lists who still uses the key, so that somebody can
  // decide.
  expect(await store.forgetCredential(id, false)).toEqual({ forgotten: false, referencedBy });
  expect(await store.forgetCredential(id, true)).toEqual({ forgotten: true });
  // Forced, it takes the key from its connection, and the error kind tells this apart from a key
  // that was refused.
  const without = { state: 'auth_failed', error_kind: 'credential_forgotten', credential_id: null };
  expect(store.getConnectionRow(connectionId)).toMatchObject(without);
  await expect(store.forgetCredential(id, true)).rejects.toMatchObject({ name: 'CredentialNotFoundError' });
});

test('one probe at a time asks an agent whether it is there', async () => {
  const { store, connected, clock } = agents();
  const { connectionId } = await connected();
  const verify = () => store.applyVerifyOutcome(connectionId, { probe: { body: 'There?' } });
  expect(await verify()).toEqual({ probeQueued: true });
  clock.minutes = 9;
  // After 9 minutes the first probe still waits and blocks another one; after 11 it has become old
  // enough for a new one to be queued.
  expect([await verify(), store.hasQueuedProbe(connectionId)]).toEqual([{ probeQueued: false }, true]);
  clock.minutes = 11;
  expect(await verify()).toEqual({ probeQueued: true });
});

test('a connector looks after its living connections, and lists show the rest', async () => {
  const { store, add, connected, way, outcome } = agents();
  const { agentId, connectionId } = await connected();
  const { connectionId: target } = await store.createPendingConnection(agentId, way());
  await store.completeConnectionCreate(target, outcome('new'));
  await add('Not there yet');
  await connected('native');
  const gone = await connected();
  await store.disconnectAgent(gone.agentId);
  // Both ends of a running swap are listed. Left out are the connection that was not completed,
  // the native one and the one that was disconnected.
  expect(store.listHandleRows('bridge').map(({ id }) => id)).toEqual([connectionId, target]);
  const { connections } = store.listAgentsWithConnections(false);
  expect(connections.get(agentId)).toMatchObject({ current: { id: connectionId }, swap: { id: target } });
  // Until it is revoked there, its mailbox may still hold something.
  expect(store.listPumpTargets().map(({ id }) => id)).toContain(gone.connectionId);
});

test('a thread is read from its end, page by page', async () => {
  const { store, connected, say } = agents();
  const { agentId } = await connected();
  const ids = [await say(agentId), await say(agentId), await say(agentId)];
  const read = (before: string | null) => {
    const { rows, hasMore } = store.getThreadPage(agentId, before, 2);
    return { ids: rows.map(({ id }) => id), hasMore };
  };
  // Three messages at two a page: the newest two come first, in reading order, with more before
  // them. Asking before the second leaves one. An unknown id gives an empty page, not the end of
  // the thread.
  expect(read(null)).toEqual({ ids: ids.slice(1), hasMore: true });
  expect(read(ids[1]!)).toEqual({ ids: ids.slice(0, 1), hasMore: false });
  expect(read('ghost')).toEqual({ ids: [], hasMore: false });
});

test('foreign texts lose what does not show, and what is too long', () => {
  // Control characters and the marks that change the direction of text are removed; line break and
  // tab stay.
  expect(sanitizeInboundBody('a\0b\x07c\x7f\n\t\u202ed\u2066')).toBe('abc\n\td');
  // Each é takes two bytes, so this is 71,681 bytes but just 35,841 characters, and a limit
  // counted in characters would let it pass. The leading x puts every é at an odd offset, so a cut
  // at an even byte would split one; the pattern below allows no broken character.
  const cut = sanitizeInboundBody(`x${'é'.repeat(35 * 1024)}`);
  expect(Buffer.byteLength(cut)).toBeLessThanOrEqual(65_536);
  expect(cut).toMatch(/^xé+\n\[truncated]$/);
  expect(sanitizeInboundBody(7)).toBe('');
});

test('what no release has written reads as nothing', () => {
  expect(parseCapabilities('{}', DESCRIPTOR)).toEqual({
    descriptor: DESCRIPTOR,
    descriptorVersion: 0,
    observed: {},
  });
  // One good entry, one unknown flag and one with a number for its time: the bad ones go without
  // taking the good one or the version with them.
  const observed = { control: at(0), unknown: at(0), usage: 5 };
  const stored = JSON.stringify({ descriptor: DESCRIPTOR, descriptorVersion: 3, observed });
  expect(parseCapabilities(stored)).toMatchObject({ descriptorVersion: 3, observed: { control: at(0) } });
  const fact = { key: 'k', label: 'l', at: null, status: 'done' };
  expect(parseVerifyFacts(JSON.stringify([fact, { ...fact, status: 'skipped' }]))).toEqual([fact]);
  expect(parseVerifyFacts('{}')).toEqual([]);
});
