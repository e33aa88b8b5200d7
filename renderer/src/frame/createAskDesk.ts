/*
 * Gives the ask desk functions instead of values, so it reads the open place and the rail wish
 * when it needs them.
 */
import { AskDesk } from '../asks/askDesk';
import { goTo, journey } from './journey';
import { wishes } from './layoutState';

export const createAskDesk = (): AskDesk =>
  new AskDesk({
    openPlace: () => journey.get().current,
    goTo,
    smallSurface: () => (wishes.get().isRailOpen ? 'rail' : 'call'),
    now: Date.now,
  });
