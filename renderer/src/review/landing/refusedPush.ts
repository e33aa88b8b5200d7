import { mainProcess } from '../../data/mainProcess';
import { gitWordsOf } from './gitWordsOf';

export interface RefusedPush {
  title: string;
  /** What git said. */
  words: string;
}

/** What the person is told about a push that failed. */
export async function refusedPush(sessionId: string, error: unknown): Promise<RefusedPush> {
  const remote = await mainProcess.sessionGit.getRemoteUrl.query({ sessionId }).catch(() => undefined);
  return {
    title: remote
      ? 'The remote did not take the branch. Nothing has changed.'
      : 'The project has no remote yet. Give it one with “git remote add origin”, then try again.',
    words: gitWordsOf(error),
  };
}
