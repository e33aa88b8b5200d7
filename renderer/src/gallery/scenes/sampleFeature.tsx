/*
 * Supplies the made-up feature that the sample frame is filled with: its views, an action, a
 * search and the pieces of the rail. A click in the rail or on a search result calls goTo, and the
 * groups read the resulting place back through usePlace to mark the open item. The start dialog
 * takes another path: the action sets a shared value, and the background component listens to it.
 */
import { ChevronDown, Settings2 } from 'lucide-react';
import { useState } from 'react';
import { useAskSource } from '../../asks/useAsks';
import { Meter } from '../../components/rail/Meter';
import { RailGroup } from '../../components/rail/RailGroup';
import { RailItem } from '../../components/rail/RailItem';
import { useValue, Value } from '../../data/store';
import type { Feature } from '../../features';
import { goTo, usePlace } from '../../frame/journey';
import { asks, idle, running, type SampleSession } from '../samples';
import { SampleStart } from '../sections/OverlaySpecimens';
import { BacklogStage } from './BacklogScene';
import { RunAside, RunStage } from './RunScene';
import { SessionAside } from './SessionAside';
import { SessionChat, SessionStage } from './SessionScene';

/**
 * It lives outside the components because the action's run function sets it where no hook can be
 * called, while Background subscribes to it. Every mounted copy of the feature shares this one
 * value.
 */
const isStarting = new Value(false);

/**
 * The view ids are the names that goTo passes as `view`, so renaming one means changing its
 * callers too. 'session' has no door and is reached through the rail groups or the search. Four of
 * the views share BacklogStage.
 */
export const sampleFeature: Feature = {
  views: [
    { id: 'session', Stage: SessionStage, Aside: SessionAside, Chat: SessionChat },
    {
      id: 'review',
      Stage: BacklogStage,
      door: { name: 'Review', order: 1, keys: 'toggleReviewQueue', Count },
    },
    { id: 'backlog', Stage: BacklogStage, door: { name: 'Backlog', order: 2, keys: 'toggleBacklog' } },
    { id: 'run', Stage: RunStage, Aside: RunAside, door: { name: 'Runs', order: 3 } },
    { id: 'insights', Stage: BacklogStage, door: { name: 'Insights', order: 4 } },
    {
      id: 'settings',
      Stage: BacklogStage,
      door: { name: 'Settings', order: 9, keys: 'openSettings', icon: Settings2 },
    },
  ],
  actions: [
    { id: 'sample.start', label: 'Start something new', keys: 'newSession', run: () => isStarting.set(true) },
  ],
  finds: [
    {
      heading: 'Sessions',
      // The comparison ignores case and looks at the title alone. Empty words match every session,
      // since each string includes the empty one, and running sessions come before idle ones.
      find: (words) =>
        [...running, ...idle]
          .filter(({ title }) => title.toLowerCase().includes(words.toLowerCase()))
          .map((session) => ({
            id: session.id,
            mark: session.state,
            title: session.title,
            about: session.about,
            // The place is given without a tab, which the session stage reads as the chat unless
            // the chat stands beside it.
            open: () => goTo({ view: 'session', item: session.id }),
          })),
    },
  ],
  RailTop: () => (
    <>
      <b>tidewater</b>
      <ChevronDown aria-hidden className="dim" />
    </>
  ),
  // The counts are literals and do not follow the length of the lists, so a session added to the
  // samples leaves them as they are.
  RailGroups: () => (
    <>
      <SampleGroup name="Running" count={4} sessions={running} />
      <SampleGroup name="Idle" count={9} sessions={idle} />
    </>
  ),
  Meters: () => (
    <div className="meters">
      <Meter name="Claude" percent={62} of="5 h" />
      <Meter name="Codex" percent={18} of="5 h" />
    </div>
  ),
  // It calls hooks, so it must be rendered as a component and not called as a plain function.
  Background: () => {
    // Taking the list through useState hands the same array to useAskSource on each render.
    useAskSource('samples', useState(asks)[0]);
    // Closing has to set the value back to false; the action only ever sets true, so without this
    // the dialog would stay open.
    return <SampleStart isOpen={useValue(isStarting)} onClose={() => isStarting.set(false)} />;
  },
};

function Count() {
  return <small>7</small>;
}

interface SampleGroupProps {
  name: string;
  count: number;
  sessions: readonly SampleSession[];
}

/**
 * Maps sessions to rail items. The item alone decides which one is open, whatever the view, and
 * with no place none is. The id 'notices' is the one that leads to the run view; the others go to
 * 'session'.
 */
function SampleGroup({ name, count, sessions }: SampleGroupProps) {
  const place = usePlace();
  return (
    <RailGroup name={name} count={count}>
      {sessions.map(({ id, title, about, meta, state }) => (
        <RailItem
          key={id}
          mark={state}
          title={title}
          about={about}
          meta={meta}
          isOpen={place?.item === id}
          isUnseen={state === 'new'}
          onOpen={() => goTo({ view: id === 'notices' ? 'run' : 'session', item: id })}
        />
      ))}
    </RailGroup>
  );
}
