import { openChats } from '../../main/src/boot/chatComposition';
import type { LaneManagers } from '../../main/src/ipc/chat/laneManagers';
import type { AppServices } from '../../main/src/ipc/services';
import { createStopSessionAgents } from '../../main/src/ipc/sessions/sessionAgents';
import { makeChatSentinelProvider } from '../../main/src/orchestrator/chatSentinelProvider';
import { WorkflowRegistry } from '../../main/src/orchestrator/workflowRegistry';
import { ArchiveProgressManager } from '../../main/src/services/archiveProgressManager';
import { ConfigManager } from '../../main/src/services/configManager';
import { SubstrateDispatchFacade } from '../../main/src/services/substrateDispatchFacade';
import { TaskQueue } from '../../main/src/services/taskQueue';
import { SessionValidator } from '../../main/src/utils/sessionValidation';
import type { AppConfig } from '../../shared/types/config';
import { ScriptedAgent } from '../agents/scriptedAgent';
import { pageRequests } from './pageRequests';
import { workspace } from './workspace';

/** A project whose sessions and chats the page can use, with these agents in them. */
export async function chatProgram(managers: LaneManagers = {}, settings: Partial<AppConfig> = {}) {
  const shop = await workspace();
  const { databaseService, panelManager, sessionManager, logger } = shop;
  const page = pageRequests();
  const configManager = new ConfigManager(logger);
  await configManager.initialize();
  await configManager.updateConfig(settings);
  const db = databaseService.getDb();
  const workflowRegistry = new WorkflowRegistry(db, logger, configManager);
  // One agent serves both the services object and the dispatch facade, so a test sees in it what
  // arrives by either way. It is set after the managers are spread, because a key given as
  // undefined would otherwise erase the fallback.
  const claudeCodeManager = managers.claudeCodeManager ?? new ScriptedAgent({});
  const services = {
    ...shop,
    ...managers,
    claudeCodeManager,
    configManager,
    workflowRegistry,
    shell: { messaging: page },
    taskQueue: new TaskQueue(shop),
    archiveProgressManager: new ArchiveProgressManager(logger),
    chatSentinelProvider: makeChatSentinelProvider({ db, registry: workflowRegistry }),
    dispatchFacade: new SubstrateDispatchFacade({
      managers: [{ lane: 'claude-sdk', manager: claudeCodeManager }],
      registry: workflowRegistry,
      logger,
    }),
    sessionValidator: new SessionValidator({
      getSession: (id) => databaseService.getSession(id),
      getPanel: (id) => panelManager.getPanel(id),
    }),
    panelStoppers: {},
    killLiveSession: async () => {},
    cancelHostedRuns: async () => {},
  } as unknown as AppServices;
  // Needs the finished services object as its argument, so it can't be part of the literal above.
  services.stopSessionAgents = createStopSessionAgents(services);
  openChats(services);
  // Looks the session up at each call, so polling sees changes; an unknown id gives undefined.
  const statusOf = (sessionId: string) => sessionManager.getSession(sessionId)?.status;
  return { ...shop, services, ask: page.ask, statusOf };
}
