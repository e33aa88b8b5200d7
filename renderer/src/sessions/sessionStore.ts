import { queryOptions, useQuery } from '@tanstack/react-query';
import type { Session } from '../../../shared/types/session';
import { fromPush } from '../data/liveFeed';
import { mainProcess } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { pushes } from '../data/requests';
import { useLiveQuery } from '../data/useLiveQuery';
import { journey } from '../frame/journey';

type Change = { updated: Session } | { deletedId: string } | { loaded: Session[] };

export const sessionsQuery = queryOptions({
  queryKey: ['sessions'],
  queryFn: readSessions,
});

/** The sessions in the projects' own checkouts are not listed, but one can come back to them. */
async function readSessions(): Promise<Session[]> {
  const listed = await mainProcess.sessions.getAll.query();
  const { current, before } = journey.get();
  const visited = new Set(
    [current, ...before].flatMap((place) => (place?.view === 'session' && place.item) || []),
  );
  for (const { id } of listed) visited.delete(id);
  const others = await Promise.all(
    // One that is gone does not answer.
    [...visited].map((sessionId) => mainProcess.sessions.get.query({ sessionId }).catch(() => [])),
  );
  const inCheckouts = others.flat().filter(({ isMainRepo, archived }) => isMainRepo && !archived);
  return [...listed, ...inCheckouts];
}

/** All sessions that are not put away, of all projects. The sessions' own feature keeps them up to date. */
export const useSessions = (): readonly Session[] | undefined =>
  useQuery({ ...sessionsQuery, enabled: false }).data;

export const useSession = (id: string | undefined): Session | undefined =>
  useQuery({ ...sessionsQuery, enabled: false, select: (all) => all.find((session) => session.id === id) })
    .data;

/** The same for whoever does not draw. */
export const currentSessions = (): readonly Session[] =>
  queryClient.getQueryData(sessionsQuery.queryKey) ?? [];

export const useLiveSessions = () => useLiveQuery(sessionsQuery, hearOfSessions, applyChange);

const hearOfSessions = fromPush<Change>((tell) => {
  const { sessions } = pushes;
  return [
    sessions.onUpdated((updated) => tell({ updated })),
    sessions.onDeleted(({ id }) => tell({ deletedId: id })),
    sessions.onLoaded((loaded) => tell({ loaded })),
  ];
});

export function applyChange(sessions: Session[], change: Change): Session[] {
  if ('loaded' in change) return change.loaded;
  if ('deletedId' in change) return sessions.filter(({ id }) => id !== change.deletedId);
  const { updated } = change;
  if (updated.archived) return sessions.filter(({ id }) => id !== updated.id);
  const known = sessions.find(({ id }) => id === updated.id);
  if (!known) return [...sessions, updated];
  return sessions.map((session) => (session === known ? withEventFields(known, updated) : session));
}

/** When a turn began and why one failed is told once, and stays true as long as the status does. */
function withEventFields(known: Session, updated: Session): Session {
  const isSameTurn = known.status === updated.status;
  const { runStartedAt, error } = isSameTurn ? known : {};
  return { ...(runStartedAt && { runStartedAt }), ...(error && { error }), ...updated };
}
