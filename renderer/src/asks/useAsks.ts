import {
  createContext,
  type RefCallback,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useRef,
} from 'react';
import { PaceContext, useValue } from '../data/store';
import type { Ask } from './ask';
import type { AskDesk, AskState, Outcome } from './askDesk';
import type { SmallSurface } from './frontAsk';
import { isCovered, whileInView } from './inView';

export const AskDeskContext = createContext<AskDesk | undefined>(undefined);

export function useAskDesk(): AskDesk {
  const desk = useContext(AskDeskContext);
  if (!desk) throw new Error('Asks are shown outside the application frame.');
  return desk;
}

export const useAsks = (): AskState => useValue(useAskDesk().state);

/** Hands everything that one source asks to the desk, for as long as the source is mounted. */
export function useAskSource(source: string, asks: readonly Ask[]): void {
  const desk = useAskDesk();
  useEffect(() => desk.offer(source, asks), [desk, source, asks]);
  useEffect(() => () => desk.offer(source, []), [desk, source]);
}

interface ShownAsk {
  isFront: boolean;
  outcome: Outcome | undefined;
}

export function useShownAsk(askId: string): ShownAsk {
  const { front, outcomes } = useAsks();
  return { isFront: front?.id === askId, outcome: outcomes.get(askId) };
}

/** For a screen on which one turns from ask to ask: the answer keys belong to the one that is open. */
export function useTurnedTo(askId: string): void {
  const desk = useAskDesk();
  const isVisible = useContext(PaceContext) === 'frame';
  useEffect(() => (isVisible ? desk.turnTo(askId) : undefined), [desk, askId, isVisible]);
}

/** For whoever draws the answers of an ask: keys count only while one sees them. */
export function useVisibleAnswers(askId: string, surface: 'sheet' | SmallSurface): RefCallback<HTMLElement> {
  const desk = useAskDesk();
  return useCallback(
    (answers: HTMLElement | null) =>
      answers
        ? whileInView(answers, () => desk.showAnswers(askId, surface, () => isCovered(answers)))
        : undefined,
    [desk, askId, surface],
  );
}

/** For where an ask can be read in full: whoever comes for it has it in sight, and goes on from there by keyboard. */
export function useArrival(askId: string): RefObject<HTMLElement | null> {
  const desk = useAskDesk();
  const element = useRef<HTMLElement>(null);
  const isAwaited = useAsks().toRead === askId;
  const isVisible = useContext(PaceContext) === 'frame';
  useEffect(() => {
    if (!isAwaited || !isVisible) return;
    element.current?.scrollIntoView({ block: 'nearest' });
    element.current?.focus({ preventScroll: true });
    desk.hasArrivedAt(askId);
  }, [desk, askId, isAwaited, isVisible]);
  return element;
}
