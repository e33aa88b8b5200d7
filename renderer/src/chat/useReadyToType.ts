import { type RefObject, useContext, useEffect } from 'react';
import { isFocusFree } from '../components/focus';
import { PaceContext } from '../data/store';

/**
 * Whoever opens a conversation can write at once. While an agent waits for an answer there, the keys belong to that;
 * and somebody who walks through the page by keyboard stays where they are.
 */
export function useReadyToType(field: RefObject<HTMLElement | null>, isAsked: boolean): void {
  const isVisible = useContext(PaceContext) === 'frame';
  useEffect(() => {
    const isFree = isFocusFree() || document.activeElement?.closest('.rail');
    if (isVisible && !isAsked && isFree && !isChoosing()) field.current?.focus();
    // Only on arriving: an answer that was given meanwhile moves nothing.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [isVisible, field]);

  // What had the focus may be gone, as an ask is once it is answered. Nobody's words are lost for that.
  useEffect(() => {
    if (!isVisible) return;
    const takeWords = (event: KeyboardEvent) => {
      const isText = /^\S$/u.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey;
      const isFree = isFocusFree() || document.activeElement?.matches('.ask-card');
      if (isText && isFree && !isChoosing()) field.current?.focus();
    };
    window.addEventListener('keydown', takeWords);
    return () => window.removeEventListener('keydown', takeWords);
  }, [isVisible, field]);
}

/** A menu closes when the focus leaves it, and a conversation may arrive after one was opened. */
const isChoosing = (): boolean => document.querySelector('[role="menu"], [role="dialog"]') !== null;
