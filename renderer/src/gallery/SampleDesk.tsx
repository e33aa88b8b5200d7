import { type ReactNode, useState } from 'react';
import { AskDesk } from '../asks/askDesk';
import { AskDeskContext } from '../asks/useAsks';
import { asks, oddAsks } from './samples';

/** Asks of their own for the components inside, which really take the answers. */
export function SampleDesk({ children }: { children: ReactNode }) {
  const [desk] = useState(createSampleDesk);
  return <AskDeskContext value={desk}>{children}</AskDeskContext>;
}

function createSampleDesk(): AskDesk {
  const desk = new AskDesk({
    openPlace: () => undefined,
    goTo: () => {},
    smallSurface: () => 'rail',
    now: Date.now,
  });
  desk.offer('samples', [...asks, ...oddAsks]);
  return desk;
}
