import { memo, useMemo, useState } from 'react';
import { KEY_LAYERS, KeyLayerContext } from '../actions/keyboard';
import { PaceContext } from '../data/store';
import type { View } from '../features';
import { type Place, screenOf } from './place';
import { SheetBoundary } from './SheetBoundary';

/** The open screen and the last five keep their scroll places, drafts and terminals. */
const KEPT_SCREENS = 6;

/** Newest last. A place that is open again moves to the end, with the tab it has now. */
function keepScreens(kept: readonly Place[], open: Place): Place[] {
  return [...kept.filter((place) => screenOf(place) !== screenOf(open)), open].slice(-KEPT_SCREENS);
}

export function Screens({ open, views }: { open: Place; views: readonly View[] }) {
  const [kept, setKept] = useState<readonly Place[]>([open]);
  if (kept.at(-1) !== open) setKept(keepScreens(kept, open));
  // In a fixed order, since moving an element in the document would lose its scroll place.
  const places = [...kept].sort((first, second) => screenOf(first).localeCompare(screenOf(second)));
  const screens = places.map((place) => {
    const Stage = views.find(({ id }) => id === place.view)?.Stage;
    const isOpen = screenOf(place) === screenOf(open);
    return Stage && <Screen key={screenOf(place)} Stage={Stage} {...place} isOpen={isOpen} />;
  });
  return <KeyLayerContext value={KEY_LAYERS.screen}>{screens}</KeyLayerContext>;
}

interface ScreenProps extends Place {
  Stage: View['Stage'];
  isOpen: boolean;
}

/** Whoever goes from one screen to another draws neither what stands on them anew nor the other screens. */
const Screen = memo(function Screen({ Stage, view, item, tab, isOpen }: ScreenProps) {
  const content = useMemo(
    () => (
      <SheetBoundary>
        <Stage place={{ view, item, tab }} />
      </SheetBoundary>
    ),
    [Stage, view, item, tab],
  );
  return (
    <PaceContext value={isOpen ? 'frame' : 'slow'}>
      <div className="screen" hidden={!isOpen}>
        {content}
      </div>
    </PaceContext>
  );
});
