import { useQuery } from '@tanstack/react-query';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { mainProcess } from '../data/mainProcess';
import { useRecord } from '../data/store';
import { type Absence, absences } from '../sessions/useSeen';

export interface Away extends Absence {
  /** What happened meanwhile, in the words of the session's summary. */
  news: readonly string[];
}

/** Where the person stopped reading a session, and what they have missed. */
export function useAway(sessionId = ''): Away | undefined {
  const absence = useRecord(absences, sessionId);
  const { data: entries } = useQuery({
    queryKey: ['summary', sessionId, absence?.until],
    queryFn: async () => (await mainProcess.sessions.getSummary.query({ sessionId })).entries,
    enabled: absence !== undefined,
  });
  if (!absence || !entries) return undefined;
  const news = entries.filter(({ createdAt }) => parseTimestamp(createdAt).getTime() > absence.since);
  return { ...absence, news: news.map(({ entry }) => entry) };
}
