import { useState } from 'react';
import { useValue, Value } from '../data/store';

const AFTER_KEY_MS = 1000;
/** A pointer that rests somewhere is forgotten, and must not keep back who needs the person. */
const AFTER_MOVE_MS = 1000;

/** True while the person is about to click or type, when nothing they aim at may move. */
const isAiming = new Value(false);

/** Watches the pointer over `region` and every key. Returns the function that stops it. */
export function watchAim(region: HTMLElement): () => void {
  const aims = new Map<'pointer' | 'key', ReturnType<typeof setTimeout>>();
  const end = (by: 'pointer' | 'key') => {
    clearTimeout(aims.get(by));
    aims.delete(by);
    isAiming.set(aims.size > 0);
  };
  const aim = (by: 'pointer' | 'key', ms: number) => {
    clearTimeout(aims.get(by));
    aims.set(
      by,
      setTimeout(() => end(by), ms),
    );
    isAiming.set(true);
  };
  const move = () => aim('pointer', AFTER_MOVE_MS);
  const leave = () => end('pointer');
  const pressKey = () => aim('key', AFTER_KEY_MS);
  region.addEventListener('pointermove', move);
  region.addEventListener('pointerleave', leave);
  window.addEventListener('keydown', pressKey, true);
  return () => {
    region.removeEventListener('pointermove', move);
    region.removeEventListener('pointerleave', leave);
    window.removeEventListener('keydown', pressKey, true);
    end('pointer');
    end('key');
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
