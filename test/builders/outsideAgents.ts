import { EventEmitter } from 'node:events';
import { onTestFinished, vi } from 'vitest';
import type { CloudAccountHandle } from '../../main/src/services/cloud';
import {
  type ConnectorWiringContext,
  createPersistentAgents,
  type WireConnectors,
} from '../../main/src/services/persistentAgents';
import type { ConnectionInput } from '../../shared/types/persistentAgents';
import type { DatabaseLike } from '../../shared/types/seams';
import { type ScriptedConnector, scriptedConnector } from '../stand-ins/scriptedConnector';
import { migratedDatabase } from './migratedDatabase';
import { recordingLogger } from './recordingLogger';

/** The key to an agent's interface, which must never turn up anywhere. */
export const SECRET_KEY = 'sk-very-secret-key';

/** How an agent is reached with a new key. */
export const withKey = (connectorId: string): ConnectionInput => ({
  ...{ kind: 'native', connectorId, remote: {} },
  credential: { mode: 'new', label: 'Mine', secret: SECRET_KEY },
});

interface OutsideAgentsOptions {
  connectors?: ScriptedConnector[];
  /** That of an earlier run of the program. */
  db?: DatabaseLike;
  cloud?: CloudAccountHandle;
  /** Instead of scripted connectors. */
  wireConnectors?: WireConnectors;
}

/** The whole feature of outside agents, running, over a clock that stands still until the test moves it on. */
export function outsideAgents({
  connectors,
  db = migratedDatabase(),
  cloud,
  wireConnectors,
}: OutsideAgentsOptions = {}) {
  const all = connectors ?? [scriptedConnector()];
  if (!vi.isFakeTimers()) {
    vi.useFakeTimers({ now: Date.parse('2027-01-01T12:00:00.000Z') });
  }
  const settings = Object.assign(new EventEmitter(), {
    isOn: true,
    isAgentsAvailable: () => true,
    isAgentsEnabled: () => settings.isOn,
    getConfig: () => ({ agents: { enabled: settings.isOn } }),
  });
  const logger = recordingLogger();
  const reported: { seam: string; error: unknown; tags: Record<string, string> }[] = [];
  let context: ConnectorWiringContext | undefined;
  const agents = createPersistentAgents({
    ...{ db, logger, cloud: cloud ?? null, fetch },
    configManager: settings as never,
    captureSeamError: (seam, error, tags) => void reported.push({ seam, error, tags }),
    encrypt: async (secret) => Buffer.from(secret).map((byte) => 255 - byte) as Buffer,
    decrypt: async (cipher) => Buffer.from(cipher.map((byte) => 255 - byte)).toString(),
    wireConnectors(given) {
      context = given;
      if (wireConnectors) return wireConnectors(given);
      for (const connector of all) {
        given.register({ definition: connector.definition, factory: () => connector });
      }
      return { start: () => undefined, stop: () => undefined };
    },
  });
  agents.start();
  onTestFinished(() => agents.stop());

  return {
    ...{ ...agents, db, logger, reported, settings },
    connector: all[0]!,
    context: context!,
    /** One that is connected with a key. */
    async connect(displayName = 'Kim') {
      const { agentId, connectionId } = await agents.service.connect({
        agent: { displayName, vendor: 'other' },
        connection: withKey(all[0]!.definition.id),
      });
      return { agentId, connectionId };
    },
    /** Without the application's own questions to the agent. */
    thread: (agentId: string) =>
      agents.service.getThread({ agentId, limit: 50 }).messages.filter(({ isProbe }) => !isProbe),
    pass: (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1_000),
  };
}
