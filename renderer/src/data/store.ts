import { createContext, useCallback, useContext, useSyncExternalStore } from 'react';
import { type Pace, type PaintSchedule, paints } from './paintSchedule';

/** One value that several parts of the page share: what is open, what was chosen. Changes show at once. */
export class Value<T> {
  private readonly listeners = new Set<() => void>();

  constructor(private current: T) {}

  get = (): T => this.current;

  set = (next: T): void => {
    if (Object.is(next, this.current)) return;
    this.current = next;
    for (const listener of [...this.listeners]) listener();
  };

  update = (change: (current: T) => T): void => this.set(change(this.current));

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };
}

/**
 * Live records by id. A change reaches only those who show that record, at most once per paint, so that
 * one agent's output never renders another agent's row.
 */
export class Records<T> {
  private readonly records = new Map<string, T>();
  private readonly listeners = new Map<string, Set<() => void>>();
  private ids: readonly string[] = [];

  constructor(private readonly schedule: PaintSchedule = paints) {}

  get = (id: string): T | undefined => this.records.get(id);

  /** Stays the same list until a record comes or goes. */
  getIds = (): readonly string[] => this.ids;

  set(id: string, record: T): void {
    const isNew = !this.records.has(id);
    this.records.set(id, record);
    this.tell(id);
    if (isNew) this.idsChanged();
  }

  update(id: string, change: (record: T | undefined) => T): void {
    this.set(id, change(this.records.get(id)));
  }

  delete(id: string): void {
    if (!this.records.delete(id)) return;
    this.tell(id);
    this.idsChanged();
  }

  subscribe(id: string, listener: () => void, pace: Pace = 'frame'): () => void {
    const notify = () => this.schedule.request(listener, pace);
    const listeners = this.listeners.get(id) ?? new Set();
    this.listeners.set(id, listeners.add(notify));
    return () => {
      listeners.delete(notify);
      if (listeners.size === 0) this.listeners.delete(id);
    };
  }

  subscribeToIds(listener: () => void): () => void {
    return this.subscribe(ALL_IDS, listener);
  }

  private idsChanged(): void {
    this.ids = [...this.records.keys()];
    this.tell(ALL_IDS);
  }

  private tell(id: string): void {
    for (const notify of this.listeners.get(id) ?? []) notify();
  }
}

/** No record has an empty id. */
const ALL_IDS = '';

/** 'slow' below a part that is mounted but hidden. */
export const PaceContext = createContext<Pace>('frame');

export function useValue<T>(value: Value<T>): T {
  return useSyncExternalStore(value.subscribe, value.get);
}

/** For whoever shows a part of it, and is drawn anew only when that is another one. `select` answers no new object. */
export function usePart<T, Part>(value: Value<T>, select: (current: T) => Part): Part {
  return useSyncExternalStore(value.subscribe, () => select(value.get()));
}

export function useRecord<T>(records: Records<T>, id: string): T | undefined {
  const pace = useContext(PaceContext);
  const subscribe = useCallback(
    (listener: () => void) => records.subscribe(id, listener, pace),
    [records, id, pace],
  );
  return useSyncExternalStore(subscribe, () => records.get(id));
}

export function useRecordIds<T>(records: Records<T>): readonly string[] {
  const subscribe = useCallback((listener: () => void) => records.subscribeToIds(listener), [records]);
  return useSyncExternalStore(subscribe, records.getIds);
}
