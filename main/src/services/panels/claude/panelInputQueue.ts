import type { QueuedInput } from '../../../../../shared/types/conversation';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { type Delivery, WaitingMessages } from '../../../database/repositories/waitingMessages';
import { errorMessage } from '../../../utils/errorMessage';

export type { QueuedInput };

export type PanelInputDeliverer = (panelId: string, text: string) => unknown;

/** What people type into a chat while its agent is at work. It becomes one message when the agent rests. */
export class PanelInputQueue {
  private readonly waiting: WaitingMessages;
  deliverer: PanelInputDeliverer | undefined;

  constructor(
    db: DatabaseLike,
    private readonly logger: LoggerLike,
  ) {
    this.waiting = new WaitingMessages(db);
  }

  /** A panel without messages has no entry. */
  get queues(): Map<string, QueuedInput[]> {
    return this.waiting.listAll();
  }

  add(panelId: string, id: string, text: string): void {
    this.waiting.add(panelId, text, id);
  }

  /** False when it was sent already. */
  take(panelId: string, id: string): boolean {
    return this.waiting.remove(panelId, id);
  }

  list(panelId: string): QueuedInput[] {
    return this.waiting.list(panelId);
  }

  drain(panelId: string): void {
    const { deliverer } = this;
    if (!deliverer) return;
    try {
      const delivery = this.waiting.take(panelId);
      // The turn that has just ended still holds the locks that the next one takes.
      if (delivery) setImmediate(() => void this.deliver(panelId, delivery, deliverer));
    } catch (error) {
      this.warn(panelId, error); // the turn itself has ended well
    }
  }

  private async deliver(panelId: string, delivery: Delivery, deliverer: PanelInputDeliverer): Promise<void> {
    try {
      await deliverer(panelId, delivery.text);
      delivery.confirm();
    } catch (error) {
      delivery.putBack(); // the end of the next turn tries again
      this.warn(panelId, error);
    }
  }

  private warn(panelId: string, error: unknown): void {
    this.logger.warn(
      `[ClaudeCodeManager] panel-input drain delivery failed for ${panelId}: ${errorMessage(error)}`,
    );
  }
}
