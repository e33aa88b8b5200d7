/*
 * Gives the page its access to Claude sign-in, the model list and the usage meters of Claude and
 * Codex, mostly by filling fields of the RPC context. One small access object, which finds the
 * Claude executable and its environment, is shared by the catalogue, the sign-in and the meters.
 * Usage reaches a single store in two ways: pushed, from rate limit events in the agents' output,
 * and pulled, by a poller that asks the providers.
 */
import { workingProviders } from '../../../shared/agents/providers';
import { isRecord } from '../../../shared/utils/isRecord';
import { requireCodex } from '../ipc/providers';
import type { AppServices } from '../ipc/services';
import { setRelayDeps } from '../orchestrator/rpc/routers/runs';
import type { ClaudeAgentAccess } from '../services/claudeAccount';
import { ClaudeAuthLoginService } from '../services/claudeAuthLoginService';
import { ClaudeModelCatalogService } from '../services/claudeModelCatalogService';
import { isDemoBootActive } from '../services/demo/demoBoot';
import { ModelAvailabilityService } from '../services/modelAvailabilityService';
import { findClaudeExecutable } from '../services/panels/claude/sdkQuery';
import {
  askClaudeUsage,
  ProviderUsagePoller,
  ProviderUsageStore,
  setProviderUsageStore,
} from '../services/providerUsage';
import type { BootHooks } from './bootStep';

declare module '../ipc/services' {
  interface AppServices {
    claudeModelCatalogService: ClaudeModelCatalogService;
  }
}

/** What the page shows of the providers: sign-in, models and meters. Comes after the agents, which report to them. */
export function createProviderServices(services: AppServices): BootHooks {
  const { configManager, dispatchFacade, rpcContext, logger } = services;
  const claude: ClaudeAgentAccess = {
    // Evaluated at each call, so a changed path in the settings counts without a restart.
    findExecutable: () =>
      // Nobody outside hears of a demonstration.
      isDemoBootActive() ? undefined : findClaudeExecutable(configManager.getConfig().claudeExecutablePath),
    // The manager is taken from the services when it is needed, not captured here.
    environment: () => services.claudeCodeManager.getSystemEnvironment(),
  };
  services.claudeModelCatalogService = new ClaudeModelCatalogService(claude);
  const signIn = new ClaudeAuthLoginService({ findExecutable: claude.findExecutable, logger });
  const usage = openUsageMeters(services, claude);
  rpcContext.claudeAuthOps = signIn;
  const models = ModelAvailabilityService.tryGetInstance();
  // Without a model service the field is left undefined, so its readers have to allow for that.
  rpcContext.modelAvailability = models && {
    get: () => models.snapshot(),
    refresh: () => models.refresh(),
    events: models,
  };
  setRelayDeps(dispatchFacade);
  return { settle: () => usage.flush(), stop: () => signIn.cancel() };
}

function openUsageMeters(services: AppServices, claude: ClaudeAgentAccess): ProviderUsageStore {
  const { databaseService, dispatchFacade, rpcContext, logger } = services;
  const store = new ProviderUsageStore(logger, databaseService);
  // Earlier readings are loaded before the store is published and before output can add newer
  // ones.
  store.hydrate();
  setProviderUsageStore(store);
  dispatchFacade.on('output', ({ data }) => {
    // Output carries many kinds of message of no fixed shape, so it is checked to be a record
    // before its type is read.
    if (isRecord(data) && data['type'] === 'rate_limit_event')
      store.recordClaudeRateLimit(data['rate_limit_info']);
  });
  /** Nobody needs the limits of an agent that they do not use, and each answer takes a process. */
  const requireSwitchedOn = (provider: 'claude' | 'codex') => {
    if (!workingProviders(services.configManager.getConfig())[provider])
      throw new Error('It is switched off.');
  };
  const poller = new ProviderUsagePoller({
    store,
    askClaude: async () => {
      requireSwitchedOn('claude');
      // Asked for only after the switch was checked. With a key present the poll ends in an error
      // and Claude is not asked.
      const { ANTHROPIC_API_KEY: key } = await claude.environment();
      if (key) throw new Error('Whoever pays for each request has no limits of this kind.');
      return askClaudeUsage(claude);
    },
    askCodex: async () => {
      requireSwitchedOn('codex');
      return requireCodex(services).readRateLimits();
    },
    logger,
  });
  rpcContext.providerUsage = {
    get: () => store.getState(),
    refresh: () => poller.refresh(),
    events: store.events,
  };
  return store;
}
