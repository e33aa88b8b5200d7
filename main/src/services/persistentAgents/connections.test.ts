/*
 * Drives the service for outside agents from end to end, with scripted connectors in the place of
 * the remote side. A test connects an agent, replaces connector methods to provoke a failure, lets
 * time go by with `pass` and then compares what the service, the thread and the connector's
 * records show. Since background work advances with `pass`, the order of `say`, `pass` and the
 * expectations is part of each scenario. One table calls `judgeRevoke` directly, to pin down the
 * retry times.
 */
import { expect, test, vi } from 'vitest';
import { outsideAgents, SECRET_KEY, withKey } from '../../../../test/builders/outsideAgents';
import { scriptedConnector } from '../../../../test/stand-ins/scriptedConnector';
import { ConnectorError, type ConnectorErrorKind } from '../../orchestrator/persistentAgents';
import type { PersistentAgentsFacade } from '../../orchestrator/rpc/contracts/persistentAgents';
import { PERSISTENT_AGENTS_KILL_SWITCH_ENV } from './agentSwitches';
import { judgeRevoke } from './remoteRevokes';

/**
 * In seconds, the unit that `pass` and `after` count in.
 */
const HOUR = 3_600;
/**
 * Built anew for each test, because tests replace its methods and read what it has recorded.
 */
const bridge = () =>
  scriptedConnector({ id: 'bridge', kind: 'bridge', transports: ['relay-http'], displayName: 'Relay' });
/**
 * Has to agree with `bridge()` in kind, id and transport, or `prepare` refuses the connection.
 */
const overBridge = { kind: 'bridge', connectorId: 'bridge', transport: 'relay-http' } as const;
const offline = async () => {
  throw new ConnectorError('retryable', 'offline');
};
/**
 * The first agent is enough, as the tests that use this connect a single one. Archived agents are
 * included so that none is overlooked.
 */
const only = (service: Pick<PersistentAgentsFacade, 'listAgents'>) =>
  service.listAgents({ includeArchived: true })[0]!;

test('a connection that could not be made leaves no agent behind', async () => {
  const { connector, connect, service, db } = outsideAgents();
  const { connect: make } = connector;
  // Kept so that the second half of the test can get past the remote step and fail at the next
  // one.
  connector.connect = offline;
  await expect(connect()).rejects.toMatchObject({ kind: 'retryable' });
  connector.connect = make;
  const rollbackConnect = vi.fn(async () => undefined);
  connector.rollbackConnect = rollbackConnect;
  // Lets the row be inserted but refuses the update that records the remote side. The remote
  // connect thus succeeds and saving its outcome fails, which is the path that calls
  // `rollbackConnect`.
  db.prepare(`CREATE TRIGGER full BEFORE UPDATE OF remote_id ON persistent_agent_connections
    BEGIN SELECT raise(ABORT, 'full'); END`).run();
  // The database's own message has to reach the caller, not something from the cleanup that
  // follows it.
  await expect(connect()).rejects.toThrow('full');
  expect(rollbackConnect).toHaveBeenCalledOnce();
  // Speaks for both failures above: neither the refused remote call nor the failed save may leave
  // an agent.
  expect(service.listAgents({ includeArchived: true })).toEqual([]);
  // Empty, one character over 80, and broken over two lines. The trigger is still in place, so an
  // error that names the field shows that the name is refused before anything is saved.
  for (const displayName of ['', 'x'.repeat(81), 'two\nlines']) {
    await expect(connect(displayName)).rejects.toMatchObject({ field: 'displayName' });
  }
});

test('what lets an agent in is in one answer alone, and the agent is asked to answer', async () => {
  const relay = bridge();
  const { service, thread, pass, db, logger, context } = outsideAgents({ connectors: [relay] });
  const agent = { displayName: ' Kim ', vendor: 'other' } as const;
  const { agentId, connectionId, pairing } = await service.connect({ agent, connection: overBridge });
  expect(pairing).toMatchObject({ oneTimeToken: 'token-bridge-1', instructionBrief: 'Use token-bridge-1.' });
  // The pairing can still be looked up, but the token and the brief that quotes it are blanked
  // out.
  expect(service.getPairing(connectionId)).toMatchObject({ oneTimeToken: null, instructionBrief: null });
  await pass(1);
  // Nobody has called `verify` here: connecting over "relay-http" asks the agent by itself, before
  // it has said a word.
  expect(relay.arrived).toMatchObject([{ isProbe: true }]);
  // The question alone proves nothing, so the state stays "pending" until an answer comes back.
  // The spaces around the name are gone.
  expect(only(service)).toMatchObject({ displayName: 'Kim', connection: { state: 'pending' } });
  relay.say('Yes, I am.');
  context.kick(connectionId);
  await pass(1);
  expect(only(service)).toMatchObject({ connection: { state: 'verified' }, unreadCount: 1 });
  // The probe was sent but does not show up in the thread; only the agent's answer does.
  expect(thread(agentId)).toMatchObject([{ body: 'Yes, I am.' }]);
  // About ten minutes later even the blanked pairing is no longer offered.
  await pass(600);
  expect(service.getPairing(connectionId)).toBeNull();
  // Searches the whole table and the log for the beginning that the tokens share, so a token under
  // any number would be found.
  const stored = JSON.stringify(db.prepare('SELECT * FROM persistent_agent_connections').all());
  expect(stored + logger.lines.join()).not.toContain('token-bridge');
});

test('a disconnected agent loses its access, for days if need be, and what it said before is kept', async () => {
  const { connector, connect, service, pass, thread } = outsideAgents();
  const { agentId, connectionId } = await connect();
  await pass(1);
  connector.say('Last words');
  // Put back at the end, when the remote side is to be reachable again.
  const { disconnect } = connector;
  connector.disconnect = vi.fn(offline);
  expect(await service.disconnect(agentId)).toMatchObject({ connectionId, remoteRevoke: 'pending' });
  // No time passes between these words and the disconnect, yet they must not be lost.
  expect(thread(agentId)).toMatchObject([{ body: 'Last words' }]);
  await expect(service.send({ agentId, text: 'Hello?' })).rejects.toMatchObject({ reason: 'revoked' });
  // The first repeat is due after 30 seconds, so one second earlier there is still just the call
  // made by `disconnect` itself.
  await pass(29);
  expect(connector.disconnect).toHaveBeenCalledTimes(1);
  // Brings the total to 29 + 840 = 869 seconds, by which time the first call and three repeats
  // have failed and the trouble is shown to the person.
  await pass(60 + 150 + 630);
  expect(connector.disconnect).toHaveBeenCalledTimes(4);
  expect(only(service).connection).toMatchObject({
    state: 'revoked',
    remoteRevoke: { state: 'pending', attempts: 4, lastError: 'offline', surfaced: true },
  });
  // A paused connector says nothing about this connection, so the count stays at 4 while the last
  // error changes.
  connector.disconnect = async () => {
    throw new ConnectorError('paused', 'Signed out');
  };
  await pass(HOUR + 60);
  expect(only(service).connection?.remoteRevoke).toMatchObject({ attempts: 4, lastError: 'Signed out' });
  connector.disconnect = disconnect;
  await pass(660);
  // Null means that nothing is left to revoke: the repeat after the connector's return has
  // succeeded.
  expect(only(service).connection?.remoteRevoke).toBeNull();
});

/**
 * A fixed moment, so that the expected times can be compared exactly: `after(30)` is 12:00:30 on
 * the same day.
 */
const NOON = new Date('2027-01-01T12:00:00.000Z');
const after = (seconds: number) => new Date(NOON.getTime() + seconds * 1_000).toISOString();
const failure = (kind: ConnectorErrorKind, retryAfterMs: number | null = null) =>
  new ConnectorError(kind, 'no', { retryAfterMs });

// Each row has a title, the outcome, the number of failures before it and the expected fields. The
// wait of 45,000 ms asked for by the other side wins over the usual 30 seconds. With 11 earlier
// failures the next try is six hours off, at 18:00, and with 19 there is none. Outcomes that are
// not the connection's doing leave the count alone.
test.each([
  ['the first failure', failure('retryable'), 0, { nextAt: after(30) }],
  ['a failure that names a longer wait', failure('rate_limited', 45_000), 0, { nextAt: after(45) }],
  ['the twelfth failure', failure('not_found'), 11, { nextAt: after(6 * HOUR) }],
  ['the twentieth failure', failure('retryable'), 19, { nextAt: null }],
  ['a refusal that is not about the connection', failure('upgrade_required'), 19, { countAttempt: false }],
  [
    'a connector that is gone',
    'missingConnector' as const,
    3,
    { nextAt: after(6 * HOUR), countAttempt: false },
  ],
])('when the end of an access is tried again after %s', (_, outcome, failedBefore, attempt) => {
  // Compares the listed fields only, so a row without `nextAt` makes no statement about the time.
  expect(judgeRevoke(outcome, failedBefore, NOON)).toMatchObject({ ok: false, ...attempt });
});

test('an agent moves to another connection with its thread, once it has answered there', async () => {
  const [native, relay] = [scriptedConnector(), bridge()];
  const { connect, service, pass, thread } = outsideAgents({ connectors: [native, relay] });
  const { agentId, connectionId: oldId } = await connect();
  await service.send({ agentId, text: 'Before' });
  await pass(1);
  // The old way is blocked, so what is written waits. The question over the new one must leave all the same.
  native.availability = () => ({ state: 'signed_out', message: 'Sign in first.', retryAt: null });
  // Cannot leave over the blocked connector, so it is still waiting when the move begins and has
  // to travel with the agent.
  await service.send({ agentId, text: 'Waiting' });
  const { connectionId } = await service.switchConnection({ agentId, connection: overBridge });
  // A second move is refused while the first has not ended, even to the same connector.
  await expect(service.switchConnection({ agentId, connection: overBridge })).rejects.toMatchObject({
    name: 'SwapInProgressError',
  });
  await pass(2);
  expect(relay.arrived).toMatchObject([{ isProbe: true }]);
  // Until the agent answers over the relay, the old connection remains the current one and the new
  // one is only pending.
  expect(only(service)).toMatchObject({
    connection: { id: oldId, availability: { message: 'Sign in first.' } },
    pendingSwitch: { connectionId, swapState: 'awaiting_verify' },
  });

  // This answer starts the chain that settles old messages, revokes the old access and activates
  // the new connection.
  relay.say('Here now');
  await pass(20);
  expect(only(service)).toMatchObject({
    connection: { id: connectionId, state: 'verified' },
    pendingSwitch: null,
  });
  // The question goes first and the waiting message follows after the move. "Before" is absent,
  // since it had already arrived over the old connection.
  expect(relay.arrived.map(({ body }) => body)).toEqual(['Are you there?', 'Waiting']);
  expect(native.arrived.map(({ body }) => body)).toContain('Before');
  expect(native.calls).toContain('disconnect');
  // The waiting message keeps the place where it was written, ahead of the answer. The last entry
  // is the note about the move, with the display names of both connectors.
  expect(thread(agentId).map(({ body }) => body)).toEqual([
    'Before',
    'Waiting',
    'Here now',
    'Now connected through Relay, no longer through Scripted.',
  ]);
});

test('an agent that was disconnected is back as soon as it answers', async () => {
  const [native, relay] = [scriptedConnector(), bridge()];
  const { connect, service, pass } = outsideAgents({ connectors: [native, relay] });
  const { agentId } = await connect();
  // The message may have arrived, and `reconcile` fails in the same way, so its fate can never be
  // learnt over the old connection.
  const lost = async () => {
    throw new ConnectorError('retryable', 'no answer', { maybeDelivered: true });
  };
  Object.assign(native, { send: lost, reconcile: lost });
  await service.send({ agentId, text: 'Did this arrive?' });
  await pass(1);
  await service.disconnect(agentId);
  const { connectionId } = await service.switchConnection({ agentId, connection: overBridge });
  await pass(2);
  relay.say('Here now');
  // Enough only because the old connection is revoked and `settleOldMessages` then skips its
  // rounds. Three failing rounds with two gaps of 5 seconds would take at least 10.
  await pass(6);
  expect(only(service)).toMatchObject({ connection: { id: connectionId }, pendingSwitch: null });
});

test('a message that is on its way during a move is never sent twice', async () => {
  const [native, relay] = [scriptedConnector(), bridge()];
  const { connect, service, pass, thread } = outsideAgents({ connectors: [native, relay] });
  const { agentId, connectionId: oldId } = await connect();
  const { send } = native;
  // Hands the message over and then fails after 15 seconds, as when the agent has received it but
  // its reply is lost.
  native.send = async (...given) => {
    await send(...given);
    await new Promise((resolve) => setTimeout(resolve, 15_000));
    throw new ConnectorError('retryable', 'No answer came.');
  };
  await service.send({ agentId, text: 'Once' });
  // The send is still running when the move begins, which is the case that this test is about.
  await pass(1);
  await service.switchConnection({ agentId, connection: overBridge });
  await pass(2);
  relay.say('Here now');
  // Leaves time for the send to end and for the old connection to be asked what arrived.
  await pass(60);
  // The message is settled as sent over the old connection, so the relay receives nothing but the
  // question.
  expect(thread(agentId)[0]).toMatchObject({ body: 'Once', connectionId: oldId, sendState: 'sent' });
  expect(relay.arrived.map(({ body }) => body)).toEqual(['Are you there?']);
});

test('a move goes on where a crash has cut it off, and one that was cancelled leaves nothing', async () => {
  const [native, relay] = [scriptedConnector(), bridge()];
  const first = outsideAgents({ connectors: [native, relay] });
  const { agentId, connectionId: oldId } = await first.connect();
  await first.service.switchConnection({ agentId, connection: overBridge });
  await first.service.cancelSwitch(agentId);
  // The first cancel has ended the move, so there is none left to cancel.
  await expect(first.service.cancelSwitch(agentId)).rejects.toMatchObject({ name: 'NoSwapInProgressError' });
  await first.pass(31);
  // Cancelling also ends the access that had already been made on the new side.
  expect(relay.calls).toContain('disconnect');
  expect(only(first.service)).toMatchObject({
    connection: { id: oldId },
    lastSwitchError: 'Switch cancelled',
  });

  const { connectionId } = await first.service.switchConnection({ agentId, connection: overBridge });
  await first.pass(1);
  // Never settles, so the chain is held at "revoking_remote" when the first run stops.
  native.disconnect = () => new Promise(() => {}); // the program ends meanwhile
  relay.say('Here now');
  await first.pass(10);
  first.stop();
  expect(only(first.service)).toMatchObject({ pendingSwitch: { swapState: 'revoking_remote' } });
  // Shares only the database and the connectors with the first run, so the move can go on from
  // nothing but the stored step.
  const second = outsideAgents({ connectors: [native, relay], db: first.db });
  await second.pass(1);
  // The revocation had already been recorded as begun, so the resumed chain does not wait for it
  // again and activates the new connection. What is left of the old access stays pending with the
  // retired connection.
  expect(only(second.service)).toMatchObject({
    connection: { id: connectionId },
    retiredConnections: [{ connectionId: oldId, remoteRevoke: { state: 'pending' } }],
  });
});

test('a key is stored sealed, shown by its mark alone, and kept while agents need it', async () => {
  const { connect, service, db, logger } = outsideAgents();
  const { agentId, connectionId } = await connect();
  const [key] = service.listCredentials();
  // Without `detach`, a key in use is kept and the answer names the agents that need it.
  expect(await service.forgetCredential({ id: key!.id, detach: false })).toEqual({
    forgotten: false,
    referencedBy: [{ agentId, connectionId, displayName: 'Kim' }],
  });
  // Reads every column of both tables as text, so the key would be found wherever it had been
  // written in the clear.
  const rows = ['vendor_credentials', 'persistent_agent_connections'].map((table) =>
    db.prepare<[], Record<string, unknown>>(`SELECT * FROM ${table}`).all(),
  );
  const stored = rows.flat().flatMap((row) => Object.values(row).map(String));
  expect([...stored, ...logger.lines, JSON.stringify(service.listCredentials())].join()).not.toContain(
    SECRET_KEY,
  );
  // With `detach` the key goes although an agent uses it. The connection then shows a failed
  // sign-in, not a revoked state.
  expect(await service.forgetCredential({ id: key!.id, detach: true })).toEqual({ forgotten: true });
  expect(only(service).connection).toMatchObject({ state: 'auth_failed', lastError: 'API key was removed' });
});

test('while the feature is off, everything can be read and nothing changes', async () => {
  const { connect, service, thread, connector, pass } = outsideAgents();
  const { agentId, connectionId } = await connect();
  await pass(1);
  vi.stubEnv(PERSISTENT_AGENTS_KILL_SWITCH_ENV, '1');
  // Emptied so that the later comparison covers only calls made after the switch was set.
  connector.calls.length = 0;
  // Several ids name nothing that exists. The refusal must therefore come before any lookup, or a
  // different error would appear.
  const changes = [
    service.send({ agentId, text: 'Hello' }),
    service.connect({ agent: { displayName: 'Lee', vendor: 'other' }, connection: withKey('scripted') }),
    service.switchConnection({ agentId, connection: withKey('scripted') }),
    service.cancelSwitch(agentId),
    service.verify(connectionId),
    service.repairPairing(connectionId),
    service.disconnect(agentId),
    service.archiveAgent(agentId),
    service.control(agentId, 'interrupt'),
    service.markRead(agentId),
    service.addCredential({ vendor: 'openai', label: 'Other', secret: 'x' }),
    service.rotateCredential({ id: 'x', secret: 'x' }),
    service.forgetCredential({ id: 'x', detach: true }),
  ];
  const outcomes = await Promise.allSettled(changes);
  // A change that went through would add `false` to the set, and another kind of error its own
  // name, so a single differing outcome fails the test.
  expect(new Set(outcomes.map((outcome) => 'reason' in outcome && outcome.reason.name))).toEqual(
    new Set(['PersistentAgentsDisabledError']),
  );
  expect(service.status()).toMatchObject({ enabled: true, killed: true, running: false });
  expect(service.listConnectors()).toMatchObject([{ definition: { id: 'scripted' } }]);
  expect([thread(agentId), connector.calls]).toEqual([[], []]);
  // Only "1" switches the feature off, so with "true" the same call reaches the connector again.
  vi.stubEnv(PERSISTENT_AGENTS_KILL_SWITCH_ENV, 'true');
  await service.control(agentId, 'interrupt');
  expect(connector.calls).toEqual(['control interrupt']);
});

test('a message has to fit its agent', async () => {
  const { connect, service } = outsideAgents({
    connectors: [scriptedConnector({ limits: { maxMessageBytes: 10, maxLinks: 2 } })],
  });
  const { agentId } = await connect();
  const send = (text: string, links: string[] = []) => service.send({ agentId, text, links });
  // Counted in bytes, not characters: "é" takes two in UTF-8, so six of them make 12 and exceed
  // the limit of 10, while the five further down make exactly 10 and fit.
  await expect(send('éééééé')).rejects.toMatchObject({ reason: 'too_large', field: 'text' });
  await expect(send('')).rejects.toMatchObject({ reason: 'invalid' });
  await expect(send('x', ['ftp://a.example'])).rejects.toMatchObject({ reason: 'invalid' });
  await expect(send('x', ['https://a.example', 'https://b.example', 'https://c.example'])).rejects.toThrow(
    'at most 20',
  );
  expect(await send('ééééé')).toMatchObject({ messageId: expect.any(String) });
});

test('the page tells nothing but the address of a page from a reported change', async () => {
  const { connector, connect, pass, thread } = outsideAgents();
  const { agentId } = await connect();
  const report = (prUrl: string) =>
    connector.say('Done', { kind: 'delivery_report', delivery: { prUrl, summary: 'Fixed', briefId: null } });
  report('https://github.com/a/b/pull/1');
  // Has github.com in the place of the host as well, yet must yield no domain: the scheme counts,
  // not the host alone.
  report('javascript://github.com/%0aalert(1)');
  await pass(10);
  expect(thread(agentId).map(({ delivery }) => delivery?.prDomain)).toEqual(['github.com', undefined]);
});
