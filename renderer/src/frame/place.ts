/** Where the person is: a view, what it shows, and which tab of it is open. */
export interface Place {
  view: string;
  /** The session, run or item that the view shows. */
  item?: string;
  tab?: string;
}

/** One screen keeps its scroll place and drafts; its tabs belong to it. */
export const screenOf = ({ view, item }: Place): string => (item ? `${view}:${item}` : view);

/** Where the person is, and how they came here. */
export interface Journey {
  current?: Place;
  /** Newest last. */
  before: readonly Place[];
}

const REMEMBERED_STEPS = 50;

export function walkTo({ current, before }: Journey, place: Place): Journey {
  if (!current) return { current: place, before };
  // Changing tabs is no step: going back leaves the screen.
  const steps = screenOf(current) === screenOf(place) ? before : [...before, current];
  return { current: place, before: steps.slice(-REMEMBERED_STEPS) };
}

/** To a screen as it was left, with the tab that was open there. Whoever is there already asks for its first one. */
export function returnTo(journey: Journey, place: Place): Journey {
  const isSame = (other: Place) => screenOf(other) === screenOf(place);
  const isThere = journey.current !== undefined && isSame(journey.current);
  return walkTo(journey, (isThere ? undefined : journey.before.findLast(isSame)) ?? place);
}

export function walkBack({ current, before }: Journey): Journey {
  return { current: before.at(-1) ?? current, before: before.slice(0, -1) };
}

/** For an item that goes: one is where one was before it if that fits, and is never led back to it. */
export function leaveItem(
  { current, before }: Journey,
  item: string,
  fits: (place: Place) => boolean = () => true,
): Journey {
  const left = before.filter((place) => place.item !== item);
  if (current?.item !== item) return { current, before: left };
  const last = left.at(-1);
  return last && fits(last)
    ? { current: last, before: left.slice(0, -1) }
    : { current: undefined, before: left };
}

/** Opens the view; from within it, returns to where one was. */
export function toggleView(journey: Journey, view: string): Journey {
  return journey.current?.view === view ? walkBack(journey) : walkTo(journey, { view });
}
