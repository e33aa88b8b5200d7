import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { registerFindingTools, registerQuestionTool } from '../orchestrator/inbox';
import {
  McpServerLifecycle,
  makeAgentRequests,
  missingAgentTools,
  OrchSocketServer,
  registerRunTool,
  type TerminalListeners,
} from '../orchestrator/mcpServer';
import { OrchestratorHealth } from '../orchestrator/orchestratorHealth';
import { orchTokenRegistry } from '../orchestrator/orchTokenRegistry';
import { setHealthProvider } from '../orchestrator/rpc/routers/health';
import { getHalvoranDirectory } from '../utils/halvoranDirectory';
import { shippedFile } from '../utils/shippedFile';
import { prepareSocketEndpoint } from '../utils/socketEndpoint';
import type { BootHooks } from './bootStep';
import { isExecuting } from './runComposition';

declare module '../ipc/services' {
  interface AppServices {
    /** Where agents call back. Its `endpoint` goes into the environment of every agent. */
    orchSocketServer: OrchSocketServer;
    /** Knows the script that agents start as their tool server. */
    mcpServerLifecycle: McpServerLifecycle;
    orchestratorHealth: OrchestratorHealth;
    /** Filled by the lane that runs agents in terminals. */
    terminalListeners: TerminalListeners;
  }
}

/** Opens the socket on which agents call back, before the first of them can start. */
export async function openAgentSocket(services: AppServices): Promise<BootHooks> {
  const { databaseService, configManager, logger } = services;
  const db = makeDatabaseLike(databaseService);
  const dataDirectory = getHalvoranDirectory();
  registerRunTool({ db });
  registerQuestionTool();
  registerFindingTools({ db, logger, hasActiveExecution: (runId) => isExecuting(services, runId) });

  const terminalListeners: TerminalListeners = {};
  const orchSocketServer = new OrchSocketServer({
    endpoint: prepareSocketEndpoint(dataDirectory, 'orch.sock'),
    verify: (runId, token) => orchTokenRegistry.verify(runId, token),
    serve: makeAgentRequests({
      db,
      logger,
      terminals: terminalListeners,
      getDefaultAgentPermissionMode: () => configManager.getDefaultAgentPermissionMode(),
    }),
    logger,
  });
  const mcpServerLifecycle = new McpServerLifecycle({
    socketServer: orchSocketServer,
    scriptPath: shippedFile('orchestrator/mcpServer/bridge/agentToolServer.cjs'),
    logger,
  });
  const orchestratorHealth = new OrchestratorHealth(mcpServerLifecycle);
  setHealthProvider(orchestratorHealth);
  await mcpServerLifecycle.start();
  Object.assign(services, {
    orchSocketServer,
    mcpServerLifecycle,
    orchestratorHealth,
    terminalListeners,
  } satisfies Partial<AppServices>);
  return { stop: () => mcpServerLifecycle.stop() };
}

/** For a slot after every feature: a tool that agents are promised must be there. */
export function checkAgentTools(): void {
  const missing = missingAgentTools();
  if (missing.length > 0)
    throw new Error(`No feature has registered the agents' tools ${missing.join(', ')}.`);
}
