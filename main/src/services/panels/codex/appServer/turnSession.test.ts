/*
 * Runs the turn session against a made-up client that records each request and can deliver
 * notifications before it answers. The first tests follow a conversation through its order of
 * calls: what is refused, what is sent, and which events come out. The table at the end feeds a
 * single notification to a session with a running turn and compares the event that it becomes.
 */
import { expect, test } from 'vitest';
import type { InitializeResult } from './client';
import type { ServerNotification } from './frames';
import { CodexAppServerTurnSession, type TurnSessionEvent } from './turnSession';

const ofTurn = { threadId: 'thread', turnId: 'turn' };
const turn = (id: string, more: object = {}) => ({ threadId: 'thread', turn: { id, ...more } });
const completed = (id: string) => ({ method: 'turn/completed', params: turn(id, { status: 'completed' }) });
/**
 * Leaves out cacheWriteInputTokens, for which the schema puts 0. A row of the table below relies
 * on that.
 */
const breakdown = {
  totalTokens: 9,
  inputTokens: 6,
  cachedInputTokens: 2,
  outputTokens: 3,
  reasoningOutputTokens: 1,
};
const tokenUsage = { total: breakdown, last: breakdown, modelContextWindow: null };
/**
 * What the schema makes of { message: "Blocked" }: the members that are missing or ill-formed
 * become null.
 */
const failure = { message: 'Blocked', codexErrorInfo: null, additionalDetails: null, misalignment: null };

/** `first` arrives before the answer to the request that it belongs to. */
async function conversation(answers: Record<string, { first?: ServerNotification[]; result: unknown }> = {}) {
  const events: TurnSessionEvent[] = [];
  const sent: [string, unknown][] = [];
  const session = new CodexAppServerTurnSession(
    {
      initialize: async () => ({}) as InitializeResult,
      sendRequest: async (method, params) => {
        sent.push([method, params]);
        // Delivered before the return, while the session still has the request under way. Only
        // then may a notification bind a thread or a turn.
        for (const notification of answers[method]?.first ?? []) session.handleNotification(notification);
        // One default serves every method, because the session reads only the thread from the
        // answer to an opening and only the turn from that to "turn/start".
        return answers[method]?.result ?? { thread: { id: 'thread' }, turn: { id: 'turn' } };
      },
    },
    { onEvent: (event) => events.push(event) },
  );
  // Without this, opening a thread or starting a turn is refused as not initialized.
  await session.initialize({} as never);
  return { session, events, sent };
}

test('one turn after the other on one thread', async () => {
  const { session, events, sent } = await conversation();
  await expect(session.startTurn('early')).rejects.toThrow('before starting or resuming a thread');
  expect(await session.startThread({ cwd: '/w' })).toEqual({ threadId: 'thread' });
  await expect(session.resumeThread({ threadId: 'other' })).rejects.toThrow('already bound to a thread');
  // The threadId among the options must lose: the session spreads the options first and puts its
  // own thread over them, as the sent requests show.
  expect(await session.startTurn('Hello', { model: 'm', threadId: 'no' })).toEqual(ofTurn);
  await expect(session.startTurn('Again')).rejects.toThrow('already has an active turn');
  await session.interruptTurn();
  // The answer to the interruption ends nothing. The turn stays active until "turn/completed"
  // arrives.
  expect(session.activeTurnId).toBe('turn');
  session.handleNotification(completed('turn'));
  // By now no turn is active and this one is remembered as ended, so the repetition comes out as
  // raw.
  session.handleNotification(completed('turn'));
  expect(events.map(({ type }) => type)).toEqual(['turn.completed', 'raw']);
  await expect(session.interruptTurn()).rejects.toThrow('without an active Codex app-server turn');
  // The client names the turn "turn" again, which has already ended, so no turn becomes active.
  // What counts here is the request, with the empty list passed on as it is.
  await session.startTurn([]);
  const input = [{ type: 'text', text: 'Hello', text_elements: [] }];
  // The refused calls are absent: they failed before anything was sent.
  expect(sent).toEqual([
    ['thread/start', { cwd: '/w' }],
    ['turn/start', { model: 'm', threadId: 'thread', input }],
    ['turn/interrupt', ofTurn],
    ['turn/start', { threadId: 'thread', input: [] }],
  ]);
});

test('news of a thread and a turn may come before the answers that name them', async () => {
  // The token report names an earlier turn and comes first. It must not be taken for the turn
  // being started, or "turn/started" would no longer match. It therefore comes out as raw, and the
  // turn then begins and ends before its own request is answered.
  const { session, events } = await conversation({
    'thread/start': {
      first: [{ method: 'thread/started', params: { thread: { id: 'thread' } } }],
      result: { thread: { id: 'thread' } },
    },
    'turn/start': {
      first: [
        { method: 'thread/tokenUsage/updated', params: { ...ofTurn, turnId: 'the last one', tokenUsage } },
        { method: 'turn/started', params: turn('turn') },
        completed('turn'),
      ],
      result: { turn: { id: 'turn' } },
    },
  });
  await session.startThread();
  expect(await session.startTurn('Hello')).toEqual(ofTurn);
  expect(events.map(({ type }) => type)).toEqual(['thread.started', 'raw', 'turn.started', 'turn.completed']);
  // The late answer must not revive the turn. The session compares its id with that of the last
  // ended turn and leaves the active one null.
  expect(session.activeTurnId).toBeNull();
});

test('an answer that names another thread or nothing is refused', async () => {
  // This binds the session to "other" while the request is under way, so the answer naming
  // "thread" no longer fits.
  const first = [{ method: 'thread/started', params: { thread: { id: 'other' } } }];
  const mixedUp = await conversation({ 'thread/start': { first, result: { thread: { id: 'thread' } } } });
  await expect(mixedUp.session.startThread()).rejects.toThrow('did not match notification');
  const empty = await conversation({ 'thread/resume': { result: { thread: {} } } });
  await expect(empty.session.resumeThread({ threadId: 'thread' })).rejects.toThrow(
    'malformed thread/resume result',
  );
  // The id that was asked for is not bound on trust; only an id heard from Codex is.
  expect(empty.session.threadId).toBeNull();
});

/**
 * The second question has no title, which turns the whole list into null but keeps the message.
 */
const item = { type: 'agentMessage', id: 'm', text: 'Hi', questions: [{ title: 'Where?' }, {}] };
/**
 * A detail that is no text is dropped, and the picture stays.
 */
const picture = { type: 'image', fileId: 'f', detail: 7 };

// Each row holds a method, its params and the members that the event must have. Null stands for a
// raw event with the notification unchanged, as for another thread, another turn, a time given as
// text or an unknown status.
test.each([
  [
    'item/completed',
    { ...ofTurn, completedAtMs: 1, item },
    { type: 'item.completed', item: { ...item, questions: null } },
  ],
  [
    'item/completed',
    { ...ofTurn, completedAtMs: 1, item: { type: 'sleep', ms: 1 } },
    { item: { type: 'raw', itemType: 'sleep', item: { type: 'sleep', ms: 1 } } },
  ],
  ['item/completed', { ...ofTurn, completedAtMs: '1', item }, null],
  [
    'item/started',
    { ...ofTurn, startedAtMs: 1, item: { type: 'userMessage', id: 'u', content: [picture] } },
    { item: { content: [{ type: 'image', fileId: 'f' }] } },
  ],
  [
    'item/agentMessage/delta',
    { ...ofTurn, itemId: 'm', delta: 'H' },
    { type: 'agentMessage.delta', delta: 'H' },
  ],
  ['item/agentMessage/delta', { ...ofTurn, threadId: 'helper', itemId: 'm', delta: 'H' }, null],
  [
    'thread/tokenUsage/updated',
    { ...ofTurn, tokenUsage },
    { tokenUsage: { last: { cacheWriteInputTokens: 0 } } },
  ],
  ['thread/tokenUsage/updated', { ...ofTurn, tokenUsage: { ...tokenUsage, modelContextWindow: '9' } }, null],
  ['thread/tokenUsage/updated', { ...ofTurn, turnId: 'another', tokenUsage }, null],
  [
    'error',
    { ...ofTurn, willRetry: true, error: { message: 'Blocked', misalignment: 'x' } },
    { type: 'turn.error', error: failure },
  ],
  [
    'turn/completed',
    turn('turn', { status: 'failed', error: { message: 'Blocked' } }),
    { type: 'turn.failed', error: failure },
  ],
  ['turn/completed', turn('turn', { status: 'paused' }), null],
  ['turn/plan/updated', ofTurn, null],
  ['turn/started', undefined, null],
])('%s with %j', async (method, params, expected) => {
  const { session, events } = await conversation();
  await session.startThread();
  await session.startTurn('Hello');
  const notification = { method, params };
  session.handleNotification(notification);
  // The array must match in length too, so this also proves that the notification caused exactly
  // one event and the opening calls none.
  expect(events).toMatchObject([expected ?? { type: 'raw', notification }]);
});
