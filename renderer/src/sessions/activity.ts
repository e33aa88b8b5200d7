/*
 * Notes for each session when its agent last gave a sign of life, what it is doing and whether it
 * is waiting to retry. Pushed output passes through note, which decides whether the shared records
 * change, and components read the record of one session by its id. A session that is no longer
 * busy loses its record.
 */
import { useEffect } from 'react';
import type { SessionOutputRecord } from '../../../shared/types/session';
import { isRecord } from '../../../shared/utils/isRecord';
import { type Retry, retryOf } from '../chat/retry';
import { presentWork } from '../chat/workInWords';
import { pushes } from '../data/requests';
import { Records, useRecord } from '../data/store';
import { isBusy } from './railGroups';

interface Activity {
  lastOutputAt: number;
  /** "editing refunds/group.ts" */
  doing?: string;
  /** Why it stands still. */
  retry?: Retry;
}

/** What the agent of each session does right now. */
const activities = new Records<Activity>();

export const useActivity = (sessionId: string): Activity | undefined => useRecord(activities, sessionId);

/** Words stream in hundreds a second; to show that an agent lives, one now and then is enough. */
const NOTED_EVERY_MS = 5000;

export function useLiveActivities(): void {
  useEffect(() => pushes.sessions.onOutput(note), []);
  // The next turn begins with something else.
  useEffect(
    () => pushes.sessions.onUpdated((session) => isBusy(session) || activities.delete(session.id)),
    [],
  );
}

function note({ sessionId, data }: SessionOutputRecord): void {
  const now = Date.now();
  const known = activities.get(sessionId);
  const retry = retryOf(data, now);
  // The known record is spread after the time, so a retry keeps the earlier lastOutputAt and deed.
  // The current time counts only where nothing was known.
  if (retry) return activities.set(sessionId, { lastOutputAt: now, ...known, retry });
  const doing = newestDeed(data) ?? known?.doing;
  // The same deed noted at 10,000 ms is skipped at 14,999 and written at 15,000. After a retry the
  // next output is written at once, which clears the retry.
  if (known && !known.retry && known.doing === doing && now - known.lastOutputAt < NOTED_EVERY_MS) return;
  activities.set(sessionId, { lastOutputAt: now, doing });
}

function newestDeed(data: unknown): string | undefined {
  if (!isRecord(data) || data.type !== 'assistant' || !isRecord(data.message)) return undefined;
  const { content } = data.message;
  // One message can hold several tool calls; the last is the newest.
  const block = Array.isArray(content)
    ? content.findLast((part) => isRecord(part) && part.type === 'tool_use')
    : undefined;
  if (!isRecord(block) || typeof block.name !== 'string') return undefined;
  const input = isRecord(block.input) ? block.input : {};
  const words = presentWork({ id: '', name: block.name, input, status: 'pending' })
    .map(({ text }) => text)
    .join('');
  return words.charAt(0).toLowerCase() + words.slice(1);
}
