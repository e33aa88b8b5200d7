import { EventEmitter } from 'node:events';

/** Names each event and the arguments that its listeners get. */
export type EventMap = Record<string, unknown[]>;

/** What others see of an object that has events. Each `on` answers the function that removes the listener. */
export interface EventSource<Events extends EventMap> {
  on<Name extends keyof Events & string>(name: Name, listener: (...args: Events[Name]) => void): () => void;
}

/** The side that owns the events. */
export class Events<Map extends EventMap> implements EventSource<Map> {
  private readonly emitter = new EventEmitter().setMaxListeners(0);

  on<Name extends keyof Map & string>(name: Name, listener: (...args: Map[Name]) => void): () => void {
    const own = (...args: unknown[]) => listener(...(args as Map[Name]));
    this.emitter.on(name, own);
    return () => void this.emitter.off(name, own);
  }

  emit<Name extends keyof Map & string>(name: Name, ...args: Map[Name]): void {
    this.emitter.emit(name, ...args);
  }
}
