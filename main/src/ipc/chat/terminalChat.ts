import { assertAgentProviderAllowed, providerForRuntime } from '../../../../shared/agents';
import type { ToolPanel } from '../../../../shared/types/panels';
import type { DbSession } from '../../database';
import { isTurnRelay } from '../../services/laneSeams';
import { type AgentLane, isPtyLane } from '../../services/panelLanes';
import type { AbstractCliManager } from '../../services/panels/cli/AbstractCliManager';
import { errorMessage } from '../../utils/errorMessage';
import { QUICK_CODEX_PTY_BRIEFING, QUICK_OMP_PTY_BRIEFING, QUICK_PTY_BRIEFING } from './briefings';
import {
  type ChatServices,
  laneOfPanel,
  readTurnSettings,
  requireManager,
  type TurnSettings,
} from './chatServices';
import { reportEagerSpawnFailure } from './terminalFailure';

/**
 * Says something to the agent in a chat's terminal, or without a text only opens the terminal. An agent that has
 * ended starts anew with the text; going on with its old conversation is something the user asks for by itself.
 * False when the chat has no terminal, and needs a structured lane.
 */
export async function relayOrSpawnPtyPanel(
  services: ChatServices,
  panel: ToolPanel,
  text: string | null,
): Promise<boolean> {
  const { sessionManager, configManager } = services;
  const lane = laneOfPanel(services, panel);
  const session = sessionManager.getDbSession(panel.sessionId);
  if (!isPtyLane(lane) || configManager.isDemoMode() || !session?.worktree_path) return false;

  // Typing into a living terminal passes no manager that would ask.
  assertAgentProviderAllowed(providerForRuntime(lane), 'this chat turn');
  const manager = requireManager(services, lane);
  if (text !== null && manager.isPanelRunning(panel.id) && isTurnRelay(manager)) {
    manager.relayUserTurn(panel.id, text);
  } else {
    openTerminal(services, manager, { lane, panel, session, text });
  }
  if (text !== null) sessionManager.updateSession(session.id, { status: 'running' });
  return true;
}

interface TerminalStart {
  lane: AgentLane;
  panel: ToolPanel;
  session: DbSession;
  text: string | null;
}

/** Nobody waits for the terminal, which may live for days. When it does not start, the session says so. */
function openTerminal(services: ChatServices, manager: AbstractCliManager, start: TerminalStart): void {
  const { lane, panel, session } = start;
  const runId = services.chatSentinelProvider(session.id);
  // First, so that whoever asks for the run's terminal finds it from its first byte on.
  services.dispatchFacade.registerPtyPanel(runId, panel.id, manager);
  const launch = async () =>
    manager.startPanel(
      panel.id,
      session.id,
      session.worktree_path,
      ...startArguments(start, runId, readTurnSettings(services, panel)),
    );
  launch().catch((error: unknown) => {
    services.logger.error(`[IPC] The terminal of ${panel.id} did not start:`, { error: errorMessage(error) });
    reportEagerSpawnFailure(error, providerForRuntime(lane), session.id, services.sessionManager);
  });
}

/** The prompt and what else the agent's manager takes, in its own order. */
function startArguments(
  { lane, session, text }: TerminalStart,
  runId: string,
  { model, fastMode, reasoningEffort }: TurnSettings,
): [prompt: string, ...settings: unknown[]] {
  const permissionMode = session.permission_mode ?? undefined;
  switch (lane) {
    case 'codex-pty':
      return [text ?? QUICK_CODEX_PTY_BRIEFING, permissionMode, model, runId, reasoningEffort];
    case 'omp-pty':
    case 'pi-pty':
      return [text ?? QUICK_OMP_PTY_BRIEFING, permissionMode, model, runId];
    default:
      return [
        text ?? '', // opens the terminal without a turn
        permissionMode,
        model,
        session.effort ?? undefined,
        fastMode,
        undefined, // no conversation to go on with
        reasoningEffort,
        undefined, // nobody has agreed to use a provider that is off
        QUICK_PTY_BRIEFING,
      ];
  }
}
