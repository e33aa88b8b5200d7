import type { NotificationSettings } from '../../../shared/types/config';
import type { Session } from '../../../shared/types/session';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import type { RunStatus } from '../../../shared/workflows/runStateMachine';
import { type Ask, placeToRead } from '../asks/ask';
import { askInShort } from '../asks/frontAsk';
import type { Place } from '../frame/place';
import { isRunAtWork } from '../runs/runInWords';
import { hasAgentAtWork } from '../sessions/railGroups';

/** Something that a person wants to hear of while they are elsewhere. */
export interface News {
  /** The setting that switches it off. */
  kind: Exclude<keyof NotificationSettings, 'enabled' | 'playSound'>;
  title: string;
  text: string;
  place: Place;
}

export const newsOfAsks = (before: readonly Ask[], now: readonly Ask[]): News[] =>
  now
    .filter(({ id }) => !before.some((ask) => ask.id === id))
    .map((ask) => ({
      kind: 'notifyOnWaiting',
      title: ask.title,
      text: askInShort(ask, ': '),
      place: placeToRead(ask),
    }));

type Worker = Pick<Session, 'id' | 'name' | 'status'>;

/** A session that was not there before tells nothing: it may have rested for days. */
export function newsOfSessions(before: readonly Worker[], now: readonly Worker[]): News[] {
  return now.flatMap(({ id, name, status }): News[] => {
    const known = before.find((session) => session.id === id);
    if (!known || known.status === status) return [];
    const place = { view: 'session', item: id };
    // Whatever else changes about a session makes it unread, too.
    if (status === 'completed_unviewed' && hasAgentAtWork(known)) {
      return [{ kind: 'notifyOnComplete', title: name, text: 'The work is finished.', place }];
    }
    if (status !== 'error') return [];
    return [{ kind: 'notifyOnStatusChange', title: name, text: 'The agent has stopped early.', place }];
  });
}

type Run = Pick<WorkflowRunRow, 'id' | 'status' | 'session_id'>;

/** Those whose agents have come to an end meanwhile. */
export function endedRuns<Known extends Run>(before: readonly Known[], now: readonly Known[]): Known[] {
  const wasAtWork = new Set(before.filter(isRunAtWork).map(({ id }) => id));
  return now.filter(({ id, status }) => wasAtWork.has(id) && ENDS.includes(status));
}

const ENDS: readonly RunStatus[] = ['awaiting_review', 'completed', 'failed'];

export const newsOfRun = ({ status }: Run, title: string, place: Place): News =>
  status === 'failed'
    ? { kind: 'notifyOnStatusChange', title, text: 'The run has stopped early.', place }
    : { kind: 'notifyOnComplete', title, text: 'The run is finished.', place };
