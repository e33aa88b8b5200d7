/*
 * Answers the page's requests about a session's tabs: creating, changing, listing, closing,
 * starting what runs in them and marking them as seen. The panel manager holds the tabs, and the
 * handlers add what a type needs, such as a shell for a terminal or an agent for a chat. Slow
 * beginnings and endings run in the background, so the page need not wait for them. Most requests
 * answer failures with a reason, but the two about initializing give a bare boolean, and starting
 * an unknown panel throws.
 */
import { hasCwdString } from '../../../shared/types/panels';
import type { LoggerLike } from '../../../shared/types/seams';
import type { PanelManager } from '../services/panelManager';
import type { PanelStoppers, SessionManager } from '../services/sessionManager';
import type { TerminalPanelManager } from '../services/terminals';
import type { Messaging } from '../shell';
import { inBackground } from '../utils/background';
import type { Chats } from './chat';
import { answeringWithReason, answerRequests, refuse } from './requests';
import type { StopSessionAgents } from './sessions/sessionAgents';

export interface PanelHandlerDeps {
  panelManager: PanelManager;
  sessionManager: Pick<SessionManager, 'getDbSession'>;
  terminalPanelManager: Pick<TerminalPanelManager, 'initializeTerminal' | 'isTerminalInitialized'>;
  chats: Pick<Chats, 'open'>;
  /**
   * Looked up by panel type. A type without an entry has nothing more to end.
   */
  panelStoppers: PanelStoppers;
  stopSessionAgents: StopSessionAgents;
  logger: LoggerLike;
}

/** The tabs of a session. */
export function registerPanelHandlers(messaging: Pick<Messaging, 'handle'>, deps: PanelHandlerDeps): void {
  const { panelManager, sessionManager, terminalPanelManager, logger } = deps;

  answerRequests(messaging, {
    'panels:create': (request) =>
      answeringWithReason(logger, 'Failed to create panel', async () => {
        const panel = await panelManager.createPanel(request);
        if (panel.type === 'claude') {
          // Not waited for: the page gets its tab at once, and a chat that fails to open does not
          // undo the panel.
          inBackground(`[IPC] Opening the chat ${panel.id}`, logger, () => deps.chats.open(panel));
        }
        return { success: true, data: panel };
      }),

    'panels:update': (panelId, changes) =>
      answeringWithReason(logger, 'Failed to update panel', async () => {
        await panelManager.updatePanel(panelId, changes);
        return { success: true };
      }),

    'panels:list': (sessionId) =>
      answeringWithReason(logger, 'Failed to list panels', () => ({
        success: true,
        data: panelManager.getPanelsForSession(sessionId),
      })),

    'panels:set-active': (sessionId, panelId) =>
      answeringWithReason(logger, 'Failed to set active panel', async () => {
        await panelManager.setActivePanel(sessionId, panelId);
        return { success: true };
      }),

    'panels:delete': (panelId) =>
      answeringWithReason(logger, 'Failed to delete panel', async () => {
        const panel = panelManager.getPanel(panelId);
        if (!panel) return refuse('Panel not found');
        // Checked before anything is stopped, so a refused request leaves the tab and its agents
        // as they were.
        if (panel.metadata.permanent) return refuse('This panel cannot be closed');
        const session = sessionManager.getDbSession(panel.sessionId);
        // Waited for while the panel still exists, so an error here keeps the tab open. When the
        // session is no longer in the database this step is skipped, and the panel can still be
        // deleted.
        if (session) await deps.stopSessionAgents(session, [panel]);
        // Begins at once, but a tab need not stay until all that ran in it has ended.
        inBackground(`[IPC] Ending what ran in ${panelId}`, logger, () =>
          deps.panelStoppers[panel.type]?.(panelId),
        );
        await panelManager.deletePanel(panelId);
        return { success: true };
      }),

    'panels:initialize': async (panelId, options) => {
      const panel = panelManager.getPanel(panelId);
      // Thrown and not refused, as the answer is a bare true with no room for a reason.
      if (!panel) throw new Error(`Panel ${panelId} not found`);
      // Written only at the first look. The rest of the state is spread in, so the update keeps
      // customState beside the new flag.
      if (!panel.state.hasBeenViewed) {
        await panelManager.updatePanel(panelId, { state: { ...panel.state, hasBeenViewed: true } });
      }
      if (panel.type === 'terminal') {
        const { customState } = panel.state;
        // The terminal's own folder, which it remembers, comes before what the page offers.
        const folder = hasCwdString(customState) ? customState.cwd : options?.cwd;
        // The folder is the first of three: the remembered one, the one offered by the page, and
        // the program's own. An empty text counts as none here, so it ends at process.cwd() too.
        await terminalPanelManager.initializeTerminal(panel, folder || process.cwd());
      }
      return true;
    },

    'panels:checkInitialized': async (panelId) => {
      const panel = panelManager.getPanel(panelId);
      switch (panel?.type) {
        case 'terminal':
          return terminalPanelManager.isTerminalInitialized(panelId);
        case 'diff':
          return true; // nothing runs behind it
        case 'claude':
          // customState is loosely typed, so only a real true counts; a missing entry means not
          // initialized.
          return panel.state.customState['isInitialized'] === true;
        default:
          // Also reached when there is no such panel, as its type is undefined then.
          return false;
      }
    },

    'panels:clearUnviewedContent': (panelId) =>
      answeringWithReason(logger, 'Failed to clear unviewed content', async () => {
        const panel = panelManager.getPanel(panelId);
        if (!panel) return refuse('Panel not found');
        // `seen` is passed as a function, so it is applied to the panel's state by the manager
        // instead of to a copy read here. For other types there is nothing to clear, and the
        // answer is still a success.
        if (panel.type === 'claude') await panelManager.updateCustomState(panelId, seen);
        return { success: true };
      }),
  });
}

/**
 * Builds a new state and leaves the given one unchanged. Only 'completed_unviewed' becomes
 * 'stopped'; any other status stays, so looking at a running agent does not show it as stopped.
 * The look itself counts as activity and sets the time.
 */
function seen(state: Record<string, unknown>): Record<string, unknown> {
  const { panelStatus } = state;
  return {
    ...state,
    hasUnviewedContent: false,
    panelStatus: panelStatus === 'completed_unviewed' ? 'stopped' : panelStatus,
    lastActivityTime: new Date().toISOString(),
  };
}
