/*
 * Renders one ask in full and marks whether it is in front, waits behind another or has been
 * answered. The article can be focused from code but stays out of the Tab order.
 */
import { AnswerKeys } from '../components/basics/Key';
import { classes } from '../components/classes';
import { AskAnswers } from './AskAnswers';
import type { Ask } from './ask';
import { useArrival, useShownAsk } from './useAsks';

/** An ask in its conversation, with everything one needs to judge it. */
export function AskCard({ ask }: { ask: Ask }) {
  const { isFront, outcome } = useShownAsk(ask.id);
  const arrival = useArrival(ask.id);
  // A refused answer does not count: the desk puts that ask back among the waiting, so the margin
  // has to say 'now' or 'then' again.
  const isAnswered = outcome?.kind === 'given';
  return (
    <article
      className={classes('ask-card', isFront ? 'live' : 'next', isAnswered && 'settled')}
      tabIndex={-1}
      ref={arrival}
    >
      <span className="mg">{!isAnswered && (isFront ? 'now' : 'then')}</span>
      <div className="body">
        <h2 className="row-x">
          <span className="grow">{ask.question}</span>
          {isFront && <AnswerKeys count={ask.answers.length} />}
        </h2>
        {ask.about && <p>{ask.about}</p>}
        {ask.subject && <code className="cmd">{ask.subject}</code>}
        <AskAnswers ask={ask} surface="sheet" />
      </div>
    </article>
  );
}
