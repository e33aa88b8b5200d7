/** The agent chats of all sessions: who runs the turns of each, and what the user has set for it. */
import { isAnyEffortLevel } from '../../../shared/agents';
import { ClaudePanelManager } from '../services/panels/claude';
import { isClaudeSdkManagerLike } from '../services/panels/laneSeams';
import type { Messaging } from '../shell';
import { errorMessage } from '../utils/errorMessage';
import { type ChatServices, laneOfPanel, requireManager, selectedModel } from './chat';
import { answering, answerRequests, refuse } from './requests';

/**
 * The panel manager is built around this one agent manager, so here it may not be missing, as it
 * may be in ChatServices.
 */
export interface ClaudePanelDeps extends ChatServices {
  claudeCodeManager: NonNullable<ChatServices['claudeCodeManager']>;
}

/** Stands once the handlers are registered. Read it where it is needed, and do not keep it. */
export let claudePanelManager: ClaudePanelManager | undefined;

/**
 * Builds the manager and sets the exported variable before any request is answered or any stored
 * chat is registered, so code that reads the variable from then on finds the manager that is also
 * returned here.
 */
export function registerClaudePanelHandlers(
  messaging: Pick<Messaging, 'handle'>,
  services: ClaudePanelDeps,
): ClaudePanelManager {
  const manager = createClaudePanelManager(services);
  claudePanelManager = manager;
  answerSettings(messaging, services);
  registerExistingClaudePanels(services, manager);
  return manager;
}

function createClaudePanelManager(services: ClaudePanelDeps): ClaudePanelManager {
  const { claudeCodeManager, sessionManager, panelManager, logger } = services;
  // Looks the panel up anew on each call, so the agent manager follows the lane that the panel has
  // at that moment. Without a panel there is no lane to ask for, and requireManager is not
  // reached.
  const findCliManager = (panelId: string) => {
    const panel = panelManager.getPanel(panelId);
    return panel && requireManager(services, laneOfPanel(services, panel));
  };
  return new ClaudePanelManager(claudeCodeManager, sessionManager, logger, undefined, [], findCliManager);
}

/** The chats of the last run. Their agents start with the next message. */
function registerExistingClaudePanels(
  { databaseService, logger }: Pick<ChatServices, 'databaseService' | 'logger'>,
  manager: Pick<ClaudePanelManager, 'registerPanel'>,
): void {
  logger.info('[Claude] Registering existing Claude panels from database...');
  // Other panel types have no agent chat to register.
  const chats = databaseService.getActivePanels().filter(({ type }) => type === 'claude');
  for (const { id, sessionId } of chats) {
    // The try stands inside the loop, so a chat that cannot be registered is logged and the ones
    // after it still get their turn.
    try {
      manager.registerPanel(id, sessionId, null, false);
    } catch (error) {
      logger.error(`[Claude] Failed to register existing panel ${id}: ${errorMessage(error)}`);
    }
  }
  logger.info(`[Claude] Registered ${chats.length} existing panels`);
}

/**
 * Answers the reads and writes of model, fast mode and effort, which are stored per panel. Setters
 * differ in strictness: the model is stored as given, fast mode becomes a plain boolean, and an
 * unknown effort is refused. An effort of null is written as undefined, which takes the choice
 * back and reads as null again.
 */
function answerSettings(messaging: Pick<Messaging, 'handle'>, services: ClaudePanelDeps): void {
  const { databaseService, panelManager, claudeCodeManager, logger } = services;
  // Gives back whatever is stored, of any type, so each getter has to check the value before it
  // answers.
  const read = (panelId: string, setting: string) => databaseService.getPanelSettings(panelId)[setting];
  // Takes only the setting that changes; the panel's other settings stay as they were.
  const write = (panelId: string, settings: Record<string, unknown>) => {
    databaseService.updatePanelSettings(panelId, settings);
    return { success: true as const };
  };

  answerRequests(messaging, {
    'claude-panels:get-model': (panelId) =>
      answering(logger, 'Failed to get Claude panel model', () => ({
        success: true,
        data: selectedModel(services, panelManager.getPanel(panelId) ?? { id: panelId, sessionId: '' }),
      })),
    'claude-panels:set-model': (panelId, model) =>
      answering(logger, 'Failed to set Claude panel model', () => {
        // Logged before the write, so the log names the wanted model even when storing it fails.
        logger.info('[IPC] claude-panels:set-model called for panelId:', { panelId, model });
        return write(panelId, { model });
      }),

    'claude-panels:get-fast-mode': (panelId) =>
      answering(logger, 'Failed to get Claude panel fast mode', () => ({
        success: true,
        data: read(panelId, 'fastMode') === true,
      })),
    'claude-panels:set-fast-mode': (panelId, fastMode) =>
      answering(logger, 'Failed to set Claude panel fast mode', () =>
        write(panelId, { fastMode: fastMode === true }),
      ),
    'claude-panels:get-fast-mode-state': (panelId) =>
      answering(logger, 'Failed to get Claude panel fast-mode state', () => ({
        success: true,
        data: isClaudeSdkManagerLike(claudeCodeManager) ? claudeCodeManager.getFastModeReport(panelId) : null,
      })),

    'claude-panels:get-effort': (panelId) =>
      answering(logger, 'Failed to get Claude panel reasoning effort', () => {
        // A stored value that is no known level, such as 'extreme', is answered as null, the same
        // as no choice at all.
        const effort = read(panelId, 'reasoningEffort');
        return { success: true, data: isAnyEffortLevel(effort) ? effort : null };
      }),
    'claude-panels:set-effort': (panelId, effort) =>
      answering(logger, 'Failed to set Claude panel reasoning effort', () =>
        effort === null || isAnyEffortLevel(effort)
          ? write(panelId, { reasoningEffort: effort ?? undefined })
          : refuse(`Invalid reasoning effort: ${effort}`),
      ),
  });
}
