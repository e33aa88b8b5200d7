import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { createPersistentAgents } from '../services/persistentAgents';
import { wireBridgeConnector } from '../services/persistentAgents/connectors/bridge';
import { captureSeamError } from '../services/telemetry';
import type { BootHooks } from './bootStep';

/** Agents that run elsewhere, each in one lasting thread. Not part of a release build. */
export function composePersistentAgents(services: AppServices): BootHooks | void {
  const { cloudAccount, configManager, databaseService, logger, rpcContext, safeStorageSecret } = services;
  if (!configManager.isAgentsAvailable()) return;
  const agents = createPersistentAgents({
    ...{ configManager, logger, captureSeamError },
    db: makeDatabaseLike(databaseService),
    cloud: cloudAccount ?? null,
    fetch: cloudAccount?.fetch ?? fetch,
    wireConnectors: wireBridgeConnector,
    async encrypt(secret) {
      await safeStorageSecret.loadKey();
      return safeStorageSecret.encrypt(secret);
    },
    async decrypt(cipher) {
      await safeStorageSecret.loadKey();
      return safeStorageSecret.decrypt(cipher);
    },
  });
  rpcContext.persistentAgents = agents.service;
  agents.start(); // what the last run left half done is noted before the page can ask for anything
  return { pause: () => agents.stop(), settle: () => agents.settled() };
}
