import { Value } from '../data/store';

/** Whether the first steps lie over the page. */
export const isWelcoming = new Value(false);
