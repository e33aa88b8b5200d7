import { keepPreviousData, useQuery } from '@tanstack/react-query';
import type { WaitForPerson } from '../../../shared/types/conversation';
import { mainProcess } from '../data/mainProcess';

/** When the session's agents waited for the person, read again whenever `openAsks` changes. */
export function useWaits(sessionId: string | undefined, openAsks: number): readonly WaitForPerson[] {
  const { data = NONE } = useQuery({
    queryKey: ['waits', sessionId, openAsks],
    queryFn: () => (sessionId ? mainProcess.sessions.getWaits.query({ sessionId }) : []),
    staleTime: 0,
    placeholderData: keepPreviousData,
  });
  return data;
}

const NONE: readonly WaitForPerson[] = [];

/** How long the agent itself took. */
export function workedMs(startedAt: number, endedAt: number, waits: readonly WaitForPerson[]): number {
  return waits.reduce(
    (left, { since, until }) => left - Math.max(0, Math.min(until, endedAt) - Math.max(since, startedAt)),
    endedAt - startedAt,
  );
}
