import { Value } from '../data/store';

/** The key of the text that waits in the start field. */
export const START_DRAFT = 'start';

/** What the sessions will be called that are being made. A large project takes its time. */
export const beingStarted = new Value<readonly string[]>([]);
