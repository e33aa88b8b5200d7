/*
 * Renders the rail's asks in two parts: a front section with at most two pinned asks, and a
 * scrolling part with further ones above the children. useRailAsks derives the list, the front ask
 * and the slip together and passes them through useCalm, while the heading and the live mark read
 * the current state directly. Opening an ask goes through the desk, which remembers what is being
 * gone to.
 */
import { type ReactNode, useId, useMemo, useState } from 'react';
import { Ago } from '../components/basics/Ago';
import { Key } from '../components/basics/Key';
import { classes } from '../components/classes';
import { RailItem, RailItemContent } from '../components/rail/RailItem';
import { RailMore } from '../components/rail/RailMore';
import { goTo, usePlace } from '../frame/journey';
import { screenOf } from '../frame/place';
import { inPlaces, useCalm } from '../frame/useCalm';
import { AskAnswers } from './AskAnswers';
import type { Ask } from './ask';
import { askInShort, firstOfEach, fitsIn, holderOf, NAMED_IN_RAIL } from './frontAsk';
import { useAskDesk, useAsks } from './useAsks';

/**
 * Who needs the person, before everybody else in the rail. The front ask stays in sight, however far one scrolls, and
 * one of them can be answered right here.
 */
export function AskedRail({ children }: { children?: ReactNode }) {
  const headingId = useId();
  const { asks, front, slip } = useRailAsks();
  // Front and slip are often the same ask, which must then appear once. They differ when the sheet
  // already shows the front one, and either may be undefined.
  const pinned = [front, slip].filter((ask, index, both) => ask && both.indexOf(ask) === index);
  // Compared by holder and not by id, so that a session with a pinned ask is not named again
  // through another of its asks.
  const others = asks.filter((ask) => !pinned.some((one) => one && holderOf(one) === holderOf(ask)));
  // The pinned ones use up part of the five. With two pinned and five others, three are named here
  // and the link says "2 more in Review".
  const named = others.slice(0, NAMED_IN_RAIL - pinned.length);
  return (
    <>
      {asks.length > 0 && (
        <section className="rail-front" aria-labelledby={headingId}>
          <Heading id={headingId} />
          {pinned.map((ask) => ask && <RailAsk key={ask.id} ask={ask} isSlip={ask === slip} />)}
        </section>
      )}
      <div className="rail-scroll">
        {named.length > 0 && (
          <div>
            {named.map((ask) => (
              <RailAsk key={ask.id} ask={ask} />
            ))}
            {others.length > named.length && (
              <RailMore onClick={() => goTo({ view: 'inbox' })}>
                {others.length - named.length} more in Review
              </RailMore>
            )}
          </div>
        )}
        {children}
      </div>
    </>
  );
}

interface RailAsks {
  /** One for each session or run. */
  asks: readonly Ask[];
  /**
   * chooseFront leaves this undefined only when nothing waits.
   */
  front: Ask | undefined;
  /** The first that one does not read on the sheet anyway. */
  slip: Ask | undefined;
}

function useRailAsks(): RailAsks {
  const { waiting, front, onSheet } = useAsks();
  // Keeps the same object until one of the three inputs changes; otherwise useCalm would get a new
  // one on each render.
  const current = useMemo(() => {
    const asks = firstOfEach(waiting, front);
    return { asks, front, slip: asks.find(({ id }) => !onSheet.has(id)) };
  }, [waiting, front, onSheet]);
  // keepPlaces takes front and slip from the current state as they are. Only the list goes through
  // inPlaces, matched by holder, so another ask of the same session counts as the same entry.
  return useCalm(current, keepPlaces);
}

/** Only the front ask changes its place: its answers must be seen. */
const keepPlaces = (shown: RailAsks, current: RailAsks): RailAsks => ({
  ...current,
  asks: inPlaces(shown.asks, current.asks, holderOf),
});

/** It counts those who wait now, whatever the rail still shows. */
function Heading({ id }: { id: string }) {
  const { waiting, front } = useAsks();
  const count = firstOfEach(waiting, front).length;
  if (count === 0) {
    return (
      <h2 className="group answered" id={id}>
        Answered
      </h2>
    );
  }
  return (
    <h2 className="group ask" id={id}>
      <span className="circled">{count}</span> {count === 1 ? 'needs you' : 'need you'}
      <span className="grow" />
      <Key of="mod+j">next</Key>
    </h2>
  );
}

const NEW_FOR_MS = 2000;

/**
 * The age comes from the ask and not from mounting: one that moves between the pinned and the
 * scrolling part is mounted anew, but does not fade in again once it is two seconds old.
 */
function RailAsk({ ask, isSlip }: { ask: Ask; isSlip?: boolean }) {
  // A new one fades in. Those that only change their look do not.
  const [isNew] = useState(() => Date.now() - ask.since < NEW_FOR_MS);
  return (
    <div className={isNew ? 'arriving' : undefined}>
      {isSlip ? <AskSlip ask={ask} /> : <AskItem ask={ask} />}
    </div>
  );
}

function useIsOpen({ place }: Ask): boolean {
  const open = usePlace();
  if (!open || screenOf(open) !== screenOf(place)) return false;
  // Only a place that names a tab needs that very tab to be open.
  return place.tab === undefined || place.tab === open.tab;
}

function AskItem({ ask }: { ask: Ask }) {
  const desk = useAskDesk();
  const outcome = useAsks().outcomes.get(ask.id);
  // Only a given answer turns the item to 'done'. After a refusal the ask waits again and shows
  // its question.
  const given = outcome?.kind === 'given' ? outcome.text : undefined;
  return (
    <RailItem
      mark={given ? 'done' : 'ask'}
      title={ask.title}
      meta={<Ago then={ask.since} />}
      about={given ?? askInShort(ask)}
      isOpen={useIsOpen(ask)}
      isUnseen={!given}
      onOpen={() => desk.read(ask)}
    />
  );
}

/**
 * desk.read notes the ask as the one to be read before it changes the place, and the note stays
 * until hasArrivedAt is called for that ask. A bare goTo would leave no such note.
 */
function AskSlip({ ask }: { ask: Ask }) {
  const desk = useAskDesk();
  // Compared by id, because a source may offer the same ask again as a new object.
  const isFront = useAsks().front?.id === ask.id;
  return (
    <article className={classes('slip', isFront && 'live', useIsOpen(ask) && 'on')}>
      <button type="button" className="item unread" onClick={() => desk.read(ask)}>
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
