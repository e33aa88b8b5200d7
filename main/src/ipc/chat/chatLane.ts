import type { QueuedInput } from '../../../../shared/types/conversation';

/** A structured way to the agents of chats: one message is one turn, and what comes in between waits. */
export interface ChatLane {
  /** False where messages cannot wait, as in a demonstration. */
  readonly canQueue: boolean;
  /** Whether a message would have to wait now. */
  isBusy(panelId: string): boolean;
  /** Resolves once the agent has the message. Rejects when it does not get it; nothing is stored then. */
  startTurn(panelId: string, text: string, chosen?: { model?: string; fastMode?: boolean }): Promise<void>;
  /** Keeps the message until the panel rests, and sends it at once when it does already. */
  enqueue(panelId: string, id: string, text: string): void;
  listQueued(panelId: string): QueuedInput[];
  /** False when no such message waits. */
  dequeue(panelId: string, id: string): boolean;
}
