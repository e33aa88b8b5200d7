import type { Place } from '../frame/place';

/** All items share one screen, so going from one to the next keeps the list where it is. */
export const placeOfItem = ({ id }: { id: string }): Place => ({ view: 'inbox', tab: id });
