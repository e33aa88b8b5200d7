/** The assistant's conversation as a transcript, made from the events of all its turns. */
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import type { UnifiedMessage } from '../../../shared/types/unifiedMessage';
import { statement } from '../database/statement';
import { type StoredEvent, StoredTranscript } from './storedTranscript';

export interface ThreadMessagesPage {
  /** Up to the newest one; they belong to the cache, so nobody may change them. */
  messages: UnifiedMessage[];
  startIndex: number;
  totalCount: number;
}

export function selectAgentThreadUnifiedMessages(
  db: DatabaseLike,
  threadId: string,
  logger?: LoggerLike,
): readonly UnifiedMessage[] {
  return refreshThreadProjection(db, threadId, logger).messages;
}

/** The messages from `fromIndex` on, else the newest `limit` ones, else all. */
export function selectAgentThreadMessagesPage(
  db: DatabaseLike,
  threadId: string,
  window: { fromIndex?: number; limit?: number } = {},
  logger?: LoggerLike,
): ThreadMessagesPage {
  const messages = selectAgentThreadUnifiedMessages(db, threadId, logger);
  const totalCount = messages.length;
  const { limit = totalCount, fromIndex = totalCount - limit } = window;
  const startIndex = Math.min(Math.max(fromIndex, 0), totalCount);
  return { messages: messages.slice(startIndex), startIndex, totalCount };
}

interface ThreadEventRow extends StoredEvent {
  id: number;
}

interface ThreadProjection {
  transcript: StoredTranscript;
  messages: UnifiedMessage[];
  lastEventId: number;
}

const projections = new WeakMap<DatabaseLike, Map<string, ThreadProjection>>();

// Counting the rows would walk all of them; their newest id is one step away.
const newestEvent = statement<[threadId: string], { id: number | null }>(
  'SELECT MAX(id) AS id FROM agent_thread_events WHERE thread_id = ?',
);

const eventsAfter = statement<[threadId: string, id: number], ThreadEventRow>(`
  SELECT id, payload_json, created_at FROM agent_thread_events
  WHERE thread_id = ? AND id > ? ORDER BY id`);

/** A thread holds tens of thousands of events, so each is read once and its message kept. */
function refreshThreadProjection(
  db: DatabaseLike,
  threadId: string,
  logger: LoggerLike | undefined,
): ThreadProjection {
  const ofDatabase = projections.get(db) ?? new Map<string, ThreadProjection>();
  projections.set(db, ofDatabase);
  const newestId = newestEvent(db).get(threadId)?.id ?? 0;
  let state = ofDatabase.get(threadId);
  if (!state || newestId < state.lastEventId) {
    // Ids only grow, so a smaller one means that the thread was deleted.
    state = startProjection(threadId, logger);
    ofDatabase.set(threadId, state);
  }
  if (newestId > state.lastEventId) {
    for (const row of eventsAfter(db).all(threadId, state.lastEventId)) foldEvent(state, row);
  }
  return state;
}

function startProjection(threadId: string, logger: LoggerLike | undefined): ThreadProjection {
  return {
    transcript: new StoredTranscript(threadId, logger),
    messages: [],
    lastEventId: 0,
  };
}

function foldEvent(state: ThreadProjection, row: ThreadEventRow): void {
  state.lastEventId = row.id;
  const message = state.transcript.project(row);
  if (message) state.messages.push(message);
}
