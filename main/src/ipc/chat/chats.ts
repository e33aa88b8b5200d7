import { assertAgentProviderAllowed, providerForRuntime } from '../../../../shared/agents';
import type { MessageDelivery } from '../../../../shared/types/conversation';
import type { ToolPanel } from '../../../../shared/types/panels';
import { WaitingMessages } from '../../database/repositories/waitingMessages';
import { AGENT_LANES, type AgentLane, isPtyLane } from '../../services/panelLanes';
import { isEarlyStarter } from '../../services/panels/laneSeams';
import { isExitOfChat, restAfterExit } from './agentExit';
import { CHAT_BRIEFINGS } from './briefings';
import type { ChatLane } from './chatLane';
import { storeChatOutput } from './chatOutput';
import { laneOfPanel, readTurnSettings, requireChat } from './chatServices';
import { type ClaudeChatDeps, ClaudeChatLane } from './claudeChatLane';
import { FleetChatLane } from './fleetChatLane';
import { managerOfLane } from './laneManagers';
import { createStructuredChatLane, type StructuredChatLane } from './structuredChatLane';
import { TerminalChats, type TerminalStart } from './terminalChats';

export interface Message {
  text: string;
  /** The page's own id of it, under which it waits if it has to. */
  id: string;
  /** For this turn only. */
  model?: string;
  fastMode?: boolean;
}

/** Listens to the agents of every lane. Claude Code's manager gets its own queue emptied. */
export function createChats(services: ClaudeChatDeps): Chats {
  const claude = new ClaudeChatLane(services);
  claude.deliverQueuedInput();
  const structured = new Map<AgentLane, StructuredChatLane>();
  for (const lane of AGENT_LANES) {
    const manager = managerOfLane(services, lane);
    if (isPtyLane(lane)) {
      manager?.on('exit', (exit) => {
        if (isExitOfChat(services, lane, exit)) restAfterExit(services, exit);
      });
      continue; // what is said in a terminal is read from the agent's own notes
    }
    if (manager) storeChatOutput(manager, services);
    if (lane === 'claude-sdk') continue;
    const setup = { lane, manager, briefing: CHAT_BRIEFINGS[lane] };
    structured.set(lane, createStructuredChatLane(services, setup));
  }
  const { fleetWorkers } = services;
  const fleet = fleetWorkers && new FleetChatLane(services, fleetWorkers);
  return new Chats(services, claude, structured, fleet);
}

/** The way of a person's words to the agent of a chat, whichever it is and whatever it does at the moment. */
export class Chats {
  private readonly terminals: TerminalChats;
  private readonly waiting: WaitingMessages;
  private isPaused = false;

  constructor(
    private readonly services: ClaudeChatDeps,
    private readonly claude: ClaudeChatLane,
    private readonly structured: ReadonlyMap<AgentLane, StructuredChatLane>,
    private readonly fleet?: FleetChatLane,
  ) {
    this.terminals = new TerminalChats(services);
    this.waiting = new WaitingMessages(services.databaseService.getDb());
  }

  laneOf(panel: ToolPanel): ChatLane {
    const runtime = this.services.sessionManager.getDbSession(panel.sessionId)?.agent_runtime;
    if (this.fleet && runtime === 'omp-fleet') return this.fleet;
    return this.structured.get(laneOfPanel(this.services, panel)) ?? this.claude;
  }

  /** For a new chat. In a terminal its agent starts at once, so that it can be typed to. */
  async open(panel: ToolPanel): Promise<void> {
    const { claudePanelManager } = this.services;
    claudePanelManager.registerPanel(panel.id, panel.sessionId, panel.state.customState);
    await this.terminals.relayOrSpawnPtyPanel(panel, null);
  }

  /** For somebody who has begun to write: the agent starts meanwhile, if it can. */
  async prepare(panel: ToolPanel): Promise<void> {
    const manager = managerOfLane(this.services, laneOfPanel(this.services, panel));
    if (!manager || !isEarlyStarter(manager)) return;
    const { session } = requireChat(this.services, panel.id);
    const place = { panelId: panel.id, sessionId: session.id, worktreePath: session.worktree_path };
    await manager.prepareChat({ ...place, ...readTurnSettings(this.services, panel) });
  }

  /** Resolves once the agent has the message, or once it waits for the end of the turn. */
  async send(panel: ToolPanel, { text, id, ...chosen }: Message): Promise<MessageDelivery> {
    if (await this.terminals.relayOrSpawnPtyPanel(panel, text)) return { queued: false };
    const lane = this.laneOf(panel);
    if (lane.canQueue && lane.isBusy(panel.id)) return this.enqueue(panel, id, text);
    // An agent may take seconds to start, and the person's field is empty already.
    const delivery = this.waiting.send(panel.id, text, id);
    try {
      await lane.startTurn(panel.id, text, chosen);
    } catch (error) {
      // Nobody is left to hear of it, and the next start lets the message wait.
      if (this.isPaused) return new Promise(() => {});
      delivery.confirm(); // it is back in the field
      throw error;
    }
    delivery.confirm(); // it is in the conversation
    return { queued: false };
  }

  /** Keeps the message until the turn is over. A terminal takes it at once. */
  async queue(panel: ToolPanel, { text, id }: Message): Promise<MessageDelivery> {
    if (await this.terminals.relayOrSpawnPtyPanel(panel, text)) return { queued: false };
    return this.enqueue(panel, id, text);
  }

  private enqueue(panel: ToolPanel, id: string, text: string): MessageDelivery {
    // Nobody would take it at the end of the turn, and it would wait without a word.
    assertAgentProviderAllowed(providerForRuntime(laneOfPanel(this.services, panel)), 'this chat turn');
    this.laneOf(panel).enqueue(panel.id, id, text);
    return { queued: true };
  }

  /** Opens a terminal that has ended where its agent left off. False when the chat has none. */
  resume(panel: ToolPanel, start: Omit<TerminalStart, 'text'>): Promise<boolean> {
    return this.terminals.resume(panel, start);
  }

  /** The program ends, and the ends of turns begin no others: what waits is there after the next start. */
  pause(): void {
    this.isPaused = true;
    this.claude.pause();
    for (const lane of this.structured.values()) lane.pause();
  }

  /** Leaves what waits there alone until a person goes on. Comes before the panel's agent is stopped. */
  hold(panelId: string): void {
    for (const lane of this.structured.values()) lane.hold(panelId);
  }
}
