import { CUT_OFF, type Session } from '../../../shared/types/session';
import type { MarkKind } from '../components/basics/Mark';

/** Its agent is in a turn. */
export const hasAgentAtWork = ({ status }: Pick<Session, 'status'>): boolean =>
  status === 'running' || status === 'waiting';

/** The same, or it is about to be. */
export const isBusy = (session: Pick<Session, 'status'>): boolean =>
  hasAgentAtWork(session) || session.status === 'initializing';

export const isUnread = ({ status }: Pick<Session, 'status'>): boolean => status === 'completed_unviewed';

/** Its agent was at work when the program ended, and has not gone on since. */
export const isCutOff = (session: Pick<Session, 'status' | 'statusMessage'>): boolean =>
  session.statusMessage === CUT_OFF && !isBusy(session);

export function markOf(session: Pick<Session, 'status' | 'statusMessage'>): MarkKind {
  if (isCutOff(session)) return 'pause';
  if (session.status === 'initializing') return 'wait';
  if (session.status === 'error') return 'fail';
  return isBusy(session) ? 'run' : isUnread(session) ? 'new' : 'idle';
}

export interface RailGroups {
  running: Session[];
  idle: Session[];
  /** Those that stand above both. */
  waiting: ReadonlySet<string>;
}

/** Those that wait for the person stand above both. Nobody loses their place by being read. */
export function groupSessions(sessions: readonly Session[], waiting: ReadonlySet<string>): RailGroups {
  const others = sessions.filter(({ id }) => !waiting.has(id));
  return {
    waiting,
    running: others.filter(isBusy).sort(byCreation),
    idle: others
      .filter((session) => !isBusy(session))
      .sort(
        (first, second) =>
          Number(second.isFavorite) - Number(first.isFavorite) ||
          (first.isFavorite ? byOwnOrder(first, second) : 0) ||
          second.lastActivity.localeCompare(first.lastActivity),
      ),
  };
}

/** As the person has placed those that are kept on top. */
export const byOwnOrder = (
  first: Pick<Session, 'displayOrder'>,
  second: Pick<Session, 'displayOrder'>,
): number => (first.displayOrder ?? 0) - (second.displayOrder ?? 0);

/** The new numbers of those that move, after `moved` has taken the place of `target`. */
export function placesAfter(
  sessions: readonly Pick<Session, 'id' | 'displayOrder'>[],
  movedId: string,
  targetId: string,
) {
  const from = sessions.findIndex(({ id }) => id === movedId);
  const to = sessions.findIndex(({ id }) => id === targetId);
  const moved = sessions[from];
  if (!moved || to < 0) return [];
  const order = sessions.filter((session) => session !== moved).toSpliced(to, 0, moved);
  let last = -Infinity;
  return order.flatMap(({ id, displayOrder }, index) => {
    last = Math.max(sessions[index]?.displayOrder ?? 0, last + 1);
    return displayOrder === last ? [] : [{ id, displayOrder: last }];
  });
}

/** Agents at work keep their places, whatever they do. */
const byCreation = (first: Session, second: Session): number =>
  second.createdAt.localeCompare(first.createdAt);

/** While the person types, everybody stays in the group where they are, unless they ask for something. */
export function keepPlaces(shown: RailGroups, { running, idle, waiting }: RailGroups): RailGroups {
  const listed = new Set([...shown.running, ...shown.idle].map(({ id }) => id));
  const join = (known: readonly Session[], current: readonly Session[]) => [
    ...known.filter(({ id }) => !waiting.has(id)),
    ...current.filter(({ id }) => !listed.has(id)),
  ];
  return { waiting, running: join(shown.running, running), idle: join(shown.idle, idle) };
}
