/*
 * Plays whole conversations between the app's agent service and an outside agent, with a loopback
 * cloud between them. Before the tests run their bodies, `beforeEach` gives them a new cloud and a
 * signed-in device, and `desk` builds the service on both. The agent's side is made from the
 * instruction brief that pairing returns, so it knows only what a person would have pasted. Tests
 * disturb the cloud through `fault`, the `doorbells` switches or the relay itself, and then use
 * `until` to wait for the thread, the connection or the relay to settle.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { outsideAgents } from '../../../../../../test/builders/outsideAgents';
import { signedInAccount } from '../../../../../../test/builders/signedInAccount';
import {
  type CloudDeviceEntry,
  type LoopbackCloud,
  loopbackCloud,
} from '../../../../../../test/stand-ins/cloud';
import { agentByBrief } from '../../../../../../test/stand-ins/cloud/agentByBrief';
import { wireBridgeConnector } from './wiring';

let cloud: LoopbackCloud;
let device: CloudDeviceEntry;
beforeEach(async () => {
  cloud = await loopbackCloud();
  device = cloud.accounts.add('ONE');
});

/**
 * Kept under its own name because the loops below need pauses in real time, while the clock that
 * `vi` advances moves only by hand.
 */
const realTimeout = setTimeout;

/** Lets time pass, much faster than it does, until it holds. */
async function until(check: () => unknown): Promise<void> {
  // A check holds as soon as it neither throws nor rejects. What it returns is dropped, so a bare
  // `false` would count as held; use `expect` inside it. With 2,000 rounds of 100 ms, up to 200
  // seconds pass on the moved clock.
  for (let left = 2_000; ; left -= 1) {
    try {
      return void (await check());
    } catch (error) {
      // The last failure is thrown as it is, so the test reports the expectation that never came
      // true and not a mere timeout.
      if (left === 0) throw error;
    }
    await vi.advanceTimersByTimeAsync(100);
    await new Promise((resolve) => realTimeout(resolve, 2)); // for the requests, which are not made up
  }
}

/** Outside agents over the relay. The clock is moved by hand, the requests are real. */
function desk() {
  // Reads `cloud` and `device` when called, so a test may set switches on the cloud first and have
  // them count from the very first request.
  const { account, revocations } = signedInAccount(cloud, device);
  const agents = outsideAgents({ cloud: account, wireConnectors: wireBridgeConnector });
  return {
    ...{ ...agents, account, revocations },
    async connectAgent(displayName = 'Kim') {
      const { agentId, connectionId, pairing } = await agents.service.connect({
        agent: { displayName, vendor: 'other' },
        connection: { kind: 'bridge', connectorId: 'bridge', transport: 'relay-http' },
      });
      // With `relay-http` the pairing carries a token and therefore a brief, which is why both can
      // be asserted as present here.
      return { agentId, connectionId, agent: agentByBrief(pairing!.instructionBrief!), pairing: pairing! };
    },
    // Asks the service anew at each call, so it can be used inside `until`; an agent taken once
    // would not show later changes.
    shown: (agentId: string) =>
      agents.service.listAgents({ includeArchived: false }).find(({ id }) => id === agentId)!,
  };
}

test('somebody who has pasted the instructions talks with an agent, and hears it at once', async () => {
  const { connectAgent, service, shown, thread, pass } = desk();
  const { agentId, agent } = await connectAgent();
  // The connection check goes out by itself after connecting. Waiting for it first fixes the order
  // in which the agent reads the two messages below.
  await until(() => expect(cloud.relay.connections[0]!.outbound).toHaveLength(1));
  await service.send({ agentId, text: 'Could you look at the build?' });
  await until(() => expect(cloud.relay.connections[0]!.outbound).toHaveLength(2));
  expect(await agent.read()).toEqual([
    expect.stringContaining('checking this connection'),
    'Could you look at the build?',
  ]);
  await agent.say('It is green again.');
  // The thread holds two entries although the agent has read two messages and written one: the
  // connection check is not shown to the user.
  await until(() => {
    expect(thread(agentId)).toMatchObject([
      { pickedUpAt: expect.anything() },
      { body: 'It is green again.' },
    ]);
    expect(shown(agentId).connection).toMatchObject({ state: 'verified' });
  });
  await pass(30 * 60); // by now it is asked only every few minutes
  const before = Date.now();
  await agent.say('One more thing.');
  await until(() => expect(thread(agentId)).toHaveLength(3));
  // A look every few minutes could not bring the message within two seconds, so this bound shows
  // that the doorbell did.
  expect(Date.now() - before).toBeLessThan(2_000);
});

test('a message whose answer was lost reaches the agent once', async () => {
  const { connectAgent, service, thread } = desk();
  const { agentId, agent } = await connectAgent();
  // Only the path for outgoing messages is disturbed. The relay's answer is lost, so the sender
  // cannot tell whether the message was kept and has to call it ambiguous.
  cloud.fault = ({ path }) => (path.endsWith('/outbound') ? 'drop-answer' : undefined);
  await service.send({ agentId, text: 'Only once, please' });
  await until(() => expect(thread(agentId)).toMatchObject([{ sendState: 'ambiguous' }]));
  cloud.fault = null;
  await until(() => expect(thread(agentId)).toMatchObject([{ sendState: 'on_bridge' }]));
  // The message is posted again under the same id once the fault is gone. Counting the copies the
  // agent reads shows that the relay did not keep it twice.
  expect((await agent.read()).filter((text) => text === 'Only once, please')).toHaveLength(1);
});

test('what was written while the cloud was away leaves soon after its return', async () => {
  const { connectAgent, service, thread, pass } = desk();
  const { agentId } = await connectAgent();
  // The doorbell must be open before it is closed below; otherwise the test would start from a
  // connection that was still being made.
  await until(() => expect(cloud.doorbells.size).toBe(1));
  cloud.fault = () => 'drop-answer';
  cloud.doorbells.isRefused = true;
  cloud.doorbells.close();
  await service.send({ agentId, text: 'Are you there?' });
  await service.send({ agentId, text: 'And now?' });
  // Twenty steps of 30 seconds make the ten minutes. The short real pause in each lets requests
  // fail and new waits be set before the clock moves on.
  for (let minutes = 0; minutes < 10; minutes += 0.5) {
    await pass(30);
    await new Promise((resolve) => realTimeout(resolve, 20));
  }
  // Only the first message was tried, and its fate is unknown. The second stays queued behind it,
  // which keeps the order in which they were written.
  expect(thread(agentId)).toMatchObject([{ sendState: 'ambiguous' }, { sendState: 'queued' }]);
  cloud.fault = null;
  cloud.doorbells.isRefused = false;
  const returnedAt = Date.now();
  await until(() =>
    expect(thread(agentId)).toMatchObject([{ sendState: 'on_bridge' }, { sendState: 'on_bridge' }]),
  );
  // Ten minutes of failures must not have stretched the waits so far that the return goes
  // unnoticed for longer than a minute and a half.
  expect(Date.now() - returnedAt).toBeLessThan(90_000);
});

test('instructions made anew end the old ones, and a silent mailbox is left in peace', async () => {
  const { connectAgent, service, pass, thread } = desk();
  const { agentId, connectionId, agent } = await connectAgent();
  await agent.say('Before');
  await until(() => expect(thread(agentId)).toHaveLength(1));
  const repaired = await service.repairPairing(connectionId);
  // The token from the first brief is refused as soon as the repair has returned, with no time for
  // both to work side by side.
  expect((await agent.call('/outbox')).status).toBe(401);
  await pass(60);
  // The minute before is left out of the count, so that only the steady pace is measured: fewer
  // than 15 looks in 60 seconds.
  cloud.calls.length = 0;
  await pass(60);
  expect(cloud.calls.filter(({ path }) => path.endsWith('/inbound')).length).toBeLessThan(15);
  await agentByBrief(repaired.instructionBrief!).say('After');
  // "Before" appears once, so the new cursor neither brings old messages again nor misses the
  // first new one.
  await until(() => expect(thread(agentId).map(({ body }) => body)).toEqual(['Before', 'After']));
});

test('an agent whose new instructions were lost on their way is shown as one to be let in', async () => {
  const { connectAgent, service, shown } = desk();
  const { agentId, connectionId, agent } = await connectAgent();
  await until(() => expect(cloud.relay.connections[0]!.outbound).toHaveLength(1));
  await agent.say('Here I am');
  await until(() => expect(shown(agentId).connection).toMatchObject({ state: 'verified' }));
  // The repair is carried out but its answer is lost: the old instructions are dead and nobody
  // holds the new ones. The connection therefore must not go on being shown as verified.
  cloud.fault = ({ path }) => (path.endsWith('/repair') ? 'drop-answer' : undefined);
  await expect(service.repairPairing(connectionId)).rejects.toThrow();
  cloud.fault = null;
  await until(() => expect(shown(agentId).connection).toMatchObject({ state: 'pending' }));
  const repaired = await service.repairPairing(connectionId);
  await agentByBrief(repaired.instructionBrief!).say('Back again');
  await until(() => expect(shown(agentId).connection).toMatchObject({ state: 'verified' }));
});

test('what the relay could not keep is said in the thread', async () => {
  const { connectAgent, thread, settings, pass } = desk();
  const { agentId, agent } = await connectAgent();
  // With the feature off nobody pulls, so both messages are still at the relay when they expire.
  settings.isOn = false;
  settings.emit('config-updated');
  await agent.say('Nobody');
  await agent.say('hears this');
  cloud.relay.expire(cloud.relay.connections[0]!.id);
  settings.isOn = true;
  settings.emit('config-updated');
  await until(() => expect(thread(agentId)).toMatchObject([{ author: 'local', kind: 'system' }]));
  await pass(60);
  // Two lost messages make one notice, and the looks of the following minute do not add it again.
  expect(thread(agentId)).toHaveLength(1);
});

test('a computer that was revoked hears it at once, and says why messages wait', async () => {
  const { connectAgent, revocations, shown, service, thread } = desk();
  const { agentId } = await connectAgent();
  await until(() => expect(cloud.doorbells.size).toBe(1));
  cloud.accounts.revoke(device);
  await until(() => expect(revocations).toEqual(['device_revoked']));
  await service.send({ agentId, text: 'Later, then' });
  // The message is not refused or marked as failed; it waits, and the availability below tells the
  // reason.
  expect(thread(agentId)).toMatchObject([{ sendState: 'queued' }]);
  expect(shown(agentId).connection?.availability).toMatchObject({ state: 'device_revoked' });
});

test('where no doorbell gets through, answers come with the next look', async () => {
  // Set before `desk` is called, so no doorbell gets through at any time in this test.
  cloud.doorbells.isRefused = true;
  const { connectAgent, thread, logger, service } = desk();
  const { agentId, agent } = await connectAgent();
  await until(() =>
    expect(logger.lines.join()).toContain('doorbell upgrade fails while HTTP works; pull-only for now'),
  );
  await service.send({ agentId, text: 'Hello?' });
  await agent.say('Here I am');
  await until(() => expect(thread(agentId)).toMatchObject([{}, { body: 'Here I am' }]));
});

test('a doorbell that is never answered is tried again', async () => {
  cloud.doorbells.isSilent = true;
  const { connectAgent, pass } = desk();
  await connectAgent();
  await until(() => expect(cloud.doorbells.asked).toBe(1));
  // Changed only after the first attempt was made, so that this one stays unanswered and the next
  // can succeed.
  cloud.doorbells.isSilent = false;
  await pass(70);
  expect(cloud.doorbells.size).toBe(0);
  await until(() => expect(cloud.doorbells.size).toBe(1));
});

// One reply is a 404 that does not come from a relay, the other a list whose entry lacks its
// fields. Read carelessly, either would look as if the connection were missing.
test.each([
  ['a server before the relay', { status: 404, body: 'Nothing here' }],
  ['a list that cannot be read', { body: { connections: [{ name: 'c' }] } }],
])('no connection ends by the word of %s', async (_what, reply) => {
  const { connectAgent, shown, service } = desk();
  const { agentId, connectionId } = await connectAgent();
  cloud.fault = () => reply;
  await expect(service.verify(connectionId)).rejects.toMatchObject({ kind: 'retryable' });
  await service.send({ agentId, text: 'Hello?' });
  const before = cloud.calls.length;
  // More than five further calls get the same reply, so the state below has withstood repeated
  // looks and not just one.
  await until(() => expect(cloud.calls.length).toBeGreaterThan(before + 5));
  expect(shown(agentId).connection).toMatchObject({ state: 'pending' });
});

test('no connection ends because somebody else has signed in while it waited', async () => {
  const { account, connectAgent, service, shown, pass } = desk();
  const { agentId, connectionId } = await connectAgent();
  let goOn: (() => void) | undefined;
  // Holds the repair at the cloud until `goOn` is called. It then resolves to undefined, which
  // means no fault, and the request is answered as usual.
  cloud.fault = ({ path }) =>
    path.endsWith('/repair') ? new Promise((resolve) => (goOn = resolve)) : undefined;
  const repaired = service.repairPairing(connectionId);
  await until(() => expect(goOn).toBeDefined());
  await pass(6); // by now the next look waits behind the repair
  const other = cloud.accounts.add('TWO', 'another account');
  account.getDevice = () => ({ ...other, origin: cloud.origin });
  account.getToken = () => other.token;
  // The account has changed by now. The look waiting in line has to check again, or it would ask
  // the other account for a connection that account does not know.
  goOn!();
  await repaired;
  // Gives that look several chances to run before the state is read; without them the test could
  // pass because nothing had happened yet.
  for (let seconds = 0; seconds < 5; seconds += 1) {
    await pass(1);
    await new Promise((resolve) => realTimeout(resolve, 20));
  }
  expect(shown(agentId).connection).toMatchObject({
    state: 'pending',
    availability: { state: 'other_account' },
  });
});

test('an agent loses its access also when its record here cannot be read', async () => {
  const { connectAgent, service, db } = desk();
  const { agentId, connectionId, agent } = await connectAgent();
  // An empty record cannot be parsed, so the relay id has to come from the connection's separate
  // remote id.
  db.prepare("UPDATE persistent_agent_connections SET remote_json = '{}' WHERE id = ?").run(connectionId);
  expect(await service.disconnect(agentId)).toMatchObject({ remoteRevoke: 'done' });
  await until(async () => expect((await agent.call('/outbox')).status).toBe(401));
});

test('the relay lets in no more than its number of agents, and the dialog says so', async () => {
  const { connectAgent, service } = desk();
  for (let number = 0; number < 20; number += 1) cloud.relay.create(device, 'relay-http', null);
  await expect(connectAgent()).rejects.toMatchObject({ kind: 'conflict', code: 'connection_limit' });
  // The refused attempt leaves no agent behind, not even an archived one.
  expect(service.listAgents({ includeArchived: true })).toEqual([]);
});
