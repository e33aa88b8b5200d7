/*
 * Checks the transcript that is built from a thread's stored events, and the cache behind it.
 * `threadWith` stores the first events and returns `add` for later ones, so a test can list,
 * append and list again. That sequence matters, because the second list continues from the kept
 * state. The last test counts the rows fetched to show that nothing is read twice.
 */
import { expect, test } from 'vitest';
import type { DatabaseLike } from '../../../shared/types/seams';
import { insertRow, migratedDatabase } from '../../../test/builders';
import { selectAgentThreadMessagesPage, selectAgentThreadUnifiedMessages } from './agentThreadMessages';

function threadWith(...payloads: unknown[]) {
  const db = migratedDatabase();
  insertRow(db, 'agent_threads', { id: 'thread' });
  // A string is stored as it stands, which lets a test insert broken JSON. The events share one
  // timestamp, so their order comes from their ids.
  const add = (payload: unknown) =>
    insertRow(db, 'agent_thread_events', {
      thread_id: 'thread',
      event_type: 'any',
      payload_json: typeof payload === 'string' ? payload : JSON.stringify(payload),
      created_at: '2027-01-01 10:00:00',
    });
  payloads.forEach(add);
  return { db, add };
}

const said = (text: string) => ({
  type: 'user',
  message: { role: 'user', content: [{ type: 'text', text }] },
});
const call = { type: 'tool_call', id: 'call', name: 'halvoran_db_query', input: { sql: 'SELECT 1' } };
const called = { type: 'agent_message', role: 'assistant', id: 'answer', content: [call] };
const result = { type: 'tool_result', tool_call_id: 'call', content: 'one row', is_error: false };
const answered = { type: 'agent_message', role: 'user', content: [result] };

test('a tool call is settled by a result that is stored after it was listed', () => {
  // The first payload is cut off and must cost no more than itself: three events give two
  // messages.
  const { db, add } = threadWith('{"type":', said('How many?'), called);
  const list = () => selectAgentThreadUnifiedMessages(db, 'thread');
  expect(list()).toMatchObject([
    { role: 'user', timestamp: '2027-01-01T10:00:00.000Z' },
    { segments: [{ tool: { id: 'call', name: 'halvoran_db_query', status: 'pending' } }] },
  ]);
  add(answered);
  // The result is an event of its own but adds no message; it settles the call in the message that
  // was already listed.
  expect(list()).toHaveLength(2);
  expect(list()[1]).toMatchObject({
    timestamp: '2027-01-01T10:00:00.000Z',
    segments: [{ tool: { status: 'success', result: { content: 'one row', isError: false } } }],
  });
});

test('a page reaches from its start to the newest message', () => {
  const { db, add } = threadWith(...['m1', 'm2', 'm3', 'm4', 'm5'].map(said));
  const page = (window: { fromIndex?: number; limit?: number }) => {
    const { messages, startIndex, totalCount } = selectAgentThreadMessagesPage(db, 'thread', window);
    expect(messages).toHaveLength(totalCount - startIndex);
    return [startIndex, totalCount];
  };
  // With five messages, a limit of 2 starts at 5 - 2 = 3. A limit of 50 gives -45, which is raised
  // to 0, and `fromIndex` wins over `limit` when both are given.
  expect([{}, { limit: 2 }, { limit: 50 }, { fromIndex: 3, limit: 1 }].map(page)).toEqual([
    [0, 5],
    [3, 5],
    [0, 5],
    [3, 5],
  ]);
  add(said('m6'));
  // A start of 99 is lowered to the total of 6, which gives an empty page, and -1 is raised to 0.
  expect([{ fromIndex: 3 }, { fromIndex: 99 }, { fromIndex: -1 }].map(page)).toEqual([
    [3, 6],
    [6, 6],
    [0, 6],
  ]);
  // Deleting the thread takes its events along, for which SQLite needs foreign keys switched on.
  // The newest id then falls below the last one read, and the cached messages must go.
  db.exec("PRAGMA foreign_keys = ON; DELETE FROM agent_threads WHERE id = 'thread'");
  expect(page({})).toEqual([0, 0]);
});

test('an event is read once, however often the thread is listed', () => {
  const { db, add } = threadWith(said('m1'), said('m2'));
  let rowsRead = 0;
  // The cache is keyed by the database object, so this wrapper starts with an empty one. Only
  // `all` counts, as the events come through it, while the newest id is fetched with `get`.
  const counting: DatabaseLike = {
    name: db.name,
    transaction: (work) => db.transaction(work) as never,
    prepare: (sql) => {
      const prepared = db.prepare(sql);
      const all = (...params: unknown[]) => {
        const rows = prepared.all(...params);
        rowsRead += rows.length;
        return rows as never;
      };
      return {
        get: (...params) => prepared.get(...params) as never,
        all,
        run: (...params) => prepared.run(...params),
      };
    },
  };
  const list = () => selectAgentThreadUnifiedMessages(counting, 'thread');
  list();
  list();
  expect(rowsRead).toBe(2);
  add(said('m3'));
  expect(list()).toHaveLength(3);
  // Two rows for the first list, none for the second, and one for the event added since.
  expect(rowsRead).toBe(3);
});
