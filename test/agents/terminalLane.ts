/*
 * Sets up a real interactive agent for a test, against a scripted model and a fresh git project.
 * The host brings the database and session, the manager runs the terminal, and a socket carries
 * the notices of the agent's hooks back to that manager. Everything is wired before the lane is
 * returned, so that `open` can start the agent at once. What a test reads afterwards comes from
 * two places: the recorded events of the manager and the messages stored for the chat's run.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { ClaudeCollaborators } from '../../main/src/services/panels/claude/claudeCollaborators';
import { InteractiveClaudeManager } from '../../main/src/services/panels/claude/interactiveClaudeManager';
import { readableText } from '../../main/src/utils/readableText';
import { builtProgram } from '../build';
import { type GitProject, gitProject } from '../builders';
import { agentSocket } from '../builders/agentSocket';
import type { Scenario } from '../model/scriptedModel';
import { type ClaudeHost, type ClaudeLane, claudeHost, recordedEvents } from './claudeLane';
import { agentEnvironment, settleClaudeHome } from './index';

export interface TerminalLane extends ClaudeHost {
  manager: InteractiveClaudeManager;
  events: ClaudeLane['events'];
  git: GitProject;
  /** Opens the terminal of the session's chat, or another one. Resolves when its agent has left. */
  open(prompt?: string, more?: { panelId?: string; resume?: string; permissionMode?: string }): Promise<void>;
  /** What the terminal has shown, without its colours. */
  screen(): string;
  /** What was said in the session's chat, by both sides. */
  said(): unknown[];
  /** How many turns have begun and ended. */
  turns(): (number | undefined)[];
}

/** Claude Code in its real terminal, with the program's hooks and tools around it. */
export async function terminalLane(
  scenario: Scenario,
  collaborators: Partial<ClaudeCollaborators> = {},
): Promise<TerminalLane> {
  const scripts = join(await builtProgram(), 'main/orchestrator');
  const git = await gitProject();
  const host = await claudeHost(scenario, git.path);
  const { model, db, logger, session, sessions, configManager } = host;
  settleClaudeHome(homedir(), [git.path]);
  const manager = new InteractiveClaudeManager(sessions, logger, configManager, db, {
    hookScriptFolder: () => join(scripts, 'shellHooks'),
    toolServerScript: () => join(scripts, 'mcpServer/bridge/agentToolServer.cjs'),
    ...collaborators,
  });
  // Registered as soon as the manager exists, so terminals end even if a later step of the setup
  // fails.
  onTestFinished(() => manager.killAllProcesses());
  // Replaces the real environment, so that the agent talks to the scripted model.
  manager.getSystemEnvironment = async () => agentEnvironment(model.url, homedir());
  const socket = await agentSocket(db, {
    terminals: {
      onQuestion: (runId, notice) => manager.notifyQuestion(runId, notice),
      onTurnEnd: (runId, notice) => manager.notifyTurnEnd(runId, notice),
      onConversation: (runId, notice) => manager.notifyConversation(runId, notice),
    },
  });
  // Must be set before a terminal opens.
  manager.setOrchSocketPath(socket.environmentOf(host.chatRunId).HALVORAN_ORCH_SOCKET!);
  const events = recordedEvents(manager);
  // A block with text gives that text, another one its content; a message without content adds
  // nothing.
  const said = () =>
    host
      .stored(host.chatRunId)
      .flatMap(({ payload }) => payload.message?.content ?? [])
      .map(({ text, content }) => text ?? content);
  return {
    ...host,
    said,
    // A count is undefined until the first event of its kind: [1, undefined] while the first turn
    // still runs.
    turns: () => [events['turn-start']?.length, events['turn-end']?.length],
    manager,
    events,
    git,
    open: (prompt = '', { panelId = 'panel', resume, permissionMode } = {}) => {
      // `startPanel` takes these by position, so the unset ones must keep their places.
      const [model, effort, fastMode] = [undefined, undefined, false];
      const chosen = [permissionMode, model, effort, fastMode, resume] as const;
      return manager.startPanel(panelId, session.id, git.path, prompt, ...chosen);
    },
    // The chunks are joined before they are cleaned, because a control sequence may be split
    // between two of them.
    screen: () => readableText((events['pty-output'] ?? []).map(({ data }) => data).join('')),
  };
}
