import { useSyncExternalStore } from 'react';
import { z } from 'zod';
import { remembered } from '../data/remembered';
import type { WindowWidth, Wishes } from './layout';

const wishesSchema = z.object({
  isRailOpen: z.boolean(),
  isAsideOpen: z.boolean(),
  isAsideOverSheet: z.boolean(),
  isChatOpen: z.boolean(),
});

/** Which columns the person wants to see, where there is room for them. */
export const wishes = remembered<Wishes>('layout', wishesSchema, {
  isRailOpen: true,
  isAsideOpen: true,
  isAsideOverSheet: false,
  isChatOpen: false,
});

/** From wide to narrow; the first that holds counts. */
const WIDTHS: readonly { width: WindowWidth; query: MediaQueryList }[] = [
  { width: 'widest', query: matchMedia('(min-width: 2200px)') },
  { width: 'wide', query: matchMedia('(min-width: 1800px)') },
  { width: 'medium', query: matchMedia('(min-width: 1241px)') },
];

const currentWidth = (): WindowWidth => WIDTHS.find(({ query }) => query.matches)?.width ?? 'narrow';

function subscribe(listener: () => void): () => void {
  for (const { query } of WIDTHS) query.addEventListener('change', listener);
  return () => {
    for (const { query } of WIDTHS) query.removeEventListener('change', listener);
  };
}

export const useWindowWidth = (): WindowWidth => useSyncExternalStore(subscribe, currentWidth);

/** The document draws the frame by itself at the next start, before any script has run. */
export const rememberColumns = (columns: string): void => localStorage.setItem('columns', columns);
