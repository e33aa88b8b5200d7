import { createContext } from 'react';
import type { Arrangement } from './layout';

/** For screens that look different while their chat has a sheet of its own. */
export const ArrangementContext = createContext<Arrangement>({
  rail: true,
  aside: undefined,
  chat: undefined,
});
