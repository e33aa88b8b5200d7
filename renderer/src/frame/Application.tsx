/*
 * Sets up what the whole page shares, then lays out its columns. The outer component provides the
 * query client, the features and the ask desk, connects the keys, and mounts each feature's
 * background part next to the overlays. The inner one looks up the view of the current place,
 * works out an arrangement from the window width and the person's wishes, and draws rail, stage
 * and side columns from it. A move in the journey therefore redraws the inner component through
 * its place, without passing through the outer one.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import { addActions, listenToKeys, performShortcut, useActions } from '../actions/keyboard';
import { AskCall } from '../asks/AskCall';
import type { AskDesk } from '../asks/askDesk';
import { AskDeskContext } from '../asks/useAsks';
import { Button } from '../components/basics/Button';
import { classes } from '../components/classes';
import { Quiet } from '../components/states/Quiet';
import { queryClient } from '../data/queryClient';
import { useValue } from '../data/store';
import type { Feature, View } from '../features';
import { openPalette, Palette } from '../overlays/palette/Palette';
import { Toasts } from '../overlays/Toasts';
import { Announcements } from './Announcements';
import { ArrangementContext } from './ArrangementContext';
import { FeaturesContext } from './FeaturesContext';
import { frameActions, viewActions } from './frameActions';
import { journey, usePlace } from './journey';
import { type Arrangement, arrange, columnsOf } from './layout';
import { rememberColumns, useWindowWidth, wishes } from './layoutState';
import type { Place } from './place';
import { Rail } from './Rail';
import { Screens } from './Screens';
import { Sheet } from './Sheet';
import { SheetBoundary } from './SheetBoundary';
import { ShortcutList } from './ShortcutList';

/**
 * Both must keep their identity between renders. A new desk would attach the key listener again,
 * and a new features array would rebuild the actions, the finds, the views and the rail.
 */
interface ApplicationProps {
  features: readonly Feature[];
  asks: AskDesk;
}

export function Application({ features, asks }: ApplicationProps) {
  useEffect(() => listenToKeys(asks), [asks]);
  useEffect(() => journey.subscribe(() => asks.placeChanged()), [asks]);
  useEffect(() => addActions(() => features.flatMap(({ actions = [] }) => actions)), [features]);
  // Stays below the effect that calls listenToKeys: effects of one component run in the order they
  // are written, so the keys have their listener by the time this event goes out. The void keeps
  // the boolean of dispatchEvent from being returned as the effect's cleanup.
  useEffect(() => void window.dispatchEvent(new Event('listening')), []); // index.html has kept the first keys
  const finds = useMemo(() => features.flatMap((feature) => feature.finds ?? []), [features]);
  return (
    <QueryClientProvider client={queryClient}>
      <FeaturesContext value={features}>
        <AskDeskContext value={asks}>
          {features.map(({ Background }, index) => Background && <Background key={index} />)}
          <Columns features={features} asks={asks} />
          <Palette sources={finds} />
          <ShortcutList />
          <Toasts />
          <Announcements />
        </AskDeskContext>
      </FeaturesContext>
    </QueryClientProvider>
  );
}

function Columns({ features, asks }: ApplicationProps) {
  const place = usePlace();
  const views = useMemo(() => features.flatMap((feature) => feature.views ?? []), [features]);
  // Undefined without a place, and also when the place names a view that no feature brings, which
  // a remembered journey can do. Both cases end in NothingOpen, with neither chat nor aside.
  const view = views.find(({ id }) => id === place?.view);
  // React skips a child whose element is the same object as before, so a move redraws only those
  // parts of the rail that read the place themselves, such as its doors.
  const rail = useMemo(() => <Rail features={features} />, [features]); // stays the same wherever one goes
  const width = useWindowWidth();
  const arrangement = arrange(width, useValue(wishes), {
    hasAside: view?.Aside !== undefined,
    hasChat: view?.Chat !== undefined,
  });
  const columns = columnsOf(arrangement);
  useEffect(() => rememberColumns(columns), [columns]);
  // Built anew at each render, because the actions close over the width and the arrangement of
  // that render.
  useActions([...frameActions(asks, width, arrangement), ...viewActions(views)]);
  return (
    <ArrangementContext value={arrangement}>
      <div className="app" style={{ gridTemplateColumns: columns }}>
        {arrangement.rail && rail}
        <main className="stage" data-region tabIndex={-1}>
          {!arrangement.rail && <AskCall />}
          {place && view ? <Screens open={place} views={views} /> : <NothingOpen />}
        </main>
        {place && view && <Beside place={place} view={view} arrangement={arrangement} />}
      </div>
    </ArrangementContext>
  );
}

interface BesideProps {
  place: Place;
  view: View;
  arrangement: Arrangement;
}

/** What belongs to the open screen: its conversation, and what is known about it. */
function Beside({ place, view: { Aside, Chat }, arrangement: { aside, chat } }: BesideProps) {
  // A part is drawn only if the view brings it and the arrangement has room for it. Each has its
  // own boundary, so a chat that breaks leaves the aside standing, and the other way round.
  return (
    <>
      {Chat && chat && (
        <section
          className={chat === 'sheet' ? 'stage second' : 'aside'}
          aria-label="Chat"
          data-region
          tabIndex={-1}
        >
          <SheetBoundary>
            <Chat place={place} />
          </SheetBoundary>
        </section>
      )}
      {Aside && aside && (
        <aside
          className={classes('aside', aside === 'over' && 'over')}
          aria-label="About this"
          data-region
          tabIndex={-1}
        >
          <SheetBoundary>
            <Aside place={place} />
          </SheetBoundary>
        </aside>
      )}
    </>
  );
}

/**
 * Its first button runs the action registered for newSession, so a click and the key do the same
 * thing.
 */
function NothingOpen() {
  return (
    <Sheet>
      <h1 className="unseen">Halvoran</h1>
      <Quiet title="Nothing is open" about="Start something new, or find what you had.">
        <Button keys="newSession" onClick={() => performShortcut('newSession')}>
          Start something new
        </Button>
        <Button keys="mod+k" onClick={openPalette}>
          Find
        </Button>
      </Quiet>
    </Sheet>
  );
}
