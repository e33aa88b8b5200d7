import type { PanelEvent } from '../../../shared/types/panels';
import type { LoggerLike } from '../../../shared/types/seams';

export type PanelEventListener = (event: PanelEvent) => void;

/** Tells panels what happens in others. Every subscription hears every event and picks its own. */
export class PanelEventBus {
  private readonly listeners = new Map<string, PanelEventListener[]>();

  constructor(private readonly logger: LoggerLike) {}

  subscribePanel(panelId: string, listener: PanelEventListener): void {
    this.listeners.set(panelId, [...(this.listeners.get(panelId) ?? []), listener]);
  }

  unsubscribePanel(panelId: string): void {
    this.listeners.delete(panelId);
  }

  /** A listener that fails harms neither the others nor the one who tells. */
  emitPanelEvent(event: PanelEvent): void {
    for (const listener of [...this.listeners.values()].flat()) {
      try {
        listener(event);
      } catch (error) {
        this.logger.warn(`[PanelEventBus] A listener of ${event.type} failed`, { error: String(error) });
      }
    }
  }
}

export const panelEventBus = new PanelEventBus(console);
