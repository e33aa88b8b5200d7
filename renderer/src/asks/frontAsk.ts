import { screenOf } from '../frame/place';
import type { Ask, AskAnswer } from './ask';

/** A new ask in front takes keys only after it could be seen, so that no key meant for the last one answers it. */
const UNREADABLE_FOR_MS = 400;
/** Longer when it comes before one that still waits: the person may be about to answer that. */
const SURPRISING_FOR_MS = 1000;

/** How many the rail names. All of them stand in the inbox. */
export const NAMED_IN_RAIL = 5;

export const byAge = (first: Ask, second: Ask): number =>
  first.since - second.since || first.id.localeCompare(second.id);

interface Queue {
  /** Oldest first. */
  waiting: readonly Ask[];
  openScreen: string | undefined;
  /** What the open screen shows of several. */
  turnedToId: string | undefined;
  frontId: string | undefined;
  /** The person has just come to this screen. */
  hasArrived: boolean;
}

/**
 * The one ask that takes the answer keys: what the person sees in the middle of the screen, whatever came earlier.
 * On a screen that asks nothing it is the oldest, which stays in front until it is answered.
 */
export function chooseFront({
  waiting,
  openScreen,
  turnedToId,
  frontId,
  hasArrived,
}: Queue): Ask | undefined {
  const turnedTo = waiting.find(({ id }) => id === turnedToId);
  if (turnedTo) return turnedTo;
  const isCurrent = ({ id }: Ask) => id === frontId;
  const here = waiting.filter(({ place }) => place.item !== undefined && screenOf(place) === openScreen);
  if (here.length > 0) return here.find(isCurrent) ?? here[0];
  return (hasArrived ? undefined : waiting.find(isCurrent)) ?? waiting[0];
}

/** Some screens show one after the other. */
export const holderOf = ({ place }: Ask): string => `${screenOf(place)}/${place.tab ?? ''}`;

/** One ask for each session or run that waits, the front one first, then in the order in which they came. */
export function firstOfEach(waiting: readonly Ask[], front: Ask | undefined): Ask[] {
  const firsts = new Map<string, Ask>();
  for (const ask of front ? [front, ...waiting] : waiting) {
    if (!firsts.has(holderOf(ask))) firsts.set(holderOf(ask), ask);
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

export const takesKeys = (visibleForMs: number, isSurprise: boolean): boolean =>
  visibleForMs >= (isSurprise ? SURPRISING_FOR_MS : UNREADABLE_FOR_MS);

/** An answer with the number that it has everywhere. */
export type NumberedAnswer = AskAnswer & { number: number };

export const numbered = (answers: readonly AskAnswer[]): NumberedAnswer[] =>
  answers.map((answer, index) => ({ ...answer, number: index + 1 }));

/** In the rail and the call there is no room to write, so answers in words stay away where others do. */
export function shortAnswers(answers: readonly AskAnswer[]): NumberedAnswer[] {
  const lastShort = answers.findLastIndex(({ words }) => !words);
  if (lastShort < 0) return numbered(answers);
  const isSaidShorter = ({ words, given }: AskAnswer) =>
    words !== undefined && answers.some((other) => !other.words && other.given === given);
  return numbered(answers).filter((answer) => answer.number <= lastShort + 1 && !isSaidShorter(answer));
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
