import { createContext, useContext, useEffect } from 'react';
import { PaceContext, useValue } from '../data/store';
import type { Ask } from './ask';
import type { AskDesk, AskState, Outcome } from './askDesk';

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

/** For whoever shows an ask in full on the sheet; the rail then leaves the answers to it. */
export function useAskOnSheet(askId: string): ShownAsk {
  const desk = useAskDesk();
  const isVisible = useContext(PaceContext) === 'frame';
  useEffect(() => (isVisible ? desk.showOnSheet(askId) : undefined), [desk, askId, isVisible]);
  const { front, outcomes } = useAsks();
  return { isFront: front?.id === askId, outcome: outcomes.get(askId) };
}

/** For a screen on which one turns from ask to ask: the answer keys belong to the one that is open. */
export function useTurnedTo(askId: string | undefined): void {
  const desk = useAskDesk();
  const isVisible = useContext(PaceContext) === 'frame';
  const isWaiting = useAsks().waiting.some(({ id }) => id === askId);
  useEffect(() => {
    if (askId && isWaiting && isVisible) desk.bringToFront(askId);
  }, [desk, askId, isWaiting, isVisible]);
}

/** For whoever draws the answers of an ask: keys count only once they could be seen. */
export function useVisibleAnswers(askId: string): void {
  const desk = useAskDesk();
  const isVisible = useContext(PaceContext) === 'frame';
  useEffect(() => (isVisible ? desk.showAnswers(askId) : undefined), [desk, askId, isVisible]);
}
