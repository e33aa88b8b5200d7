/** How long an answer of an outside agent takes from the relay into its thread, beside a bare request to the relay. */
import { EventEmitter, once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DatabaseService } from '../main/src/database/database';
import { PERSISTENT_AGENTS_CHANNEL, persistentAgentEvents } from '../main/src/orchestrator/rpc/events';
import { createPersistentAgents } from '../main/src/services/persistentAgents';
import { wireBridgeConnector } from '../main/src/services/persistentAgents/connectors/bridge';
import { signedInAccount } from '../test/builders/signedInAccount';
import { startCloud } from '../test/stand-ins/cloud/server';
import { median, timeAsync } from './tools/measure';

const ANSWERS = 30;
const MESSAGES = 1000;

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const logger = { info() {}, warn() {}, error: console.error, debug() {} };
const service = new DatabaseService(join(folder, 'agents.db'), logger);
const cloud = await startCloud();
const device = cloud.accounts.add('ONE');
const settings = Object.assign(new EventEmitter(), {
  isAgentsAvailable: () => true,
  isAgentsEnabled: () => true,
  getConfig: () => ({ agents: { enabled: true } }),
});
service.initialize();
const agents = createPersistentAgents({
  ...{ db: service.getDb(), logger, cloud: signedInAccount(cloud, device).account, fetch },
  configManager: settings as never,
  captureSeamError() {},
  encrypt: async (secret) => Buffer.from(secret),
  decrypt: async (cipher) => cipher.toString(),
  wireConnectors: wireBridgeConnector,
});
agents.start();
try {
  const { agentId } = await agents.service.connect({
    agent: { displayName: 'Kim', vendor: 'other' },
    connection: { kind: 'bridge', connectorId: 'bridge', transport: 'relay-http' },
  });
  while (cloud.doorbells.size === 0) await wait(100);
  const relayId = cloud.relay.connections[0]!.id;
  const newest = () => agents.service.getThread({ agentId, limit: 1 }).messages[0]?.body;
  const isThere = async (text: string) => {
    // The thread is read and the listener attached without a pause between them, so no event slips
    // through. As only the newest message counts, a text that another has already followed would
    // not be found.
    while (newest() !== text) await once(persistentAgentEvents, PERSISTENT_AGENTS_CHANNEL);
  };
  const headers = { Authorization: `Bearer ${device.token}`, 'Halvoran-Relay-Protocol': '1' };
  const rounds = [];
  for (let number = 0; number < ANSWERS; number++) {
    await wait(1500); // the relay gives out so many requests a minute
    const bare = await timeAsync(async () => {
      await (await fetch(`${cloud.origin}/bridge/v1/connections`, { headers })).text();
    });
    const answer = await timeAsync(async () => {
      // The number keeps the answer of an earlier round from passing for this one.
      cloud.relay.say(relayId, `Answer ${number}`);
      await isThere(`Answer ${number}`);
    });
    rounds.push({ bare, answer });
  }
  const [answer, bare] = [median(rounds.map((one) => one.answer)), median(rounds.map((one) => one.bare))];
  // An answer of 130 ms beside a request of 45 ms differs by 85 and is good; one of 150 ms differs
  // by 105 and is not.
  const verdict = answer - bare <= 100 ? 'good' : 'TOO SLOW';
  console.log(
    `an answer is in its thread after ${answer.toFixed(1)} ms, a bare request takes ${bare.toFixed(1)} ms (at most 100 more) ${verdict}`,
  );

  global.gc?.();
  const before = process.memoryUsage().heapUsed;
  for (let number = 0; number < MESSAGES; number++) cloud.relay.say(relayId, `Message ${number}`);
  await isThere(`Message ${MESSAGES - 1}`);
  cloud.calls.length = 0;
  global.gc?.();
  const grown = (process.memoryUsage().heapUsed - before) / 2 ** 20;
  console.log(`${MESSAGES} messages: memory ${grown.toFixed(1)} MB more (20 at most)`);
} finally {
  // Stopped and settled first, since work still under way would otherwise meet a closed cloud or
  // database; the folder goes last, once the database in it is closed.
  agents.stop();
  await agents.settled();
  cloud.close();
  service.close();
  rmSync(folder, { recursive: true, force: true });
}
