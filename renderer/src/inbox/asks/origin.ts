import type { Ask } from '../../asks/ask';

/** Where an ask comes from: the session that waits for its answer. */
export type AskOrigin = Pick<Ask, 'place' | 'title' | 'asker'>;
