import { isPermissionMode, type PermissionMode } from '../../../../shared/types/permissionMode';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import type { DbSession } from '../../database';
import { AgentInvocationStore } from '../../orchestrator/agentInvocationStore';
import type { AbstractCliManager } from '../../services/panels/cli/AbstractCliManager';
import { spokenBefore } from '../../services/panels/cli/earlierTalk';
import { laneArguments } from '../../services/panels/laneArguments';
import { type ChatAtWork, type ChatServices, laneOfPanel, readTurnSettings } from './chatServices';

export interface ChatTurn extends ChatAtWork {
  prompt: string;
  /** For this turn only. */
  model?: string;
  /** Added to the system prompt. */
  briefing?: string;
}

/** Gives a turn to a structured agent. Resolves when the turn is over. */
export type LaunchTurn = (
  services: ChatServices,
  manager: AbstractCliManager,
  turn: ChatTurn,
) => Promise<unknown>;

/** The turn as a spawn of its own, which goes on with the panel's last conversation. */
export const spawnTurn: LaunchTurn = (services, manager, { panel, session, prompt, model, briefing }) => {
  const { sessionManager } = services;
  const runId = services.chatSentinelProvider(session.id);
  const { model: settled, reasoningEffort } = readTurnSettings(services, panel, { model });
  // Of the panel, not of the run: all chats of a session share that.
  const store = new AgentInvocationStore(services.databaseService.getDb());
  const earlier = store.getLatestPanelResumeTarget(runId, panel.id);
  const spawn = {
    panelId: panel.id,
    sessionId: session.id,
    runId,
    worktreePath: session.worktree_path,
    prompt,
    agentPermissionMode: permissionModeOf(services, session),
    model: settled,
    reasoningEffort,
    systemPromptAppend: briefing,
    resumeSessionId: earlier?.externalSessionId,
    history: spokenBefore(prompt, sessionManager.getPanelConversationMessages(panel.id)),
  };
  return manager.spawnCliProcess(withoutAbsent(spawn));
};

/** The turn as the panel's next one. The manager knows its conversation and reads the session's permissions. */
export const continueTurn: LaunchTurn = (services, manager, { panel, session, prompt, model }) => {
  const history = services.sessionManager.getPanelConversationMessages(panel.id);
  const lane = laneOfPanel(services, panel);
  const place = [panel.id, session.id, session.worktree_path, prompt] as const;
  const settings = {
    ...readTurnSettings(services, panel, { model }),
    permissionMode: session.permission_mode ?? undefined,
    runId: services.chatSentinelProvider(session.id), // also wakes the run, without which nobody can be asked
  };
  return history.length === 0
    ? manager.startPanel(...place, ...laneArguments(lane, 'start', settings))
    : manager.continuePanel(...place, history, ...laneArguments(lane, 'continue', settings));
};

function permissionModeOf({ configManager }: ChatServices, session: DbSession): PermissionMode {
  if (session.permission_mode === 'ignore') return 'dontAsk';
  const { agent_permission_mode: mode } = session;
  return isPermissionMode(mode) ? mode : configManager.getDefaultAgentPermissionMode();
}
