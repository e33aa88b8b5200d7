import { reasonOf } from '../data/answers';
import { Value } from '../data/store';
import { type WayOut, wayOutOf } from '../settings/wayOut';

export interface ToastMessage {
  id: number;
  text: string;
  /** Takes back what was just done. */
  undo?: () => unknown;
  /** What the person can do about it. */
  wayOut?: WayOut;
  /** For what could not be taken back: it only happens once nobody has asked for that. */
  settle?: () => unknown;
}

export const toasts = new Value<readonly ToastMessage[]>([]);

let lastId = 0;

/** Tells what has happened, and offers to take it back for eight seconds. */
export function showToast(message: Omit<ToastMessage, 'id'>): void {
  const isAgain = !message.undo && toasts.get().at(-1)?.text === message.text;
  if (isAgain) return;
  lastId += 1;
  const toast = { ...message, id: lastId };
  toasts.update((shown) => [...shown, toast]);
}

/** For what a click or a key has begun: says why, when it could not be done. */
export async function attempt(work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    showRefusal(error);
  }
}

export const showRefusal = (error: unknown): void =>
  showToast({ text: reasonOf(error), wayOut: wayOutOf(error) });

export function closeToast(id: number): void {
  void remove(id)?.settle?.();
}

export function undoToast(id: number): void {
  void remove(id)?.undo?.();
}

/** The window closes, which takes nothing back. */
export function closeAllToasts(): void {
  for (const { id } of toasts.get()) closeToast(id);
}

function remove(removedId: number): ToastMessage | undefined {
  const removed = toasts.get().find(({ id }) => id === removedId);
  toasts.update((shown) => shown.filter((toast) => toast !== removed));
  return removed;
}
