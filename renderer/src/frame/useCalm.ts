import { useState } from 'react';
import { useValue, Value } from '../data/store';

const AFTER_KEY_MS = 1000;

/** True while the person is about to click or type, when nothing they aim at may move. */
export const isAiming = new Value(false);

/** Watches the pointer over `region` and every key. Returns the function that stops it. */
export function watchAim(region: HTMLElement): () => void {
  let isOver = false;
  let afterKey: ReturnType<typeof setTimeout> | undefined;
  const judge = () => isAiming.set(isOver || afterKey !== undefined);
  const enter = () => {
    isOver = true;
    judge();
  };
  const leave = () => {
    isOver = false;
    judge();
  };
  const pressKey = () => {
    clearTimeout(afterKey);
    afterKey = setTimeout(() => {
      afterKey = undefined;
      judge();
    }, AFTER_KEY_MS);
    judge();
  };
  region.addEventListener('pointerenter', enter);
  region.addEventListener('pointerleave', leave);
  window.addEventListener('keydown', pressKey, true);
  return () => {
    region.removeEventListener('pointerenter', enter);
    region.removeEventListener('pointerleave', leave);
    window.removeEventListener('keydown', pressKey, true);
    clearTimeout(afterKey);
    isAiming.set(false);
  };
}

/**
 * What the rail shows, and in which order: as it was while the person aims, as it is otherwise.
 * `current` stays the same object until something changes. What the person has just caused need not wait.
 */
export function useCalm<T>(current: T, isCaused: (shown: T) => boolean = () => false): T {
  const isBusy = useValue(isAiming);
  const [shown, setShown] = useState(current);
  const mustWait = isBusy && !isCaused(shown);
  if (!mustWait && shown !== current) setShown(current);
  return mustWait ? shown : current;
}
