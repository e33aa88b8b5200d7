import { useEffect } from 'react';
import type { GitStatus } from '../../../shared/types/gitDiff';
import { mainProcess } from '../data/mainProcess';
import { Records, useRecord } from '../data/store';

/** How the worktree of each session stands. */
const statuses = new Records<GitStatus>();

export const useGitStatus = (sessionId: string): GitStatus | undefined => useRecord(statuses, sessionId);

export const gitStatusOf = (sessionId: string): GitStatus | undefined => statuses.get(sessionId);

/** Begins with what is known of all sessions. */
export function useLiveGitStatuses(): void {
  useEffect(() => {
    const following = mainProcess.gitStatus.onChanged.subscribe(undefined, {
      onData: ({ sessionId, status }) => statuses.set(sessionId, status),
    });
    return () => following.unsubscribe();
  }, []);
}
