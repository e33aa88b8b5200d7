import type { Place } from '../frame/place';

/** Something that waits for the person: a tool approval, a question, a blocking review item, a gate, or a
 * failure that only they can solve. */
export interface Ask {
  id: string;
  /** Where it can be read in full. */
  place: Place;
  /** The tab in which it stands there, where the place alone may open another. */
  tab?: string;
  /** What it holds up: the name of the session or run. */
  title: string;
  /** Who asks: "Claude", "Planner run". */
  asker: string;
  question: string;
  /** One sentence more. */
  about?: string;
  /** What is to be allowed, whole: the command, or the changed lines. */
  subject?: string;
  /** Milliseconds since 1970. */
  since: number;
  /** Their numbers are their places in this list, wherever the ask is shown. */
  answers: readonly AskAnswer[];
  /** It is about the whole screen, across whose foot its answers stand. */
  isOfScreen?: boolean;
  /** Several answers may be picked before they are sent. */
  isMultiple?: boolean;
  /** Names the words of a begun answer, where the same may be asked anew. The ask's id does otherwise. */
  wordsKey?: string;
  /** Rejects with one sentence when the application does not take the answer. */
  reply: (reply: AskReply) => Promise<unknown>;
}

export const placeToRead = ({ place, tab }: Pick<Ask, 'place' | 'tab'>): Place =>
  tab ? { ...place, tab } : place;

export interface AskAnswer {
  /** A verb: "Allow". */
  label: string;
  /** What stands there once it is given: "Allowed". Without it, the person's words do. */
  given?: string;
  about?: string;
  /** It is given in words. Secret ones are typed hidden and never kept. */
  words?: 'open' | 'secret';
  /** It decides nothing yet, so the ask comes back once this is done. */
  leavesOpen?: boolean;
  /** Lets something happen, so the subject must have been readable in full. */
  isConsent?: boolean;
}

export interface AskReply {
  /** Numbers as shown, from 1. */
  numbers: readonly number[];
  words?: string;
}
