import { screenOf } from '../frame/place';
import type { Ask, AskAnswer } from './ask';

/** A new ask in front takes keys only after it could be seen, so that no key meant for the last one answers it. */
const UNREADABLE_FOR_MS = 400;

export const byAge = (first: Ask, second: Ask): number =>
  first.since - second.since || first.id.localeCompare(second.id);

interface Queue {
  /** Oldest first. */
  waiting: readonly Ask[];
  openScreen: string | undefined;
  frontId: string | undefined;
  /** The person has just come to this screen. */
  hasArrived: boolean;
}

/**
 * The one ask that takes the bare keys. On arriving at a screen its own ask comes to the front, otherwise
 * the oldest; from then on it stays there until it is answered, whatever else arrives.
 */
export function chooseFront({ waiting, openScreen, frontId, hasArrived }: Queue): Ask | undefined {
  const current = waiting.find(({ id }) => id === frontId);
  if (current && !hasArrived) return current;
  return waiting.find(({ place }) => screenOf(place) === openScreen) ?? waiting[0];
}

/** One ask for each session or run that waits, the front one first, then in the order in which they came. */
export function firstOfEach(waiting: readonly Ask[], front: Ask | undefined): Ask[] {
  const firsts = new Map<string, Ask>();
  for (const ask of front ? [front, ...waiting] : waiting) {
    // Some screens show one after the other.
    const holder = `${screenOf(ask.place)}/${ask.place.tab ?? ''}`;
    if (!firsts.has(holder)) firsts.set(holder, ask);
  }
  return [...firsts.values()];
}

/** Who to go to next: the front ask, then the others in turn, leaving out those that one already reads. */
export function nextToOpen(
  waiting: readonly Ask[],
  frontId: string | undefined,
  onSheet: ReadonlySet<string>,
): Ask | undefined {
  const front = Math.max(
    0,
    waiting.findIndex(({ id }) => id === frontId),
  );
  return [...waiting.slice(front), ...waiting.slice(0, front)].find(({ id }) => !onSheet.has(id));
}

/** "Claude · Run a command?" Some questions name who asks. */
export const askInShort = ({ asker, question }: Ask, joint = ' · '): string =>
  question.includes(asker) ? question : `${asker}${joint}${question}`;

export const takesKeys = (visibleSince: number, now: number): boolean =>
  now - visibleSince >= UNREADABLE_FOR_MS;

/** In the rail and the call there is no room to write, so answers in words stay away where others do. */
export function shortAnswers(answers: readonly AskAnswer[]): readonly AskAnswer[] {
  const lastShort = answers.findLastIndex(({ words }) => !words);
  return lastShort < 0 ? answers : answers.slice(0, lastShort + 1);
}

/** How much of a subject the rail and the one-line call show: more must be read at its place. */
const ROOM = {
  rail: { lines: 4, columns: 30 },
  call: { lines: 1, columns: 60 },
} as const;

export type SmallSurface = keyof typeof ROOM;

export function fitsIn(surface: SmallSurface, subject = ''): boolean {
  const { lines, columns } = ROOM[surface];
  const wrapped = subject
    .split('\n')
    .reduce((count, line) => count + Math.max(1, Math.ceil(line.length / columns)), 0);
  return wrapped <= lines;
}
