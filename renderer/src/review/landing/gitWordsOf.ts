import type { GitWriteAnswer } from '../../../../shared/types/sessionGit';
import { reasonOf, refusalOf } from '../../data/answers';

/** What git said about its failure, word for word, or why it was not even asked. */
export const gitWordsOf = (error: unknown): string =>
  refusalOf<GitWriteAnswer>(error)?.gitError?.output ?? reasonOf(error);
