import type { AgentLane } from '../../services/panelLanes';
import { type CliExitEvent, isDeliberateTermination } from '../../services/panels/cli/AbstractCliManager';
import { errorMessage } from '../../utils/errorMessage';
import { type ChatServices, laneOfPanel } from './chatServices';

type ExitDeps = Pick<ChatServices, 'panelManager' | 'sessionManager' | 'logger'>;

/**
 * Whether the agent was one of this lane's chats: the same manager runs the agents of workflows, and chats of one
 * session may be on different lanes.
 */
export function isExitOfChat(deps: ExitDeps, lane: AgentLane, { panelId, sessionId }: CliExitEvent): boolean {
  const panel = deps.panelManager.getPanel(panelId);
  const owner = panel ? laneOfPanel(deps, panel) : deps.sessionManager.getDbSession(sessionId)?.agent_runtime;
  return owner === lane;
}

/** Lets a session rest when an agent of its chats has gone. One that was sent away has not failed. */
export function restAfterExit(
  { sessionManager, logger }: ExitDeps,
  { sessionId, exitCode, signal }: CliExitEvent,
  isStopped = isDeliberateTermination(exitCode, signal),
): void {
  const hasFailed = exitCode !== 0 && !isStopped;
  try {
    // It may have been told already, and then with its reason. One that was at rest has nothing new to say.
    const known = hasFailed ? ['failed'] : ['completed', 'stopped'];
    if (known.includes(sessionManager.getDbSession(sessionId)?.status ?? '')) return;
    sessionManager.updateSession(sessionId, { status: hasFailed ? 'error' : 'stopped' });
  } catch (error) {
    const reason = { error: errorMessage(error) };
    logger.error(`[IPC] Failed to update the status of session ${sessionId}:`, reason);
  }
}
