import type { Ask } from '../../asks/ask';

/** Where an ask comes from: the session that waits for its answer. */
export interface AskOrigin extends Pick<Ask, 'place' | 'tab' | 'title' | 'asker'> {
  /** Where the session works. Files in there go by their path within it. */
  folder?: string;
  /** The session that asks before everything, and could ask less. */
  asksFirst?: string;
}
