import type { ReactNode } from 'react';
import { ActionButton } from '../actions/ActionButton';
import type { Action } from '../actions/action';
import { AskAnswers } from '../asks/AskAnswers';
import type { Ask } from '../asks/ask';
import { useShownAsk, useTurnedTo } from '../asks/useAsks';
import { classes } from '../components/classes';

/** The answers to what is open, across the foot of its sheet. */
export function AnswerFoot({ ask, children }: { ask: Ask; children: ReactNode }) {
  const { isFront } = useShownAsk(ask.id);
  useTurnedTo(ask.id);
  return (
    <section className={classes('ask-foot', isFront && 'live')} aria-label={ask.question}>
      <AskAnswers ask={ask} surface="sheet" />
      <span className="grow" />
      {children}
    </section>
  );
}

/** Right below a question, where one reads what the answers mean. */
export function AnswersInPlace({ ask }: { ask: Ask }) {
  const { isFront } = useShownAsk(ask.id);
  useTurnedTo(ask.id);
  return (
    <section className={classes('in-place', isFront && 'live')} aria-label={ask.question}>
      <AskAnswers ask={ask} surface="sheet" />
    </section>
  );
}

/** For what nobody waits for: what one can do with it. */
export function ActionFoot({ actions, children }: { actions: readonly Action[]; children: ReactNode }) {
  return (
    <section className="ask-foot calm" aria-label="What to do with it">
      {actions.map((action) => (
        <ActionButton key={action.id} action={action} />
      ))}
      <span className="grow" />
      {children}
    </section>
  );
}
