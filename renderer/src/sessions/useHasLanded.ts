import { keepPreviousData, useQuery } from '@tanstack/react-query';
import type { Session } from '../../../shared/types/session';
import { mainProcess } from '../data/mainProcess';
import { useRecord } from '../data/store';
import { landings } from '../review/landing/landings';
import { useGitStatus } from './gitStatus';
import { isBusy } from './railGroups';

/** Whether all that was done in a session is on the branch where it lands. Asked again when either has moved. */
export function useHasLanded(session: Session): boolean {
  const { id: sessionId, isMainRepo, inPlace, lastActivity } = session;
  const landing = useRecord(landings, sessionId)?.kind;
  const status = useGitStatus(sessionId);
  const isClean = status !== undefined && !status.hasUncommittedChanges && !status.hasUntrackedFiles;
  const { data } = useQuery({
    queryKey: ['has landed', sessionId, lastActivity, landing, status?.ahead, status?.behind],
    queryFn: async () => (await mainProcess.sessionGit.getDeliveryState.query({ sessionId })).landed,
    enabled: isClean && !isMainRepo && !inPlace && !isBusy(session),
    placeholderData: keepPreviousData,
    staleTime: Number.POSITIVE_INFINITY,
    retry: false, // a worktree that is gone has no answer
  });
  return isClean && data === true;
}
