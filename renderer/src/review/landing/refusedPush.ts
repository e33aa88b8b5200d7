import { gitWordsOf } from './gitWordsOf';

export interface RefusedPush {
  title: string;
  /** What git said. */
  words: string;
}

/** What the person is told about a push that failed. */
export function refusedPush(error: unknown): RefusedPush {
  const words = gitWordsOf(error);
  return {
    title: words.includes(NO_REMOTE)
      ? 'The project has no remote yet. Give it one with “git remote add origin”, then try again.'
      : 'The remote did not take the branch. Nothing has changed.',
    words,
  };
}

/** Git takes the name for a path. One that is known stands here with its address. */
const NO_REMOTE = "'origin' does not appear to be a git repository";
