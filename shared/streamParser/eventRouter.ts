export type EventHandler<Event> = (event: Event) => void;

/**
 * Delivers the events of each run to whoever follows that run.
 *
 * Delivery is done when `emitForRun` returns, so an event is stored before anybody is told of it. The
 * router catches nothing: a handler that throws stops the later ones, and the sender sees the error.
 */
export class EventRouter<Event> {
  private readonly handlersOfRun = new Map<string, readonly EventHandler<Event>[]>();

  emitForRun(runId: string, event: Event): void {
    // The lists are replaced, never changed, so a handler may leave while an event is under way.
    for (const handler of this.handlersOfRun.get(runId) ?? []) handler(event);
  }

  /** Returns the function that ends this registration. */
  onRun(runId: string, handler: EventHandler<Event>): () => void {
    const registration: EventHandler<Event> = (event) => handler(event);
    this.handlersOfRun.set(runId, [...(this.handlersOfRun.get(runId) ?? []), registration]);
    return () => {
      const remaining = this.handlersOfRun.get(runId)?.filter((other) => other !== registration) ?? [];
      if (remaining.length > 0) this.handlersOfRun.set(runId, remaining);
      else this.handlersOfRun.delete(runId);
    };
  }

  /** For the end of a whole run, when every follower goes. */
  clearRun(runId: string): void {
    this.handlersOfRun.delete(runId);
  }
}
