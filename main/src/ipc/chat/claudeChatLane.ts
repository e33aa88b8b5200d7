/*
 * Brings a person's message to the Claude agent of a panel, as a first start or as a continuation
 * with the earlier conversation. Messages arrive directly through startTurn, or from the SDK
 * manager's queue through the callback that deliverQueuedInput registers, which ends in startTurn
 * too. The lane keeps no state itself: the queue and the knowledge of running turns are the
 * manager's. Waiting messages reach startTurn only between deliverQueuedInput and pause.
 */
import type { QueuedInput } from '../../../../shared/types/conversation';
import type { ToolPanel } from '../../../../shared/types/panels';
import type { ClaudePanelManager } from '../../services/panels/claude';
import { type ClaudeSdkManagerLike, isClaudeSdkManagerLike } from '../../services/panels/laneSeams';
import type { ChatLane } from './chatLane';
import { type ChatServices, readTurnSettings, requireChat } from './chatServices';

export interface ClaudeChatDeps extends ChatServices {
  claudePanelManager: ClaudePanelManager;
}

/** Claude Code through its agent SDK. Its manager keeps the waiting messages, and gives them back as one. */
export class ClaudeChatLane implements ChatLane {
  constructor(private readonly deps: ClaudeChatDeps) {}

  /** Undefined in a demonstration, whose agents keep nothing. */
  private get manager(): ClaudeSdkManagerLike | undefined {
    const { claudeCodeManager: manager } = this.deps;
    return manager && isClaudeSdkManagerLike(manager) ? manager : undefined;
  }

  get canQueue(): boolean {
    return this.manager !== undefined;
  }

  isBusy(panelId: string): boolean {
    return this.manager?.hasTurnInFlightForPanel(panelId) ?? false;
  }

  async startTurn(
    panelId: string,
    text: string,
    chosen?: { model?: string; fastMode?: boolean },
  ): Promise<void> {
    const { sessionManager, claudePanelManager } = this.deps;
    const { panel, session } = requireChat(this.deps, panelId);
    const turn = {
      panelId,
      worktreePath: session.worktree_path,
      prompt: text,
      ...readTurnSettings(this.deps, panel, chosen),
    };
    // Read before the new message is stored, so that the prompt is not in its own history.
    const conversationHistory = sessionManager.getPanelConversationMessages(panelId);
    // Both signs must agree: a panel without a Claude session id but with two stored messages is
    // continued, and those two go along.
    if (this.isFresh(panel) && conversationHistory.length === 0) {
      await claudePanelManager.startPanel({ ...turn, permissionMode: session.permission_mode ?? undefined });
    } else {
      await claudePanelManager.continuePanel({ ...turn, conversationHistory });
    }
    // Comes after the await, so a start or continuation that rejects skips it and leaves no
    // message behind.
    sessionManager.addPanelConversationMessage(panelId, 'user', text);
  }

  private isFresh({ id }: ToolPanel): boolean {
    return this.deps.sessionManager.getPanelClaudeSessionId(id) === undefined;
  }

  enqueue(panelId: string, id: string, text: string): void {
    this.manager?.enqueuePanelInput(panelId, id, text);
    // The turn may have ended after the caller found the panel busy, and then no later end would
    // send the message.
    this.manager?.flushPanelInputQueueIfIdle(panelId);
  }

  listQueued(panelId: string): QueuedInput[] {
    return this.manager?.listPanelInputQueue(panelId) ?? [];
  }

  dequeue(panelId: string, id: string): boolean {
    return this.manager?.dequeuePanelInput(panelId, id) ?? false;
  }

  /** From now on the manager's waiting messages reach their agents. */
  deliverQueuedInput(): void {
    // Passes no chosen model or fast mode, so a message that waited runs with the settings stored
    // at delivery.
    this.manager?.setPanelInputDeliverer(async (panelId, text) => {
      // A chat that was closed meanwhile has nobody left to answer.
      if (this.deps.panelManager.getPanel(panelId)) await this.startTurn(panelId, text);
    });
  }

  pause(): void {
    this.manager?.setPanelInputDeliverer(undefined);
  }
}
