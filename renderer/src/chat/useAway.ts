import { useQuery } from '@tanstack/react-query';
import { useContext, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { Session } from '../../../shared/types/session';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { openEnvelope } from '../data/answers';
import { mainProcess } from '../data/mainProcess';
import { PaceContext } from '../data/store';

export interface Away {
  /** When the person stopped reading. */
  since: number;
  awayForMs: number;
  /** What happened meanwhile, in the words of the session's summary. */
  news: readonly string[];
}

const WORTH_TELLING_MS = 2 * 60_000;

/** Where the person stopped reading, found out once each time they come to the session. */
export function useAway({ id, lastViewedAt }: Session): Away | undefined {
  const isVisible = useContext(PaceContext) === 'frame';
  const [visit, setVisit] = useState<{ since: number; cameAt: number }>();
  const lastSeen = useRef(lastViewedAt);
  useLayoutEffect(() => {
    lastSeen.current = lastViewedAt;
  });
  useEffect(() => {
    if (!isVisible) return;
    const cameAt = Date.now();
    setVisit({ since: lastSeen.current ? Date.parse(lastSeen.current) : cameAt, cameAt });
  }, [isVisible]);

  const awayForMs = visit ? visit.cameAt - visit.since : 0;
  const wasAway = awayForMs >= WORTH_TELLING_MS;
  const { data: entries } = useQuery({
    queryKey: ['summary', id, visit?.cameAt],
    queryFn: async () => openEnvelope(await mainProcess.sessions.getSummary.query({ sessionId: id })).entries,
    enabled: wasAway,
  });
  if (!visit || !wasAway || !entries) return undefined;
  const news = entries.filter(({ createdAt }) => parseTimestamp(createdAt).getTime() > visit.since);
  return { since: visit.since, awayForMs, news: news.map(({ entry }) => entry) };
}
