/*
 * Renders the question, its answers and what the screen adds as children in one bar, which is live
 * while its ask is in front.
 */
import type { ReactNode } from 'react';
import { classes } from '../components/classes';
import { AskAnswers } from './AskAnswers';
import type { Ask } from './ask';
import { useArrival, useShownAsk } from './useAsks';

/** The screen's own question, across the foot of its sheet. */
export function AskFoot({ ask, children }: { ask: Ask; children?: ReactNode }) {
  const { isFront } = useShownAsk(ask.id);
  // useArrival can be called within the markup because nothing returns before it, so the order of
  // hooks never changes.
  return (
    <section
      className={classes('ask-foot', isFront && 'live')}
      aria-label={ask.question}
      tabIndex={-1}
      ref={useArrival(ask.id)}
    >
      <b className="ask-q">{ask.question}</b>
      <AskAnswers ask={ask} surface="sheet" />
      <span className="grow" />
      {ask.about && <span className="dim wide-only">{ask.about}</span>}
      {children}
    </section>
  );
}
