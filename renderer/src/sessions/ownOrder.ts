/** The order that the person gives to the sessions that are kept on top. */
import type { DragEvent } from 'react';
import type { Session } from '../../../shared/types/session';
import type { Action } from '../actions/action';
import { mainProcess } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { useValue, Value } from '../data/store';
import { attempt } from '../overlays/toastMessages';
import { byOwnOrder, hasAgentAtWork, placesAfter } from './railGroups';
import { currentSessions, sessionsQuery } from './sessionStore';

/** Those kept on top swap places as soon as the person says so, also where nothing else may move. */
export function inOwnOrder(shown: readonly Session[], current: readonly Session[]): Session[] {
  const latest = (session: Session) => current.find(({ id }) => id === session.id) ?? session;
  const onTop = shown.filter(({ isFavorite }) => isFavorite);
  const ordered = onTop.toSorted((first, second) => byOwnOrder(latest(first), latest(second)));
  return shown.map((session) => (session.isFavorite ? (ordered.shift() ?? session) : session));
}

/** As they stand in the rail: those at work have places of their own. */
const onTopBeside = ({ projectId }: Session): Session[] =>
  currentSessions()
    .filter((one) => one.projectId === projectId && one.isFavorite && !hasAgentAtWork(one))
    .toSorted(byOwnOrder);

const takePlaceOf = (session: Session, targetId: string): Promise<void> =>
  attempt(async () => {
    const sessionOrders = placesAfter(onTopBeside(session), session.id, targetId);
    const show = (sessions: Session[] = []) =>
      sessions.map((one) => ({ ...one, ...sessionOrders.find(({ id }) => id === one.id) }));
    queryClient.setQueryData(sessionsQuery.queryKey, show);
    await mainProcess.sessions.reorder.mutate({ sessionOrders });
  });

export function orderActions(session: Session): Action[] {
  if (!session.isFavorite) return [];
  const onTop = onTopBeside(session);
  const place = onTop.findIndex(({ id }) => id === session.id);
  const step = (id: string, label: string, target: Session | undefined): Action[] =>
    place >= 0 && target ? [{ id, label, run: () => takePlaceOf(session, target.id) }] : [];
  return [...step('session.up', 'Up', onTop[place - 1]), ...step('session.down', 'Down', onTop[place + 1])];
}

const dragged = new Value<Session | undefined>(undefined);

/** What makes the line of a session that is kept on top movable among the others there. */
export function useOwnPlace(session: Session) {
  const moving = useValue(dragged);
  if (!session.isFavorite || hasAgentAtWork(session)) return undefined;
  return {
    draggable: true,
    onDragStart: ({ dataTransfer }: DragEvent) => {
      dataTransfer.effectAllowed = 'move';
      dataTransfer.setData('text/plain', session.name);
      dragged.set(session);
    },
    onDragEnd: () => dragged.set(undefined),
    onDragOver: (event: DragEvent) => {
      if (moving) event.preventDefault(); // which lets it fall here
    },
    onDrop: () => {
      if (moving) void takePlaceOf(moving, session.id);
    },
  };
}
