/*
 * Renders the waiting asks as a group of the rail, one for each session or run. Two views of the
 * same state run through it: the list is built from what useCalm returns, while the heading and
 * the live mark follow the state as it is now. One ask becomes a slip with its answers, and the
 * others are plain items that lead to their place.
 */
import { type ReactNode, useId, useState } from 'react';
import { Ago } from '../components/basics/Ago';
import { Key } from '../components/basics/Key';
import { classes } from '../components/classes';
import { RailItem, RailItemContent } from '../components/rail/RailItem';
import { goTo, usePlace } from '../frame/journey';
import { screenOf } from '../frame/place';
import { useCalm } from '../frame/useCalm';
import { AskAnswers } from './AskAnswers';
import { type Ask, placeToRead } from './ask';
import { askInShort, firstOfEach, fitsIn } from './frontAsk';
import { useAsks } from './useAsks';

/** Who needs the person, first in the rail. One of them can be answered right here. */
export function AskRailGroup() {
  const headingId = useId();
  const now = useAsks();
  const calm = useCalm(now);
  const asks = firstOfEach(calm.waiting, calm.front);
  // This return must stay below the hooks above, which have to run on each render.
  if (asks.length === 0) return null;
  const slip = asks.find(({ id }) => !calm.onSheet.has(id));
  // Counted from the current state, so it can be 0 while the list still has entries; the heading
  // then says "Answered".
  const count = firstOfEach(now.waiting, now.front).length;
  return (
    <section aria-labelledby={headingId}>
      {count > 0 ? (
        <h2 className="group ask" id={headingId}>
          <span className="circled">{count}</span> {count === 1 ? 'needs you' : 'need you'}
          <span className="grow" />
          <Key of="mod+j">next</Key>
        </h2>
      ) : (
        <h2 className="group answered" id={headingId}>
          Answered
        </h2>
      )}
      {asks.map((ask) => (
        <Arriving key={ask.id} since={ask.since}>
          {ask === slip ? <AskSlip ask={ask} isFront={ask.id === now.front?.id} /> : <AskItem ask={ask} />}
        </Arriving>
      ))}
    </section>
  );
}

const NEW_FOR_MS = 2000;

/** A new ask fades in. Those that only change their look do not. */
function Arriving({ since, children }: { since: number; children: ReactNode }) {
  // The initialiser runs once, on mounting, so the class does not vanish when a later render comes
  // after the two seconds. An ask 1500 ms old fades in, one of 2000 ms does not.
  const [isNew] = useState(() => Date.now() - since < NEW_FOR_MS);
  return <div className={isNew ? 'arriving' : undefined}>{children}</div>;
}

function useIsOpen({ place }: Ask): boolean {
  const open = usePlace();
  if (!open || screenOf(open) !== screenOf(place)) return false;
  // A place without a tab counts as open on whichever tab of its screen is shown.
  return place.tab === undefined || place.tab === open.tab;
}

function AskItem({ ask }: { ask: Ask }) {
  const outcome = useAsks().outcomes.get(ask.id);
  // Stays undefined for a refused answer, so the item keeps its ask mark and its question.
  const given = outcome?.kind === 'given' ? outcome.text : undefined;
  return (
    <RailItem
      mark={given ? 'done' : 'ask'}
      title={ask.title}
      meta={<Ago then={ask.since} />}
      about={given ?? askInShort(ask)}
      isOpen={useIsOpen(ask)}
      isUnseen={!given}
      onOpen={() => goTo(placeToRead(ask))}
    />
  );
}

function AskSlip({ ask, isFront }: { ask: Ask; isFront: boolean }) {
  // A subject is 'long' beyond four lines of 30 columns: 120 characters without a break still fit,
  // 121 wrap to a fifth line.
  return (
    <article className={classes('slip', isFront && 'live', useIsOpen(ask) && 'on')}>
      <button type="button" className="item unread" onClick={() => goTo(placeToRead(ask))}>
        <RailItemContent mark="ask" title={ask.title} meta={<Ago then={ask.since} />} />
        <span className="about">{ask.question}</span>
        {ask.subject && (
          <code className={classes('subject', !fitsIn('rail', ask.subject) && 'long')}>{ask.subject}</code>
        )}
      </button>
      <AskAnswers ask={ask} surface="rail" />
    </article>
  );
}
