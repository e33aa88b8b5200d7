/*
 * Mounts the application frame on the sample feature and lets the scene name decide which place it
 * opens at.
 */
import { useMemo } from 'react';
import { Application } from '../../frame/Application';
import { createAskDesk } from '../../frame/createAskDesk';
import { journey } from '../../frame/journey';
import type { Place } from '../../frame/place';
import { SESSION } from '../samples';
import { sampleFeature } from './sampleFeature';

/**
 * A scene without an entry here gives undefined as the current place.
 */
const PLACES: Record<string, Place | undefined> = {
  session: { view: 'session', item: SESSION, tab: 'chat' },
  diff: { view: 'session', item: SESSION, tab: 'diff' },
  run: { view: 'run', item: 'notices' },
  backlog: { view: 'backlog' },
};

/** The real frame around made-up content, to see them together. */
export function SampleApplication({ scene }: { scene: string }) {
  // The journey is set during render, before Application below is rendered, so the frame can start
  // at the right place; an effect would come after that first render. A new scene also empties the
  // way back and makes a new desk.
  const desk = useMemo(() => {
    journey.set({ current: PLACES[scene], before: [] });
    return createAskDesk();
  }, [scene]);
  return <Application features={FEATURES} asks={desk} />;
}

const FEATURES = [sampleFeature];
