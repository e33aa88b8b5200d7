import type { Place } from '../frame/place';

/** All cards share one screen, so the board stays where it is. */
export const placeOfEntity = (id?: string): Place => ({ view: 'backlog', ...(id && { tab: id }) });
