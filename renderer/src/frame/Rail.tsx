/*
 * Draws the column of sessions from what the features bring: their top parts, groups and meters,
 * around a field for starting something new and the doors to the views. The list of doors is also
 * used for the frame's actions, so buttons and actions share one selection and order.
 */
import { Search } from 'lucide-react';
import { useCallback } from 'react';
import { performShortcut } from '../actions/keyboard';
import { AskedRail } from '../asks/AskedRail';
import { Button } from '../components/basics/Button';
import { classes } from '../components/classes';
import { StartField } from '../components/rail/StartField';
import { useValue } from '../data/store';
import { useDraft } from '../data/useDraft';
import type { Door, Feature, View } from '../features';
import { openPalette } from '../overlays/palette/Palette';
import { toggle, usePlace } from './journey';
import { beingStarted, START_DRAFT } from './startDraft';
import { watchAim } from './useCalm';

/** What everybody is doing, with those who need the person on top. */
export function Rail({ features }: { features: readonly Feature[] }) {
  const [draft] = useDraft(START_DRAFT);
  // Keeps the same function between renders. With a new one each time, React would detach and
  // attach the ref at every redraw, and watchAim would begin again.
  const watch = useCallback((rail: HTMLElement | null) => (rail ? watchAim(rail) : undefined), []);
  return (
    <nav className="rail" aria-label="Sessions" data-region tabIndex={-1} ref={watch}>
      <div className="rail-top">
        {slots(features, 'RailTop')}
        <span className="grow" />
        <Button look="bare" isSmall icon={Search} keys="mod+k" onClick={openPalette}>
          <span className="unseen">Find anything</span>
        </Button>
      </div>
      <StartField
        draft={draft}
        starting={useValue(beingStarted).at(-1)}
        onOpen={() => performShortcut('newSession')}
      />
      <AskedRail>{slots(features, 'RailGroups')}</AskedRail>
      <div className="rail-foot">
        {slots(features, 'Meters')}
        <Doors views={features.flatMap(({ views = [] }) => views)} />
      </div>
    </nav>
  );
}

/**
 * Draws one named part of each feature, in the order of the features. A feature without that part
 * yields undefined, which React draws as nothing.
 */
function slots(features: readonly Feature[], slot: 'RailTop' | 'RailGroups' | 'Meters') {
  return features.map((feature, index) => {
    const Part = feature[slot];
    // Features are fixed for the life of the page.
    return Part && <Part key={index} />;
  });
}

/**
 * Reads the place here and not in Rail, so a move redraws the buttons alone. A door with an icon
 * shows no text, so its name goes into the label; without an icon the name is the visible text.
 */
function Doors({ views }: { views: readonly View[] }) {
  const place = usePlace();
  return (
    <div className="places">
      {viewsWithDoors(views).map(({ id, door }) => (
        <button
          key={id}
          type="button"
          className={classes('place', place?.view === id && 'on')}
          aria-label={door.icon && door.name}
          aria-current={place?.view === id || undefined}
          onClick={() => toggle(id)}
        >
          {door.icon ? <door.icon aria-hidden /> : door.name}
          {door.Count && <door.Count />}
        </button>
      ))}
    </div>
  );
}

export function viewsWithDoors(views: readonly View[]): (View & { door: Door })[] {
  // The filter makes a new array, so sorting in place leaves the caller's views as they were.
  // Views with the orders 20, none and 10 come out as 10, 20; equal orders keep the order of the
  // features.
  return views
    .filter((view): view is View & { door: Door } => view.door !== undefined)
    .sort((first, second) => first.door.order - second.door.order);
}
