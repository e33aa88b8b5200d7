import type { AgentLane } from '../../services/panelLanes';
import type { CliExitEvent } from '../../services/panels/cli/AbstractCliManager';
import { errorMessage } from '../../utils/errorMessage';
import { type ChatServices, laneOfPanel } from './chatServices';

type ExitDeps = Pick<ChatServices, 'panelManager' | 'sessionManager' | 'logger'>;

/**
 * Lets a session rest when the agent of one of its chats has gone. False when the agent was none of this lane's
 * chats: the same manager runs the agents of workflows, and chats of one session may be on different lanes.
 */
export function restAfterExit(
  deps: ExitDeps,
  lane: AgentLane,
  { panelId, sessionId, exitCode }: CliExitEvent,
): boolean {
  const { panelManager, sessionManager, logger } = deps;
  const panel = panelManager.getPanel(panelId);
  const owner = panel ? laneOfPanel(deps, panel) : sessionManager.getDbSession(sessionId)?.agent_runtime;
  if (owner !== lane) return false;
  try {
    sessionManager.updateSession(sessionId, { status: exitCode === 0 ? 'stopped' : 'error' });
  } catch (error) {
    logger.error(`[IPC] Failed to update ${lane} session status for ${sessionId}:`, {
      error: errorMessage(error),
    });
  }
  return true;
}
