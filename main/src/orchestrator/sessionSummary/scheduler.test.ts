/*
 * Runs the real scheduler against a migrated database, with fake time and a stubbed model. The
 * helper `chat` builds one session with one message and hands back the switches, the stub and the
 * clock helpers that the tests steer with. A test triggers an attempt either by ending a turn and
 * letting the idle time pass, or by asking for a catch-up. It then looks at the calls of the stub
 * or at the stored rows. Timers fire only when a test advances the clock, so each wait has to be
 * spelled out.
 */
import { EventEmitter } from 'node:events';
import { beforeEach, expect, test, vi } from 'vitest';
import { migratedDatabaseService, projectWithSession } from '../../../../test/builders';
import { SESSION_SUMMARY_RETRY_COOLDOWN_MS } from './failedAttempts';
import { makeSessionSummaryScheduler } from './scheduler';
import { SESSION_SUMMARY_IDLE_MS } from './segments';
import type { Summarize, SummarizeRequest, SummarizeResult } from './summarizer';
import { wireSessionSummaryScheduler } from './turnSignals';

const quietTime = () => vi.advanceTimersByTimeAsync(SESSION_SUMMARY_IDLE_MS);

beforeEach(() => {
  vi.useFakeTimers();
});

/** A session in which somebody has said something, and a model that the test answers for. */
function chat(answer: (request: SummarizeRequest) => Partial<SummarizeResult> | Promise<never> = () => ({})) {
  const db = migratedDatabaseService();
  const { session, addSession } = projectWithSession(db.getDb());
  const state = { isEnabled: true, isTurnInFlight: false, hasOpenGate: false };
  // The answer of the test is spread last, so it overrides single fields of this good result, and
  // a rejection in it fails the whole call. One sentence is made for each sitting, from its first
  // message.
  const summarize = vi.fn<Summarize>(async (request) => ({
    summary: 'The login works.',
    historySentences: request.segments.map((sitting) => `About ${sitting[0]?.content}`),
    costUsd: 0.25,
    state: 'needs_input',
    waitingOn: 'Merge it?',
    ...(await answer(request)),
  }));
  const scheduler = makeSessionSummaryScheduler({
    db,
    summarize,
    // Read through functions, so that a test can flip a switch after the timer is armed and the
    // attempt still sees it.
    isEnabled: () => state.isEnabled,
    isTurnInFlight: () => state.isTurnInFlight,
    hasOpenGate: () => state.hasOpenGate,
    ingestTranscript: async () => {},
  });
  const { id } = session;
  const say = (text: string, sessionId = id) => db.addConversationMessage(sessionId, 'user', text);
  // Sets every session's last activity relative to the fake clock. SQLite's datetime keeps whole
  // seconds, so the stored time may lie up to a second earlier than asked.
  const touch = (inMs: number) =>
    db
      .getDb()
      .prepare("UPDATE sessions SET updated_at = datetime(? / 1000, 'unixepoch')")
      .run(Date.now() + inMs);
  say('the login');
  touch(0);
  const catchUp = async (sessionId = id) => {
    scheduler.maybeSummarizeNow(sessionId, 'lazy-catchup');
    // The trigger returns before the queued attempt is done. Advancing by nothing lets the pending
    // promises run without bringing the idle time any closer.
    await vi.advanceTimersByTimeAsync(0);
  };
  return { db, id, addSession, state, summarize, scheduler, say, touch, catchUp };
}

test.each([
  ['structured agent', 'manager', 'spawned', 'exit'],
  ['terminal', 'facade', 'turn-start', 'turn-end'],
] as const)(
  'a session with a %s is summarized once it is quiet, and not during a turn',
  async (_, from, start, end) => {
    const { db, id: sessionId, scheduler, summarize } = chat();
    const sources = { manager: new EventEmitter(), facade: new EventEmitter() };
    const stopListening = wireSessionSummaryScheduler({
      sdkManagers: [sources.manager],
      facade: sources.facade,
      scheduler,
    });
    const before = db.getSession(sessionId);
    sources[from].emit(end, { sessionId });
    await vi.advanceTimersByTimeAsync(SESSION_SUMMARY_IDLE_MS - 1);
    // One millisecond before the timer would expire, the new turn clears it. The stub for a turn
    // in flight stays false here, so it is the cleared timer alone that prevents the call.
    sources[from].emit(start, { sessionId });
    await quietTime();
    expect(summarize).not.toHaveBeenCalled();

    sources[from].emit(end, { sessionId });
    await quietTime();
    // A second quiet period shows that a finished summary does not arm the timer again.
    await quietTime();
    expect(summarize).toHaveBeenCalledOnce();
    expect(db.getSessionSummary(sessionId)).toMatchObject({
      summary: 'The login works.',
      cost_usd_total: 0.25,
      state: 'needs_input',
      waiting_on: 'Merge it?',
    });
    expect(db.listSessionSummaryEntries(sessionId).map(({ entry }) => entry)).toEqual(['About the login']);
    expect(db.getSession(sessionId)).toEqual(before); // a summary is no activity

    stopListening();
    expect(sources[from].listenerCount(end)).toBe(0);
  },
);

test('somebody who works in the session puts its summary off', async () => {
  const { id, scheduler, summarize, touch } = chat();
  scheduler.noteTurnEnd(id);
  // Ten seconds is past the five that the scheduler grants to the aftermath of a turn. The first
  // expiry therefore only arms the timer anew, and the second one, counted from that later moment,
  // summarizes.
  touch(10_000);
  await quietTime();
  expect(summarize).not.toHaveBeenCalled();
  await quietTime();
  expect(summarize).toHaveBeenCalledOnce();
});

type Chat = ReturnType<typeof chat>;

test.each<[string, (chat: Chat) => unknown]>([
  ['the user wants no summaries', ({ state }) => (state.isEnabled = false)],
  ['a turn is under way', ({ state }) => (state.isTurnInFlight = true)],
  ['an agent waits for the user', ({ state }) => (state.hasOpenGate = true)],
  ['it is archived', ({ db, id }) => db.archiveSession(id)],
  ['the program quits', ({ scheduler }) => scheduler.dispose()],
])('a session is not summarized while %s', async (_, change) => {
  const given = chat();
  given.scheduler.noteTurnEnd(given.id);
  // The change comes after the timer is armed, so the conditions must be judged when the attempt
  // runs. The catch-up and the timer are both tried, as they reach the attempt by different ways.
  change(given);
  await given.catchUp();
  await quietTime();
  expect(given.summarize).not.toHaveBeenCalled();
});

test('the model is asked about one session at a time', async () => {
  let asked = 0;
  let most = 0;
  const { addSession, say, catchUp, summarize } = chat(async () => {
    // Counts the calls that overlap. Were two under way together, `most` would reach 2.
    most = Math.max(most, ++asked);
    await new Promise((resolve) => setTimeout(resolve, 1000));
    asked -= 1;
    return {} as never;
  });
  const other = addSession().id;
  say('the logout', other);
  // The second request for the other session is dropped, because its first one is still waiting in
  // the queue. That leaves two calls of a second each, well within the five seconds below.
  await Promise.all([catchUp(), catchUp(other), catchUp(other)]);
  await vi.advanceTimersByTimeAsync(5000);
  expect([summarize.mock.calls.length, most]).toEqual([2, 1]);
});

const failing = () => Promise.reject(new Error('the limit is reached'));

test('what has failed is tried again after a while, and new content at once', async () => {
  const { catchUp, say, summarize } = chat(failing);
  const attempts = async () => {
    await catchUp();
    return summarize.mock.calls.length;
  };
  expect(await attempts()).toBe(1);
  // At 599,999 ms the same content is still too fresh to be tried again; the next millisecond
  // completes the ten minutes.
  await vi.advanceTimersByTimeAsync(SESSION_SUMMARY_RETRY_COOLDOWN_MS - 1);
  expect(await attempts()).toBe(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(await attempts()).toBe(2);
  // A new message moves the watermark, so the cooldown of the old content does not hold this
  // attempt back. It is the third failure in a row and suspends the session.
  say('the logout');
  expect(await attempts()).toBe(3);

  say('the password'); // after three failures nothing helps any more
  await vi.advanceTimersByTimeAsync(10 * SESSION_SUMMARY_RETRY_COOLDOWN_MS);
  expect(await attempts()).toBe(3);
});

test('a question that was answered while the model thought about it is not raised', async () => {
  const given = chat(() => {
    // Speaks while the call is under way, behind the watermark that was settled before it. The
    // summary is stored all the same, but without state and question.
    given.say('Yes, merge it');
    return {};
  });
  await given.catchUp();
  expect(given.db.getSessionSummary(given.id)).toMatchObject({
    summary: 'The login works.',
    waiting_on: null,
  });
});

test('a session that is deleted meanwhile leaves nothing behind', async () => {
  const given = chat(() => {
    given.db.getDb().prepare('DELETE FROM sessions').run();
    return {};
  });
  await given.catchUp();
  expect(given.db.getSessionSummary(given.id)).toBeUndefined();
  expect(given.db.listSessionSummaryEntries(given.id)).toEqual([]);
});

test('a long past is told sitting by sitting, until the summary is up to date', async () => {
  const { db, id, catchUp, summarize } = chat();
  // Each message comes a day after the last, far more than the five minutes that part two
  // sittings. With the login that makes seven sittings.
  for (let day = 1; day <= 6; day++) {
    const timestamp = new Date(Date.now() + day * 86_400_000).toISOString();
    const turn = { sessionId: id, messageType: 'assistant', content: `day ${day}`, timestamp } as const;
    db.insertTranscriptConversationMessage({ ...turn, sourceUuid: `${day}` });
  }
  // One trigger is enough: the first call covers five sittings and is incomplete, so the scheduler
  // queues the session again for the other two.
  await catchUp();
  const days = summarize.mock.calls.map(([{ segments }]) => segments.map(([turn]) => turn?.content));
  expect(days).toEqual([
    ['the login', 'day 1', 'day 2', 'day 3', 'day 4'],
    ['day 5', 'day 6'],
  ]);
  expect(db.listSessionSummaryEntries(id)).toHaveLength(7);
});
