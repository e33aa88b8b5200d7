import {
  type AgentProvider,
  assertAgentProviderAllowed,
  providerForRuntime,
} from '../../../../shared/agents';
import type { ToolPanel } from '../../../../shared/types/panels';
import { requireWorktree } from '../../orchestrator/sessions/requireWorktree';
import { type AgentLane, isPtyLane } from '../../services/panelLanes';
import { untilAccepted } from '../../services/panels/ai/turnAcceptance';
import type { AbstractCliManager } from '../../services/panels/cli/AbstractCliManager';
import { type LaneSettings, laneArguments } from '../../services/panels/laneArguments';
import { isTurnRelay } from '../../services/panels/laneSeams';
import { errorMessage } from '../../utils/errorMessage';
import { FIRST_MESSAGES, QUICK_PTY_BRIEFING } from './briefings';
import {
  type ChatAtWork,
  type ChatServices,
  laneOfPanel,
  readTurnSettings,
  requireManager,
} from './chatServices';
import { reportEagerSpawnFailure } from './terminalFailure';

interface TerminalChat extends ChatAtWork {
  lane: AgentLane;
  provider: AgentProvider;
  manager: AbstractCliManager;
}

export interface TerminalStart {
  /** The first message; without one the agent waits. */
  text?: string;
  /** The conversation to go on with, by Claude's own id of it. */
  conversationId?: string;
  /** The same for agents that find it by themselves: the last one of the folder. */
  isContinued?: boolean;
  /** The user wants the terminal although they have switched its provider off. */
  isOffAcknowledged?: boolean;
}

/** Chats whose agent lives in a terminal. It is typed to at any time, and lives on between turns. */
export class TerminalChats {
  /**
   * Until the agent is there, by panel. A message that comes in the meantime waits for it, and looks again: another one
   * may have opened the terminal anew.
   */
  private readonly opening = new Map<string, Promise<void>>();

  constructor(private readonly services: ChatServices) {}

  /**
   * Says something to the agent, or without a text only opens its terminal. An agent that has ended starts anew with
   * the text; going on with its old conversation is something that users ask for by itself. False when the chat has
   * no terminal.
   */
  async relayOrSpawnPtyPanel(panel: ToolPanel, text: string | null): Promise<boolean> {
    const chat = this.terminalChat(panel);
    if (!chat) return false;
    const { manager, provider, session } = chat;
    const { sessionManager, databaseService, sessionSummaryScheduler } = this.services;
    assertAgentProviderAllowed(provider, 'this chat turn'); // a living terminal asks nobody
    while (this.opening.has(panel.id)) await this.opening.get(panel.id);
    if (!manager.isPanelRunning(panel.id)) this.open(chat, text === null ? {} : { text });
    else if (text !== null && isTurnRelay(manager)) manager.relayUserTurn(panel.id, text);
    if (text !== null) {
      if (!session.initial_prompt && this.isFirstChat(chat)) {
        databaseService.updateSession(session.id, { initial_prompt: text });
      }
      sessionSummaryScheduler?.noteTurnStart(session.id);
      sessionManager.updateSession(session.id, { status: 'running' });
    }
    return true;
  }

  /** Opens the terminal again where its agent left off. */
  async resume(panel: ToolPanel, start: Omit<TerminalStart, 'text'>): Promise<boolean> {
    const chat = this.terminalChat(panel);
    if (!chat) return false;
    if (!start.isOffAcknowledged) assertAgentProviderAllowed(chat.provider, 'this terminal');
    while (this.opening.has(panel.id)) await this.opening.get(panel.id);
    if (!chat.manager.isPanelRunning(panel.id)) {
      const text = this.unheardMessage(chat);
      // Whatever went wrong before is over, though nobody may have said anything yet.
      const status = text ? 'running' : 'stopped';
      this.services.sessionManager.updateSession(chat.session.id, { status });
      this.open(chat, { ...start, text, isContinued: this.findsItsConversation(chat) });
    }
    return true;
  }

  /** Claude asks first whom to trust. When it was closed there, no conversation has begun, and it knows no wish. */
  private unheardMessage(chat: TerminalChat): string | undefined {
    const { lane, session } = chat;
    const hasBegun = session.claude_session_id; // its transcript may be gone by now
    const isUnheard = lane === 'claude-interactive' && !hasBegun && this.isFirstChat(chat);
    return (isUnheard && session.initial_prompt) || undefined;
  }

  /** Two terminals must not write into one conversation, so only the session's first chat goes on with it. */
  private findsItsConversation(chat: TerminalChat): boolean {
    return this.isFirstChat(chat) && (chat.lane === 'omp-pty' || chat.lane === 'pi-pty');
  }

  private isFirstChat({ panel, session }: TerminalChat): boolean {
    const panels = this.services.panelManager.getPanelsForSession(session.id);
    return panels.find(({ type }) => type === 'claude')?.id === panel.id;
  }

  private terminalChat(panel: ToolPanel): TerminalChat | undefined {
    const { sessionManager, configManager } = this.services;
    const lane = laneOfPanel(this.services, panel);
    const session = sessionManager.getDbSession(panel.sessionId);
    if (!isPtyLane(lane) || configManager.isDemoMode() || !session?.worktree_path) return undefined;
    requireWorktree(this.services.databaseService.getDb(), session.id);
    const manager = requireManager(this.services, lane);
    return { panel, session, lane, provider: providerForRuntime(lane), manager };
  }

  /** Nobody waits for the terminal's end. When it does not start, its session says so. */
  private open(chat: TerminalChat, start: TerminalStart): void {
    const { panel, session, lane, provider, manager } = chat;
    const { chatSentinelProvider, dispatchFacade, sessionManager, logger } = this.services;
    const runId = chatSentinelProvider(session.id);
    // First, so that whoever asks for the run's terminal finds it from its first byte on.
    dispatchFacade.registerPtyPanel(runId, panel.id, manager);
    const place = [panel.id, session.id, session.worktree_path] as const;
    const settings: LaneSettings = {
      ...readTurnSettings(this.services, panel),
      permissionMode: session.permission_mode ?? undefined,
      effort: session.effort ?? undefined,
      runId,
      resumeSessionId: start.conversationId,
      userAcknowledgedProviderDisabled: start.isOffAcknowledged,
      sessionBriefing: QUICK_PTY_BRIEFING,
    };
    // Without a message the terminal opens, and its agent waits.
    const first = start.text ?? FIRST_MESSAGES[lane] ?? '';
    const launch = () =>
      start.isContinued
        ? manager.continuePanel(...place, '', [], ...laneArguments(lane, 'continue', settings))
        : manager.startPanel(...place, first, ...laneArguments(lane, 'start', settings));
    const log = (what: string) => (error: unknown) =>
      logger.error(`[IPC] The terminal of ${panel.id} ${what}`, { error: errorMessage(error) });

    const opened = untilAccepted(manager, panel.id, launch, { onLateFailure: log('has failed') })
      .catch((error: unknown) => {
        log('did not start')(error);
        reportEagerSpawnFailure(error, provider, session.id, sessionManager);
      })
      .finally(() => this.opening.delete(panel.id));
    this.opening.set(panel.id, opened);
  }
}
