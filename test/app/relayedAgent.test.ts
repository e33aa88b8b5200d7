import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { loopbackCloud } from '../stand-ins/cloud';
import { agentByBrief } from '../stand-ins/cloud/agentByBrief';
import { startApp } from '.';
import { computer, signIn } from './computer';

test('an agent elsewhere gets what was written before a crash once, and answers', async () => {
  const cloud = await loopbackCloud();
  const options = await computer(cloud, 'HOM');
  let app = await startApp(options);
  await signIn(app);
  const connected = await app.rpc.halvoran.persistentAgents.connect.mutate({
    agent: { displayName: 'Kim', vendor: 'other' },
    connection: { kind: 'bridge', connectorId: 'bridge', transport: 'relay-http' },
  });
  if (!connected.ok) throw new Error(connected.message);
  const { agentId } = connected;
  const agent = agentByBrief(connected.pairing!.instructionBrief!);

  const { getThread } = app.rpc.halvoran.persistentAgents;
  // The program says something first, to see whether the connection works.
  await eventually(async () => (await getThread.query({ agentId })).messages).toMatchObject([
    { sendState: 'on_bridge' },
  ]);

  // The message reaches the relay but its answer is lost, so the program can't know whether it was
  // delivered. It is killed in just this state.
  cloud.fault = ({ path }) => (path.endsWith('/outbound') ? 'drop-answer' : undefined);
  await app.rpc.halvoran.persistentAgents.send.mutate({ agentId, text: 'Is the build green?' });
  await eventually(() => cloud.relay.connections[0]!.outbound.map(({ body }) => body)).toContain(
    'Is the build green?',
  );
  await app.kill();
  cloud.fault = null;
  app = await startApp(options);
  await app.rpc.halvoran.cloud.unlock.mutate();

  // Reads `app` at each call and so asks the second program; the `getThread` above belongs to the
  // first. Probes are left out, as they would add to the expected messages.
  const thread = async () =>
    (await app.rpc.halvoran.persistentAgents.getThread.query({ agentId })).messages.filter(
      ({ isProbe }) => !isProbe,
    );
  await eventually(thread).toMatchObject([{ sendState: 'on_bridge' }]);
  // The program may send again after the restart, but the agent must find the text once: two would
  // be a duplicate, none a loss.
  expect((await agent.read()).filter((text) => text === 'Is the build green?')).toHaveLength(1);
  await agent.say('It is.');
  await eventually(thread).toMatchObject([{ pickedUpAt: expect.any(String) }, { body: 'It is.' }]);
});
