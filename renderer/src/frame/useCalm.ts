import { useState } from 'react';
import { useValue, Value } from '../data/store';

const AFTER_KEY_MS = 1000;
/** A pointer that rests somewhere is forgotten, and must not keep back who needs the person. */
const AFTER_MOVE_MS = 1000;

/**
 * What the person is about to do. Before a click nothing may move under the pointer. While they type, lines keep
 * their places, and new ones stand at the end of their group at once.
 */
export type Aim = 'click' | 'type' | undefined;

const aim = new Value<Aim>(undefined);

export const useAim = (): Aim => useValue(aim);

/** Watches the pointer over `region` and every key. Returns the function that stops it. */
export function watchAim(region: HTMLElement): () => void {
  const aims = new Map<NonNullable<Aim>, ReturnType<typeof setTimeout>>();
  const changed = () => aim.set(aims.has('click') ? 'click' : aims.has('type') ? 'type' : undefined);
  const end = (by: NonNullable<Aim>) => {
    clearTimeout(aims.get(by));
    aims.delete(by);
    changed();
  };
  const begin = (by: NonNullable<Aim>, ms: number) => {
    clearTimeout(aims.get(by));
    aims.set(
      by,
      setTimeout(() => end(by), ms),
    );
    changed();
  };
  const point = () => begin('click', AFTER_MOVE_MS);
  const leave = () => end('click');
  const pressKey = () => begin('type', AFTER_KEY_MS);
  const pointing = ['pointermove', 'pointerdown'];
  for (const event of pointing) region.addEventListener(event, point, true);
  region.addEventListener('pointerleave', leave);
  window.addEventListener('keydown', pressKey, true);
  return () => {
    for (const event of pointing) region.removeEventListener(event, point, true);
    region.removeEventListener('pointerleave', leave);
    window.removeEventListener('keydown', pressKey, true);
    end('click');
    end('type');
  };
}

/**
 * What the rail shows. Before a click that is what it showed already; while the person types, what `keepPlaces` makes
 * of it and of `current`, which stays the same object until something changes.
 */
export function useCalm<T>(current: T, keepPlaces: (shown: T, current: T) => T): T {
  const isAimingTo = useAim();
  const [calm, setCalm] = useState({ shown: current, from: current });
  if (isAimingTo === 'click' || (isAimingTo === 'type' && calm.from === current)) return calm.shown;
  const shown = isAimingTo === 'type' ? keepPlaces(calm.shown, current) : current;
  if (calm.from !== current || calm.shown !== shown) setCalm({ shown, from: current });
  return shown;
}

/** Those that are known keep their order, and what is new comes after them. */
export function inPlaces<T>(shown: readonly T[], current: readonly T[], keyOf: (one: T) => string): T[] {
  const latest = new Map(current.map((one) => [keyOf(one), one]));
  const kept = shown.map((one) => latest.get(keyOf(one)) ?? one);
  const known = new Set(shown.map(keyOf));
  return [...kept, ...current.filter((one) => !known.has(keyOf(one)))];
}
