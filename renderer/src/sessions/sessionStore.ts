import { queryOptions, useQuery } from '@tanstack/react-query';
import type { Session } from '../../../shared/types/session';
import { openEnvelope } from '../data/answers';
import type { Subscribe } from '../data/liveFeed';
import { mainProcess } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { useLiveQuery } from '../data/useLiveQuery';

type Change = { updated: Session } | { deletedId: string } | { loaded: Session[] };

export const sessionsQuery = queryOptions({
  queryKey: ['sessions'],
  queryFn: async () => openEnvelope(await mainProcess.sessions.getAll.query()),
});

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

export const hearOfSessions: Subscribe<Change> = ({ onStarted, onEvent }) => {
  const { sessions } = window.desktopApi;
  const stops = [
    sessions.onUpdated((updated) => onEvent({ updated })),
    sessions.onDeleted(({ id }) => onEvent({ deletedId: id })),
    sessions.onLoaded((loaded) => onEvent({ loaded })),
  ];
  onStarted();
  return () => {
    for (const stop of stops) stop();
  };
};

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
