/*
 * Runs the sink behind a real `EventRouter` and a migrated database, then reads `raw_events` back
 * to see what was kept. The tests cover a chat rebuilt from stored rows, the types events are
 * stored under, a failing insert, repeated attaching and disposing, and the replaced usage row.
 * Events reach the sink through `emitForRun`, except usage, which is handed to it directly.
 */
import type Database from 'better-sqlite3';
import { beforeEach, expect, test, vi } from 'vitest';
import { insertRow, migratedDatabase, recordingLogger } from '../../test/builders';
import { recordedTurn } from '../../test/turns';
import { agentStreamEventToClaudeStreamEvent } from './agentStreamAdapter';
import { isAgentStreamEvent } from './agentStreamEvent';
import { EventRouter } from './eventRouter';
import type { PersistedEvent } from './eventTypes';
import { MessageProjection } from './messageProjection';
import { RawEventsSink } from './rawEventsSink';
import { narrowStreamPayload } from './typedEventNarrowing';

let db: Database.Database;
let router: EventRouter<PersistedEvent>;

beforeEach(() => {
  db = migratedDatabase();
  insertRow(db, 'projects', { id: 1, name: 'Sample', path: '/home/ada/project' });
  insertRow(db, 'workflows', { id: 'flow', name: 'flow' });
  insertRow(db, 'workflow_runs', { id: 'run', workflow_id: 'flow', project_id: 1 });
  router = new EventRouter();
});

interface Row {
  id: number;
  event_type: string;
  payload_json: string;
  created_at: string;
}
/**
 * Rows written within one millisecond share `created_at`, so `id` settles their order.
 */
const rows = () => db.prepare<[], Row>('SELECT * FROM raw_events ORDER BY created_at, id').all();
const types = () => rows().map((row) => row.event_type);

const say = (text: string): PersistedEvent => ({
  type: 'assistant',
  message: { id: text.slice(0, 9), content: [{ type: 'text', text }] },
});

test.each(['claude', 'codex', 'omp'] as const)(
  'a turn of %s reads the same live and from the database',
  (agent) => {
    // Live events and stored rows pass through the same steps, each with a projection of its own,
    // so a difference between the two chats points to what storage did to the events.
    const chat = () => {
      const projection = new MessageProjection('run');
      const messages: unknown[] = [];
      const follow = (event: PersistedEvent) => {
        const payload = narrowStreamPayload(event);
        const frame = isAgentStreamEvent(payload) ? agentStreamEventToClaudeStreamEvent(payload) : payload;
        const message = projection.project(frame);
        // Messages are stamped with the clock when they are created, so the stamp is blanked
        // before comparing. `Object.assign` changes the projected record itself rather than a
        // copy, because later events still add segments and tool results to it.
        if (message) messages.push(Object.assign(message, { timestamp: '' }));
      };
      return { messages, follow };
    };

    const live = chat();
    // The pieces of a `stream_event` make no message in the projection, so leaving them out of the
    // table does not change the rebuilt chat.
    new RawEventsSink(db, undefined, { skipEventTypes: ['stream_event', 'agent_unknown'] }).attachToRouter(
      router,
      'run',
    );
    router.onRun('run', live.follow);
    for (const frame of recordedTurn(agent)) router.emitForRun('run', narrowStreamPayload(frame));

    const rebuilt = chat();
    for (const row of rows()) rebuilt.follow(JSON.parse(row.payload_json));
    expect(rebuilt.messages).toEqual(live.messages);
    // Two empty chats would also be equal, so this makes sure that the turn produced messages.
    expect(live.messages.length).toBeGreaterThan(2);
    expect(types()).not.toContain('stream_event');
  },
);

test('no event is stored under the type of another vendor', () => {
  new RawEventsSink(db).attachToRouter(router, 'run');
  const unknown = { type: 'from_the_future', extra: 1 };
  for (const frame of [
    ...recordedTurn('codex').slice(0, 4),
    unknown,
    { type: 'system', subtype: 'status' },
  ]) {
    router.emitForRun('run', narrowStreamPayload(frame));
  }
  expect(types()).toEqual([
    'agent_session_info',
    'agent_system',
    'agent_user',
    'agent_assistant',
    'unknown',
    'system',
  ]);
  // Index 4 is the event of unknown type, after the four recorded frames. Its wrapper is stored
  // too, so the original stays readable under `raw`.
  expect(JSON.parse(rows()[4]?.payload_json ?? '')).toEqual({ kind: '__unknown__', raw: unknown });
});

test('an event that cannot be stored costs its row and one warning', () => {
  // The trigger rejects only payloads that contain "third", which lets the test show that the
  // events after the failed insert are still stored.
  db.exec(`CREATE TRIGGER full BEFORE INSERT ON raw_events WHEN NEW.payload_json LIKE '%third%'
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  const logger = recordingLogger();
  new RawEventsSink(db, logger).attachToRouter(router, 'run');
  const long = 'x'.repeat(100_000);
  for (const text of ['first', 'second', 'third', 'fourth', long]) router.emitForRun('run', say(text));
  expect(rows().map((row) => JSON.parse(row.payload_json))).toEqual(
    ['first', 'second', 'fourth', long].map(say),
  );
  expect(logger.lines).toEqual([
    'warn: [rawEventsSink] insert failed for runId=run: database or disk is full',
  ]);
});

// The second attach first ends the earlier subscription, so one emit gives one row. The second
// dispose finds nothing left to leave and does nothing.
test('a run that is set up twice stores its events once, and none after its end', () => {
  const sink = new RawEventsSink(db);
  sink.attachToRouter(router, 'run');
  sink.attachToRouter(router, 'run');
  router.emitForRun('run', say('hello'));
  sink.dispose('run');
  sink.dispose('run');
  router.emitForRun('run', say('too late'));
  expect(rows()).toHaveLength(1);
});

test('the usage of a sub-agent keeps one row in its place, with the latest figures', () => {
  vi.useFakeTimers({ now: new Date('2026-01-01T00:00:00.000Z') });
  const sink = new RawEventsSink(db);
  const usage = (input_tokens: number) => ({
    type: 'subagent_usage' as const,
    subagent: { wfRunId: 'wf-001', agentId: 'agent-001' },
    message: { model: 'unknown', usage: { input_tokens } },
  });
  sink.persistSubagentUsage('run', usage(1), 'subagent:wf-001:agent-001');
  const [first] = rows();
  vi.advanceTimersByTime(5_000);
  sink.persistSubagentUsage('run', usage(2), 'subagent:wf-001:agent-001');
  // Spreading the first row requires every other column, `id` included, to be unchanged. Only the
  // payload and the time move, here by the five seconds that the fake clock advanced.
  expect(rows()).toEqual([
    { ...first, payload_json: JSON.stringify(usage(2)), created_at: '2026-01-01T00:00:05.000Z' },
  ]);
});
