import { Value } from '../data/store';

export interface ToastMessage {
  id: number;
  text: string;
  /** Takes back what was just done. */
  undo?: () => unknown;
}

export const toasts = new Value<readonly ToastMessage[]>([]);

let lastId = 0;

/** Tells what has happened, and offers to take it back for eight seconds. */
export function showToast(message: Omit<ToastMessage, 'id'>): void {
  lastId += 1;
  const toast = { ...message, id: lastId };
  toasts.update((shown) => [...shown, toast]);
}

export const closeToast = (closedId: number): void =>
  toasts.update((shown) => shown.filter(({ id }) => id !== closedId));
