/** Keeps what one reads in a conversation where it is, while its rows come, go and change their height. */
import { measureElement, observeElementRect } from '@tanstack/react-virtual';
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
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

export interface End {
  isAt: boolean;
  go: () => void;
  /** Before something leads elsewhere: what was sought, or what the person opens. */
  letGo: () => void;
}

/**
 * Whoever is at the end stays there, whatever comes or changes its height, also while the conversation is hidden.
 * Only the person leaves it.
 */
export function useEnd(scroller: RefObject<HTMLElement | null>): End {
  const [isAt, setAt] = useState(true);
  const hold = useRef(() => {});
  const isFree = useRef(false);
  const last = useRef({ deedAt: Number.NEGATIVE_INFINITY, scrollTop: 0 });
  // Also after a row was measured, which draws the list anew.
  useLayoutEffect(() => {
    hold.current = () => {
      const element = scroller.current;
      if (!isAt || isFree.current || !element?.clientHeight) return;
      // Drawing what comes into sight is quicker than the news that the person has scrolled there.
      const hasLeft = isByHand(last.current.deedAt) && element.scrollTop < last.current.scrollTop;
      if (hasLeft) return;
      if (distanceToEnd(element) > 1) element.scrollTop = element.scrollHeight;
      last.current.scrollTop = element.scrollTop;
    };
    hold.current();
  });

  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const noteDeed = (event: Event) => {
      const isHovering = event.type === 'pointermove' && event instanceof PointerEvent && event.buttons === 0;
      if (!isHovering) last.current.deedAt = performance.now();
    };
    const look = () => {
      if (element.clientHeight === 0) return;
      if (isNearEnd(element)) setAt(true);
      else if (isByHand(last.current.deedAt)) setAt(false);
    };
    // The conversation is shown again, or the window has another size.
    const observer = new ResizeObserver(() => hold.current());
    observer.observe(element);
    for (const deed of SCROLLING_DEEDS) element.addEventListener(deed, noteDeed, { passive: true });
    element.addEventListener('scroll', look, { passive: true });
    return () => {
      observer.disconnect();
      for (const deed of SCROLLING_DEEDS) element.removeEventListener(deed, noteDeed);
      element.removeEventListener('scroll', look);
    };
  }, [scroller]);
  const letGo = () => {
    isFree.current = true;
    setTimeout(() => {
      isFree.current = false;
      if (scroller.current?.clientHeight) setAt(isNearEnd(scroller.current));
    }, BY_HAND_MS);
  };
  return { isAt, go: () => setAt(true), letGo };
}

/** Nearer to the end than this, the person reads along. */
export const AT_END_PX = 40;
/** For so long after one of these it is the person who scrolls, and not the list that finds out its rows' heights. */
const BY_HAND_MS = 400;
const SCROLLING_DEEDS = ['wheel', 'touchmove', 'pointerdown', 'pointermove', 'keydown'];

const isByHand = (deedAt: number): boolean => performance.now() - deedAt < BY_HAND_MS;

const distanceToEnd = ({ scrollHeight, clientHeight, scrollTop }: HTMLElement): number =>
  scrollHeight - clientHeight - scrollTop;

const isNearEnd = (element: HTMLElement | null): boolean =>
  element !== null && distanceToEnd(element) <= AT_END_PX;
