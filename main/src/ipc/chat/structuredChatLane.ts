import { AGENT_PROVIDER_LABELS, providerForRuntime } from '../../../../shared/agents';
import type { QueuedInput } from '../../../../shared/types/conversation';
import { type Delivery, WaitingMessages } from '../../database/repositories/waitingMessages';
import type { AgentLane } from '../../services/panelLanes';
import { untilAccepted } from '../../services/panels/ai/turnAcceptance';
import type { AbstractCliManager, CliExitEvent } from '../../services/panels/cli/AbstractCliManager';
import { errorMessage } from '../../utils/errorMessage';
import { isExitOfChat, restAfterExit } from './agentExit';
import type { ChatLane } from './chatLane';
import { type ChatServices, requireChat, requireManager } from './chatServices';
import { continueTurn, spawnTurn } from './launchTurn';

export interface StructuredLane {
  lane: AgentLane;
  /** Absent when this run of the program does not have the agent. */
  manager?: AbstractCliManager;
  /** Added to the system prompt of each turn. */
  briefing?: string;
}

/** A lane whose waiting messages are delivered here, since its manager knows of none. */
export function createStructuredChatLane(services: ChatServices, setup: StructuredLane): StructuredChatLane {
  const chats = new StructuredChatLane(services, setup);
  setup.manager?.on('exit', (exit: CliExitEvent) => {
    if (isExitOfChat(services, setup.lane, exit)) chats.finishTurn(exit);
  });
  return chats;
}

export class StructuredChatLane implements ChatLane {
  readonly canQueue = true;
  private readonly label: string;
  private readonly waiting: WaitingMessages;
  /** Panels whose agent does not have its message yet. */
  private readonly starting = new Set<string>();
  /** Panels whose agent somebody has stopped: what waits there stays until that person goes on. */
  private readonly held = new Set<string>();
  private isPaused = false;

  constructor(
    private readonly services: ChatServices,
    private readonly setup: StructuredLane,
  ) {
    this.label = AGENT_PROVIDER_LABELS[providerForRuntime(setup.lane)];
    this.waiting = new WaitingMessages(services.databaseService.getDb());
  }

  isBusy(panelId: string): boolean {
    return this.starting.has(panelId) || (this.setup.manager?.isPanelRunning(panelId) ?? false);
  }

  async startTurn(panelId: string, prompt: string, chosen?: { model?: string }): Promise<void> {
    const { databaseService, sessionManager, logger } = this.services;
    const { lane, briefing } = this.setup;
    const { panel, session } = requireChat(this.services, panelId);
    const manager = requireManager(this.services, lane);
    const launch = lane === 'pi-sdk' ? continueTurn : spawnTurn;
    const turn = { panel, session, prompt, briefing, model: chosen?.model };

    this.starting.add(panelId);
    this.held.delete(panelId);
    sessionManager.updateSession(session.id, { status: 'running' });
    try {
      await untilAccepted(manager, panelId, () => launch(this.services, manager, turn), {
        onAccepted: () => sessionManager.addPanelConversationMessage(panelId, 'user', prompt),
        onLateFailure: (error) =>
          logger.error(`[IPC] A ${this.label} turn of ${panelId} failed:`, { error: errorMessage(error) }),
      });
    } catch (error) {
      const { status, status_message } = session;
      databaseService.updateSession(session.id, { status, status_message }); // there is no turn
      sessionManager.refreshSessionFromDatabase(session.id);
      throw error;
    } finally {
      this.starting.delete(panelId);
    }
  }

  enqueue(panelId: string, id: string, text: string): void {
    this.waiting.add(panelId, text, id);
    this.held.delete(panelId);
    this.flushIfIdle(panelId); // the turn may have ended since the caller looked
  }

  /** Comes before the agent is stopped, or its end would begin the next turn. */
  hold(panelId: string): void {
    this.held.add(panelId);
  }

  pause(): void {
    this.isPaused = true;
  }

  listQueued(panelId: string): QueuedInput[] {
    return this.waiting.list(panelId);
  }

  dequeue(panelId: string, id: string): boolean {
    return this.waiting.remove(panelId, id);
  }

  finishTurn(exit: CliExitEvent): void {
    const { panelId, sessionId } = exit;
    const { panelManager, dispatchFacade } = this.services;
    const panels = panelManager.getPanelsForSession(sessionId);
    // Also on other lanes, or sent off by the agent that has just answered.
    const isSomebodyAtWork =
      panels.some(({ id }) => id !== panelId && this.isBusy(id)) ||
      dispatchFacade.hasTurnInFlightForSession(sessionId);
    if (!isSomebodyAtWork) restAfterExit(this.services, exit, this.held.has(panelId));
    this.flushIfIdle(panelId);
  }

  /** Sends what waits, as one message. */
  private flushIfIdle(panelId: string): void {
    if (!this.setup.manager || this.mustWait(panelId)) return;
    const delivery = this.waiting.take(panelId);
    // The turn that has just ended still holds the agent's place until its caller has returned.
    if (delivery) setImmediate(() => void this.deliver(panelId, delivery));
  }

  private async deliver(panelId: string, delivery: Delivery): Promise<void> {
    // Whoever was faster takes the messages along at the end of their turn.
    if (this.mustWait(panelId)) return delivery.putBack();
    try {
      await this.startTurn(panelId, delivery.text);
      delivery.confirm();
    } catch (error) {
      delivery.putBack();
      const reason = { error: errorMessage(error) };
      this.services.logger.error(
        `[IPC] ${this.label} panel-input queue delivery failed for ${panelId}:`,
        reason,
      );
    }
  }

  private mustWait(panelId: string): boolean {
    return this.isPaused || this.held.has(panelId) || this.isBusy(panelId);
  }
}
