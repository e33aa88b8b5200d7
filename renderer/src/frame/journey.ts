/*
 * Keeps one remembered record of the open place and those before it. Every move is an update that
 * computes the next record from the present one, and whoever subscribes, screens and counter
 * alike, follows from there.
 */
import { z } from 'zod';
import { remembered } from '../data/remembered';
import { countUse } from '../data/requests';
import { useValue } from '../data/store';
import { type Journey, leaveItem, type Place, returnTo, toggleView, walkBack, walkTo } from './place';

/**
 * Checks only the shape. A view that no longer exists passes, and the columns deal with it.
 */
const placeSchema = z.object({ view: z.string(), item: z.string().optional(), tab: z.string().optional() });
const journeySchema = z.object({ current: placeSchema.optional(), before: z.array(placeSchema) });

/** The next start begins where the last one ended. */
export const journey = remembered<Journey>('journey', journeySchema, { before: [] });

export const goTo = (place: Place): void => journey.update((current) => walkTo(current, place));
export const goBackTo = (place: Place): void => journey.update((current) => returnTo(current, place));
export const goBack = (): void => journey.update(walkBack);
export const leave = (item: string, fits?: (place: Place) => boolean): void =>
  journey.update((current) => leaveItem(current, item, fits));
/** Opens the view; from within it, returns to where one was. */
export const toggle = (view: string): void => journey.update((current) => toggleView(current, view));
/** Tells which parts of the application are used. */
export function countViews(): void {
  // Starts with the remembered view, so reopening the application there counts nothing.
  let shown = journey.get().current?.view;
  journey.subscribe(() => {
    const view = journey.get().current?.view;
    // A new item or tab within the same view is not counted. Going from one view to nothing and
    // back to it is, since shown is undefined in between.
    if (view && view !== shown) countUse('view_opened', { view });
    shown = view;
  });
}

export const usePlace = (): Place | undefined => useValue(journey).current;
