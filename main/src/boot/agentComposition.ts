/*
 * Builds one manager for each registered agent tool, files it under its lane and puts a dispatch
 * facade in front of them all. Much of the wiring is closures over the shared `services` record
 * and the lane map, read when an agent or the page needs them, so those parts may be created later
 * in the start. The agent socket is the exception: its server and lifecycle must already be in the
 * record. The answered hooks refresh the models, dispose of the facade and, at the end, kill the
 * agents' processes.
 */
import { type LaneManagers, managerNameOf } from '../ipc/chat/laneManagers';
import type { AppServices } from '../ipc/services';
import { ApprovalRouter } from '../orchestrator/approvalRouter';
import { readBriefing } from '../orchestrator/builtInWorkflows';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { DynamicWorkflowTracker } from '../orchestrator/dynamicWorkflows';
import { QuestionRouter } from '../orchestrator/questionRouter';
import { pushToPage } from '../pushToPage';
import { followTerminalTurns } from '../services/chats/terminalTurns';
import { CliManagerFactory } from '../services/cliManagerFactory';
import { LANE_OF_TOOL } from '../services/cliToolRegistry';
import { isDemoBootActive } from '../services/demo/demoBoot';
import { ModelAvailabilityService } from '../services/modelAvailabilityService';
import { type AgentLane, resolvePanelLane } from '../services/panelLanes';
import type { ClaudeCollaborators } from '../services/panels/claude/claudeCollaborators';
import type { AbstractCliManager } from '../services/panels/cli/AbstractCliManager';
import {
  type HookedTerminal,
  isCodexSdkManagerLike,
  isHookedTerminal,
  isOmpSdkManagerLike,
  isOrchSocketUser,
  isWorktreeUser,
  type ToolServerAddress,
} from '../services/panels/laneSeams';
import {
  resolveLaneManager,
  SubstrateDispatchFacade,
  terminalAddresses,
} from '../services/substrateDispatchFacade';
import { inBackground } from '../utils/background';
import { appVersion } from '../utils/buildInfo';
import { findScriptRuntimeExecutable } from '../utils/scriptRuntime';
import type { BootHooks } from './bootStep';

declare module '../ipc/services' {
  interface AppServices extends LaneManagers {
    claudeCodeManager: AbstractCliManager;
    /** The one way to the agents of a run or a chat. */
    dispatchFacade: SubstrateDispatchFacade;
    /** Lets the live agent of a chat finish, by the run that its turns hang on. */
    endLiveSession: (chatRunId: string) => Promise<void>;
  }
}

/** Builds the runtime of every agent tool and the facade that leads to them. None of them starts anything yet. */
export async function createAgentManagers(services: AppServices): Promise<BootHooks> {
  const { databaseService, sessionManager, configManager, logger } = services;
  const models = ModelAvailabilityService.initialize({ logger, isOffline: isDemoBootActive });
  const db = makeDatabaseLike(databaseService);
  const factory = new CliManagerFactory({
    logger,
    configManager,
    isDemo: isDemoBootActive,
    // The router is looked up when an agent asks, so it need not exist while the factory is built.
    // The abort listener is set before the question goes out, so an abort during the request still
    // clears it, under the same run and tool-use ids.
    askPerson(runId, toolUseId, questions, signal) {
      const router = QuestionRouter.getInstance();
      signal.addEventListener('abort', () => router.clearPendingForSource(runId, toolUseId), { once: true });
      return router.requestQuestion(runId, toolUseId, questions, () => {}, toolUseId);
    },
  });
  factory.registerBuiltInTools();

  // Still empty when the collaborators get it. They keep this very Map and read it on each call,
  // so the loop below must fill it and not replace it.
  const managersByLane = new Map<AgentLane, AbstractCliManager>();
  const claude = claudeCollaborators(services, managersByLane);
  const additionalOptions = { db, appVersion: appVersion(), claude };
  // Holds the promise, not its result; the managers that take it wait for the runtime lookup
  // themselves.
  const toolServer = findToolServer(services);
  // One tool after the other. A manager that cannot be built rejects the whole step, before the
  // facade exists.
  for (const toolId of factory.listToolIds()) {
    const manager = await factory.createManager(toolId, { sessionManager, additionalOptions });
    if (isOrchSocketUser(manager)) manager.setOrchSocketPath(services.orchSocketServer.endpoint);
    if (isCodexSdkManagerLike(manager)) {
      manager.setApprovalRouterProvider(() => ApprovalRouter.getInstance());
    }
    // Codex takes them, too.
    if (isOmpSdkManagerLike(manager)) {
      manager.setHalvoranMcpRuntimeConfig(toolServer);
      manager.setQuestionRouterProvider(() => QuestionRouter.getInstance());
    }
    // Runs for each manager with hooks, and all of them write to the same listener object, so a
    // later one takes the callbacks over from an earlier one.
    if (isHookedTerminal(manager)) listenToHooks(services, manager);
    const lane = LANE_OF_TOOL[toolId];
    // A lane holds one manager. If two tools shared a lane, the later would replace the earlier
    // here, and `stop` would no longer reach the first.
    managersByLane.set(lane, manager);
    Object.assign(services, { [managerNameOf(lane)]: manager });
  }

  // Comes after the loop because the list of managers is copied out of the map here; a lane added
  // later would be missing from it. The run registry and the panel lookup, by contrast, are read
  // anew on each call.
  const facade = new SubstrateDispatchFacade({
    managers: [...managersByLane].map(([lane, manager]) => ({ lane, manager })),
    registry: { getRunById: (runId) => services.workflowRegistry.getRunById(runId) },
    panelOwnerLookup: (panelId) => findPanelOwner(services, managersByLane, panelId),
    logger,
  });
  // One event can belong to several addresses, and each has a channel of its own: the address `p1`
  // is sent on `halvoran:pty:p1`.
  facade.on('pty-output', (event) => {
    for (const address of terminalAddresses(event)) pushToPage(`halvoran:pty:${address}`, event.data);
  });
  // The tracker may not exist when a turn ends; then there is nothing to dismiss.
  followTerminalTurns(facade, sessionManager, (sessionId) => {
    DynamicWorkflowTracker.tryGetInstance()?.dismissTerminalForSession(sessionId);
  });
  services.dispatchFacade = facade;
  services.killLiveSession = (chatRunId) => facade.killSession(chatRunId);
  services.endLiveSession = (chatRunId) => facade.endSession(chatRunId);

  return {
    afterFirstPaint: () => models.refresh(),
    pause: () => facade.dispose(),
    // The sessions are dealt with before the first kill is begun. The kills then run side by side,
    // so a slow manager does not delay another, and the promise settles well only when each has
    // succeeded.
    stop: () => {
      sessionManager.explainCutOff();
      return Promise.all([...managersByLane.values()].map((manager) => manager.killAllProcesses()));
    },
  };
}

/** Agents need it with their first turn, and the program's start does not wait for it. */
async function findToolServer({
  orchSocketServer,
  mcpServerLifecycle,
}: AppServices): Promise<ToolServerAddress> {
  return {
    orchSocketPath: orchSocketServer.endpoint,
    bridgeScriptPath: mcpServerLifecycle.resolveScriptPath(),
    nodeExecutablePath: await findScriptRuntimeExecutable(),
  };
}

/** The runtime of a chat, by its panel. Nothing for any other id. */
function findPanelOwner(
  { panelManager, sessionManager, claudeCodeManager }: AppServices,
  managersByLane: ReadonlyMap<AgentLane, AbstractCliManager>,
  panelId: string,
): AbstractCliManager | undefined {
  // An unknown panel and a panel of another type get the same answer. The type only tells that the
  // panel is a chat; which runtime serves it follows from the lane, worked out from the stored
  // session and the panel.
  const panel = panelManager.getPanel(panelId);
  if (panel?.type !== 'claude') return undefined;
  const lane = resolvePanelLane(sessionManager.getDbSession(panel.sessionId), panel);
  return resolveLaneManager(lane, managersByLane, claudeCodeManager, `[Main] resolvePanelOwner(${panelId})`);
}

/** What an agent in a terminal tells through its hooks arrives on the agents' socket. */
function listenToHooks({ terminalListeners, logger }: AppServices, terminal: HookedTerminal): void {
  // The callbacks are set on the object that the socket's request handler already holds. Putting a
  // new object into `services` instead would leave that handler with the old, empty one.
  terminalListeners.onQuestion = (runId, notice) => terminal.notifyQuestion(runId, notice);
  terminalListeners.onTurnEnd = (runId, notice) => terminal.notifyTurnEnd(runId, notice);
  // Goes through the background helper, so that a failure is logged and does not come back to
  // whoever reported the conversation.
  terminalListeners.onConversation = (runId, notice) =>
    inBackground('[Main] another conversation', logger, () => terminal.notifyConversation(runId, notice));
}

function claudeCollaborators(
  services: AppServices,
  managersByLane: ReadonlyMap<AgentLane, AbstractCliManager>,
): Partial<ClaudeCollaborators> {
  // Read once, since a change would start each agent anew.
  let ideaBriefing: string | undefined;
  let designBriefing: string | undefined;
  return {
    // The file is read at the first call, not at the start. If reading throws, nothing is kept and
    // the next call tries again.
    designBriefing: () => (designBriefing ??= readBriefing('design')),
    ideaBriefing: () => (ideaBriefing ??= readBriefing('idea-session')),
    // Asks the managers of all lanes, not only Claude's, since agents of different tools can work
    // in one worktree. A manager that does not keep track of worktrees counts as not using it.
    isWorktreeInUse: (worktreePath) =>
      [...managersByLane.values()].some(
        (manager) => isWorktreeUser(manager) && manager.usesWorktree(worktreePath),
      ),
    // Like the entries below, this looks its service up at the call, so the provider may be put
    // into the record after this step.
    resolveChatRun: (sessionId) => services.chatSentinelProvider(sessionId),
    reportMissingTools: (message) => services.orchestratorHealth.setMcpError(message),
    toolServerScript: () => services.mcpServerLifecycle.resolveScriptPath(),
    workflowTracker: () => DynamicWorkflowTracker.tryGetInstance(),
  };
}
