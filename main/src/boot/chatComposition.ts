/*
 * Connects the chats of sessions with the page: it registers the handlers for panels, chat input
 * and new sessions, and puts `chats` on the shared services. The Claude panel manager is made
 * first, because the stopper, the chats and the idea sessions all take it. The services for making
 * sessions are built separately, since design mode needs them as well.
 */
import { type Chats, createChats, requireManager } from '../ipc/chat';
import { registerChatInputHandlers } from '../ipc/chat/chatInput';
import { registerClaudePanelHandlers } from '../ipc/claudePanel';
import { registerHalvoranHandlers } from '../ipc/halvoran';
import { registerPanelHandlers } from '../ipc/panels';
import { type AppServices, extendServices } from '../ipc/services';
import { registerIdeaSessionHandler } from '../ipc/sessions/ideaSession';
import { registerQuickSessionHandlers } from '../ipc/sessions/quickSession';
import { discardSession } from '../ipc/sessions/sessionArchive';
import type { AgentLane } from '../services/panelLanes';
import { terminalPanelManager } from '../services/terminals';
import type { BootHooks } from './bootStep';

/**
 * Tells only the compiler of the field. At run time it is undefined until openChats has set it.
 */
declare module '../ipc/services' {
  interface AppServices {
    /** The way of a person's words to the agents of chats. */
    chats: Chats;
  }
}

/** Opens the chats of all sessions to the page. */
export function openChats(services: AppServices): BootHooks {
  const { messaging } = services.shell;
  const claudePanelManager = registerClaudePanelHandlers(messaging, services);
  // Sets one key of `panelStoppers`, so an earlier step must have made that object.
  services.panelStoppers.claude = (panelId) => claudePanelManager.unregisterPanel(panelId);
  // Design mode is composed in an earlier slot and reads this field only when it opens a chat or
  // sends, so the field has to be there by then and not before.
  services.chats = createChats(extendServices(services, { claudePanelManager }));
  registerChatInputHandlers(messaging, services);
  registerPanelHandlers(messaging, extendServices(services, { terminalPanelManager }));
  const quickSessions = quickSessionServices(services);
  registerQuickSessionHandlers(messaging, quickSessions);
  registerIdeaSessionHandler(
    messaging,
    extendServices(quickSessions, {
      getClaudePanelRegistrar: () => claudePanelManager,
    }),
  );
  registerHalvoranHandlers(messaging);
  return { pause: () => services.chats.pause() };
}

/** What it takes to make sessions that nobody has written to yet. */
export function quickSessionServices(services: AppServices) {
  return extendServices(services, {
    // The lane's manager is looked up at each call, not when these services are built.
    requireLane: (lane: AgentLane) => requireManager(services, lane),
    discardSession: (sessionId: string) => discardSession(services, sessionId),
  });
}
