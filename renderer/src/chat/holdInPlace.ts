/** Keeps what one reads in a conversation where it is, while its rows come, go and change their height. */
import { measureElement, observeElementRect } from '@tanstack/react-virtual';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { Row, RowList } from './rows';

/** What one opens stays under the pointer, also at the end of the conversation, which else stays in sight. */
export function useHoldStill(): [isOpening: boolean, holdStill: () => void] {
  const [isOpening, setOpening] = useState(false);
  useEffect(() => {
    if (!isOpening) return;
    const timer = setTimeout(() => setOpening(false), OPENING_MS);
    return () => clearTimeout(timer);
  }, [isOpening]);
  return [isOpening, () => setOpening(true)];
}

const OPENING_MS = 100;

/**
 * When the last question is answered, its room stays until what comes next has filled it. Else all above would jump
 * down, and up again with the next question.
 */
export function useRoomOfAnswered(
  rows: readonly Row[],
  heightPx: number,
  keep: (roomPx: number) => void,
): void {
  const isAsked = rows.at(-1)?.kind === 'ask';
  const before = useRef({ isAsked, heightPx, fullPx: 0 });
  useLayoutEffect(() => {
    const hasAnswered = before.current.isAsked && !isAsked;
    const fullPx = hasAnswered ? before.current.heightPx : before.current.fullPx;
    before.current = { isAsked, heightPx, fullPx };
    keep(isAsked ? 0 : Math.max(0, fullPx - heightPx));
  }, [isAsked, heightPx, keep]);
}

/** A hidden screen has no size, and keeps the one it had. */
export const observeWhileShown: typeof observeElementRect = (list, tell) =>
  observeElementRect(list, (rect) => rect.height > 0 && tell(rect));

export function measureWhileShown(
  element: HTMLElement,
  entry: ResizeObserverEntry | undefined,
  list: RowList,
): number {
  const isShown = element.getClientRects().length > 0;
  const known = list.itemSizeCache.get(String(list.options.getItemKey(list.indexFromElement(element))));
  return isShown || known === undefined ? measureElement(element, entry, list) : known;
}
