/*
 * Plays the traffic between the service and scripted connectors from end to end, then checks the
 * rules for failed sends and the token buckets by themselves. The longer tests build a world with
 * outsideAgents, connect an agent, let time go by with `pass` and compare the connector's calls
 * with what the thread shows. Several replace a connector method to fail or to wait, and put the
 * original back when the trouble is over. Clearing `calls` marks the point from which requests are
 * counted.
 */
import { expect, test } from 'vitest';
import { outsideAgents } from '../../../../test/builders/outsideAgents';
import { scriptedConnector } from '../../../../test/stand-ins/scriptedConnector';
import { ConnectorError, type ConnectorErrorKind } from '../../orchestrator/persistentAgents';
import { judgeFailedSend } from './outboxWorker';
import { TokenBuckets } from './tokenBuckets';

/**
 * The times given to `pass` are in seconds.
 */
const MINUTE = 60;
/**
 * Goes by the prefix, so the cursor after "pull" does not matter.
 */
const pulls = (calls: readonly string[]) => calls.filter((call) => call.startsWith('pull')).length;

test('what an agent says arrives once, and is acknowledged once it is stored', async () => {
  const { connector, connect, thread, pass, service } = outsideAgents();
  const { agentId } = await connect();
  await pass(1);
  connector.calls.length = 0;
  const { acknowledge } = connector;
  // Checks the order from inside: the message must be in the thread by the time it is
  // acknowledged. Then it fails, as if the line had dropped.
  connector.acknowledge = async () => {
    expect(thread(agentId)).toHaveLength(1);
    throw new ConnectorError('retryable', 'offline');
  };
  connector.say('Hello', { links: ['https://example.com/a', 'javascript:alert(1)'] });
  await pass(10);
  connector.acknowledge = acknowledge!;
  connector.say('Hello again');
  await pass(10);
  // The pull from 1 shows that the stored position moved on although the acknowledgement of 1
  // failed. That is why "Hello" does not arrive a second time.
  expect(connector.calls).toEqual(expect.arrayContaining(['pull 1', 'acknowledge 2']));
  // The list must match in length too, so the `javascript:` link has been left out and neither
  // message is doubled.
  expect(thread(agentId)).toMatchObject([
    { body: 'Hello', direction: 'in', links: [{ domain: 'example.com' }] },
    { body: 'Hello again' },
  ]);
  expect(service.listAgents({ includeArchived: false })).toMatchObject([{ unreadCount: 2 }]);
  expect(await service.markRead(agentId)).toEqual({ unread: 0 });
});

test('a page that could not be stored is not acknowledged and comes again', async () => {
  const { connector, connect, thread, pass, db, reported } = outsideAgents();
  const { agentId } = await connect();
  await pass(1);
  // The trigger aborts any insert of a message, so the pull succeeds but its page cannot be
  // stored.
  db.prepare(
    "CREATE TRIGGER full BEFORE INSERT ON persistent_agent_messages BEGIN SELECT raise(ABORT, 'full'); END",
  ).run();
  connector.say('Hello');
  await pass(40);
  expect(connector.calls).not.toContain('acknowledge 1');
  expect(reported[0]).toMatchObject({ seam: 'connector-inbound', tags: { errorKind: 'apply' } });
  db.prepare('DROP TRIGGER full').run();
  await pass(MINUTE);
  expect(thread(agentId)).toMatchObject([{ body: 'Hello' }]);
});

test('a silent agent is asked ever more rarely, until somebody writes to it', async () => {
  const { connector, connect, pass, service, settings } = outsideAgents();
  const { agentId } = await connect();
  // Lets the pace slow down before the counting starts.
  await pass(20 * MINUTE);
  connector.calls.length = 0;
  await pass(20 * MINUTE);
  expect(pulls(connector.calls)).toBe(2);
  await service.send({ agentId, text: 'News?' });
  await pass(21);
  // The calls were not cleared after the last count: six are the two from twenty quiet minutes and
  // four more within 21 seconds of the message.
  expect(pulls(connector.calls)).toBe(6);

  settings.isOn = false;
  settings.emit('config-updated');
  // Cleared after the switch-off, so the hour that follows must bring no call at all.
  connector.calls.length = 0;
  await pass(60 * MINUTE);
  expect(connector.calls).toEqual([]);
  settings.isOn = true;
  settings.emit('config-updated');
  await pass(6);
  expect(pulls(connector.calls)).toBe(1);
});

test('twenty agents that say nothing cost few requests and change nothing here', async () => {
  const { connector, connect, db, pass } = outsideAgents();
  for (let count = 1; count <= 20; count += 1) await connect(`Agent ${count}`);
  await pass(40 * MINUTE);
  connector.calls.length = 0;
  // SQLite's total_changes counts changed rows since the connection was opened, and an update that
  // writes the same values counts as well. An equal count therefore means that idle pulls wrote
  // nothing.
  const countChanges = () =>
    db.prepare<[], { count: number }>('SELECT total_changes() AS count').get()?.count;
  const before = countChanges();
  await pass(10 * MINUTE);
  // At about one pull in ten minutes, twenty agents make twenty; two more are allowed for the
  // edges of the window.
  expect(pulls(connector.calls)).toBeLessThanOrEqual(22);
  expect(countChanges()).toBe(before);
});

test('news during a pull brings one more pull, and no connection is ever pulled twice at once', async () => {
  const { connector, connect, context, pass } = outsideAgents();
  const { connectionId } = await connect();
  await pass(MINUTE);
  connector.calls.length = 0;
  const { pull } = connector;
  let release = () => {};
  let atOnce = 0;
  // Holds each pull open until `release` is called. The original, which records the call, runs
  // only after that, so both pulls must be released before they are counted.
  connector.pull = async (...given) => {
    atOnce += 1;
    expect(atOnce).toBe(1);
    await new Promise<void>((resolve) => {
      release = resolve;
    });
    atOnce -= 1;
    return pull(...given);
  };
  for (let ring = 0; ring < 3; ring += 1) context.kick(connectionId);
  await pass(0);
  context.kick(connectionId);
  context.kick(connectionId);
  release();
  await pass(0);
  release();
  await pass(0);
  // Five rings in all: the first three share one pull, and the two that came during it share the
  // second.
  expect(pulls(connector.calls)).toBe(2);
});

test('what was pulled before the agent was let in anew moves nothing on', async () => {
  const bridge = scriptedConnector({ id: 'bridge', kind: 'bridge', transports: ['relay-http'] });
  const { service, context, thread, pass } = outsideAgents({ connectors: [bridge] });
  const { agentId, connectionId } = await service.connect({
    agent: { displayName: 'Kim', vendor: 'other' },
    connection: { kind: 'bridge', connectorId: 'bridge', transport: 'relay-http' },
  });
  await pass(1);
  // The repair raises the epoch and sets the cursor back to 0, so a page fetched earlier belongs
  // to a state that no longer holds.
  bridge.repairPairing = async (handle) => ({
    pairing: { ...service.getPairing(handle.connectionId)!, oneTimeToken: 'new' },
    relayEpoch: 2,
    inboundCursor: '0',
  });
  const { pull } = bridge;
  bridge.pull = async (...given) => {
    // Puts the original back first, so just this one pull is overtaken by a repair while its page
    // is in hand.
    bridge.pull = pull;
    bridge.say('Old news');
    const page = await pull(...given);
    expect(await service.repairPairing(connectionId)).toMatchObject({ oneTimeToken: 'new' });
    return page;
  };
  bridge.calls.length = 0;
  context.kick(connectionId);
  await pass(2);
  // The second "pull 0" shows that the old page moved no cursor, and no acknowledgement stands
  // between the two pulls. The message is then taken from the new page and stored once.
  expect(bridge.calls.filter((call) => /pull|ack/.test(call)).slice(0, 3)).toEqual([
    'pull 0',
    'pull 0',
    'acknowledge 1',
  ]);
  expect(thread(agentId).filter(({ direction }) => direction === 'in')).toHaveLength(1);
});

test('a refused key stops the traffic until there is a new one', async () => {
  const { connector, connect, pass, service, reported } = outsideAgents();
  const { agentId } = await connect();
  await pass(1);
  const { pull } = connector;
  connector.pull = async () => {
    connector.calls.push('pull refused');
    throw new ConnectorError('auth', 'The key was refused.');
  };
  await pass(10);
  connector.calls.length = 0;
  // The message is accepted although the key is refused. It waits, and arrives under this id once
  // a working key is there.
  const { messageId } = await service.send({ agentId, text: 'Hello' });
  await pass(20 * MINUTE);
  expect(connector.calls).toEqual([]);
  expect(service.listAgents({ includeArchived: false })).toMatchObject([
    { connection: { state: 'auth_failed', lastError: 'The key was refused.' } },
  ]);
  const [key] = service.listCredentials();
  expect(key).toMatchObject({ state: 'auth_failed', referencedBy: [{ agentId }] });

  await service.rotateCredential({ id: key!.id, secret: 'sk-wrong-too' });
  await pass(20 * MINUTE);
  // A new key earns a single try. Its refusal stops the traffic again for the rest of the twenty
  // minutes.
  expect(connector.calls).toEqual(['pull refused']);
  connector.pull = pull;
  await service.rotateCredential({ id: key!.id, secret: 'sk-right' });
  await pass(10);
  expect(connector.arrived).toMatchObject([{ id: messageId }]);
  // Two rotations have taken the version from 1 to 3.
  expect(service.listCredentials()).toMatchObject([{ state: 'ok', version: 3 }]);
  expect(reported).toEqual([]);
});

test('messages leave one at a time and in order, also while more are written', async () => {
  const { connector, connect, service, pass, thread } = outsideAgents();
  const { agentId } = await connect();
  const { send } = connector;
  let atOnce = 0;
  connector.send = async (...given) => {
    atOnce += 1;
    expect(atOnce).toBe(1);
    // Three sends of 500 ms fill 1.5 of the two seconds below, so each must follow soon after the
    // one before.
    await new Promise((resolve) => setTimeout(resolve, 500));
    atOnce -= 1;
    return send(...given);
  };
  const texts = ['One', 'Two', 'Three'];
  for (const text of texts) await service.send({ agentId, text });
  await pass(2);
  expect(connector.arrived.map(({ body }) => body)).toEqual(texts);
  expect(thread(agentId)).toMatchObject(texts.map((body) => ({ body, sendState: 'sent', sendAttempts: 1 })));
});

test('after a crash during a send, the agent has the message once and nothing has overtaken it', async () => {
  const connector = scriptedConnector();
  const crashed = outsideAgents({ connectors: [connector] });
  const { agentId } = await crashed.connect();
  const { send, reconcile } = connector;
  // The message reaches the connector, but the answer never does, so the sender cannot know that
  // it was delivered.
  connector.send = async (...given) => {
    await send(...given);
    return new Promise(() => {}); // the program ends before the answer comes
  };
  await crashed.service.send({ agentId, text: 'Once' });
  await crashed.pass(1);
  crashed.stop();
  connector.send = send;
  // While reconciling fails, the first message has to stay ambiguous, and "Next" must wait behind
  // it.
  connector.reconcile = async () => {
    throw new Error('not now');
  };

  // Starts again on the same database and connector, as after a restart.
  const { service, pass, thread, logger, reported } = outsideAgents({
    connectors: [connector],
    db: crashed.db,
  });
  await service.send({ agentId, text: 'Next' });
  await pass(2);
  expect(thread(agentId)).toMatchObject([{ sendState: 'ambiguous' }, { sendState: 'queued' }]);
  expect(reported).toMatchObject([{ seam: 'connector-send' }]);
  expect(logger.lines).toContain('info: [persistent-agents] in-flight sends marked ambiguous at boot');
  connector.reconcile = reconcile;
  await pass(20);
  expect(thread(agentId)).toMatchObject([{ sendState: 'sent' }, { sendState: 'sent' }]);
  // The calls cover both runs, so one "send Once" proves that reconciling settled the message
  // without sending it again.
  expect(connector.calls.filter((call) => call.startsWith('send'))).toEqual(['send Once', 'send Next']);
});

const NOW = new Date('2027-01-01T12:00:00.000Z');
const after = (seconds: number) => new Date(NOW.getTime() + seconds * 1_000).toISOString();
const failure = (kind: ConnectorErrorKind, maybeDelivered = true, retryAfterMs: number | null = null) =>
  new ConnectorError(kind, 'no', { maybeDelivered, retryAfterMs });

// The number is the count of attempts, and it sets the wait where the error names none: 5 seconds
// after the first, 15 after the second. `maybeDelivered` decides whether a lost message is
// ambiguous or can simply be queued or failed. A paused connector uses the time handed in, here 99
// seconds ahead, and takes its attempt back.
test.each([
  [
    'a paused connector',
    failure('paused'),
    1,
    { state: 'queued', nextAttemptAt: after(99), takesBackAttempt: true },
  ],
  [
    'too many requests',
    failure('rate_limited', true, 7_000),
    1,
    { state: 'queued', nextAttemptAt: after(7) },
  ],
  ['a connection that has gone', failure('not_found'), 2, { state: 'queued', nextAttemptAt: after(15) }],
  ['a message nobody takes', failure('invalid'), 1, { state: 'failed' }],
  ['a lost answer', failure('retryable'), 1, { state: 'ambiguous', nextAttemptAt: after(5) }],
  ['a lost request', failure('retryable', false), 9, { state: 'queued', nextAttemptAt: after(900) }],
  ['a fault that may have delivered', failure('permanent'), 1, { state: 'ambiguous' }],
  ['a fault before the sending', failure('permanent', false), 1, { state: 'failed' }],
])('what becomes of a message after %s', (_, error, attempts, settlement) => {
  expect(judgeFailedSend(error, attempts, NOW, after(99))).toMatchObject(settlement);
});

test('whoever waits for the budget gets it before those who ask all the time', async () => {
  let now = 0;
  const budget = new TokenBuckets(() => now);
  // 6,000 a minute is one token every 10 ms, and the bucket holds just one.
  budget.configure('agent', 6_000, 1);
  expect(budget.tryTake('agent')).toBe(true);
  // Counts as waiting at once, before its first await. At 10 a token is there, yet tryTake leaves
  // it to this waiter.
  const waiter = budget.take('agent', 5_000);
  now = 10;
  expect(budget.tryTake('agent')).toBe(false);
  expect(await waiter).toBe(true);
  now = 20;
  expect(budget.tryTake('agent')).toBe(true);
});

test('a budget refills steadily, and changing it gives nothing away', async () => {
  let now = 0;
  const budget = new TokenBuckets(() => now);
  budget.configure('agent', 60, 2);
  expect([1, 2, 3].map(() => budget.tryTake('agent'))).toEqual([true, true, false]);
  // The larger bucket keeps its zero tokens; a fresh one would start with ten.
  budget.configure('agent', 60, 10);
  expect(budget.nextAvailableAt('agent')).toBe(1_000);
  // The next token comes at 1,000, one millisecond too late, so this answers false without
  // sleeping.
  expect(await budget.take('agent', 999)).toBe(false);
  now = 1_000;
  // One second at 60 a minute has brought exactly one token.
  expect([1, 2].map(() => budget.tryTake('agent'))).toEqual([true, false]);
});
