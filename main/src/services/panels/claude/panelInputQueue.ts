import type { QueuedInput } from '../../../../../shared/types/conversation';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { errorMessage } from '../../../utils/errorMessage';

export type { QueuedInput };

export type PanelInputDeliverer = (panelId: string, text: string) => unknown;

/** What people type into a chat while its agent is at work. It becomes one message when the agent rests. */
export class PanelInputQueue {
  /** A panel without messages has no entry. */
  readonly queues = new Map<string, QueuedInput[]>();
  deliverer: PanelInputDeliverer | undefined;

  constructor(private readonly logger: LoggerLike) {}

  add(panelId: string, id: string, text: string): void {
    const trimmed = text.trim();
    if (trimmed) this.queues.set(panelId, [...this.list(panelId), { id, text: trimmed }]);
  }

  /** False when it was sent already. */
  take(panelId: string, id: string): boolean {
    const queue = this.list(panelId);
    const index = queue.findIndex((entry) => entry.id === id);
    if (index < 0) return false;
    const rest = queue.toSpliced(index, 1);
    if (rest.length > 0) this.queues.set(panelId, rest);
    else this.queues.delete(panelId);
    return true;
  }

  list(panelId: string): QueuedInput[] {
    return [...(this.queues.get(panelId) ?? [])];
  }

  drain(panelId: string): void {
    const { deliverer } = this;
    const queue = this.list(panelId);
    if (!deliverer || queue.length === 0) return;
    this.queues.delete(panelId); // first, so that nothing is delivered twice
    const text = queue.map((entry) => entry.text).join('\n\n');
    // The turn that has just ended still holds the locks that the next one takes.
    setImmediate(async () => {
      try {
        await deliverer(panelId, text);
      } catch (error) {
        this.queues.set(panelId, [...queue, ...this.list(panelId)]); // the end of the next turn tries again
        this.logger.warn(
          `[ClaudeCodeManager] panel-input drain delivery failed for ${panelId}: ${errorMessage(error)}`,
        );
      }
    });
  }
}
