import { useState } from 'react';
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
    return (
      Stage && (
        <PaceContext key={screenOf(place)} value={isOpen ? 'frame' : 'slow'}>
          <div className="screen" hidden={!isOpen}>
            <SheetBoundary>
              <Stage place={place} />
            </SheetBoundary>
          </div>
        </PaceContext>
      )
    );
  });
  return <KeyLayerContext value={KEY_LAYERS.screen}>{screens}</KeyLayerContext>;
}
