/*
 * Drives the stored side of a chat through the database service: messages, unfinished texts,
 * summaries with their open question, prompt markers and the changes of each turn. Each test gets
 * a fresh database from `chat`, with one session and one panel named 'chat'. Several tests write
 * both to the session and to the panel, because a session's view includes what its panels hold,
 * while a panel's view leaves out what was written to the session alone.
 */
import { expect, test } from 'vitest';
import { migratedDatabaseService, projectWithSession } from '../../../../test/builders';
import { hashAskText } from '../askText';
import { keepUnfinishedText, takeUnfinishedTexts } from './unfinishedTexts';

/**
 * The times come from the clock, so just their form can be checked: a blank instead of the 'T',
 * whole seconds and a closing 'Z'.
 */
const UTC = expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\dZ$/);

function chat() {
  const database = migratedDatabaseService();
  const { session, addSession } = projectWithSession(database.getDb());
  const sessionId = session.id;
  database.createPanel({ id: 'chat', sessionId, type: 'claude', title: 'Chat' });
  return { database, sessionId, addSession };
}

test('a reader goes on after the last message that it knows', () => {
  const { database, sessionId, addSession } = chat();
  database.addConversationMessage(sessionId, 'user', 'Hello');
  database.addPanelConversationMessage('chat', 'assistant', 'Hi');
  // A message of another session, stored between two of this one, shows that reading on filters by
  // session and does not merely take whatever was stored later.
  database.addConversationMessage(addSession().id, 'user', 'Elsewhere');
  database.addPanelConversationMessage('chat', 'user', 'Bye');

  const all = database.getConversationMessages(sessionId);
  expect(all.map((message) => message.content)).toEqual(['Hello', 'Hi', 'Bye']);
  // 'Hello' was added to the session without a panel, hence the panel's list begins with the
  // second message.
  expect(database.getPanelConversationMessages('chat')).toEqual(all.slice(1));
  // The given id is excluded: after the first of three messages two remain, after the last one
  // none.
  expect(database.getConversationMessagesAfter(sessionId, all[0]!.id)).toEqual(all.slice(1));
  expect(database.getConversationMessagesAfter(sessionId, all[2]!.id)).toEqual([]);
  expect(() => database.addPanelConversationMessage('nobody', 'user', 'x')).toThrow(
    'Panel not found: nobody',
  );
});

test('what an agent was writing stays unless something has followed, and a closed chat is in nobody’s way', () => {
  const { database, sessionId } = chat();
  const db = database.getDb();
  database.createPanel({ id: 'other', sessionId, type: 'claude', title: 'Chat' });
  // The three panels stand for three fates. 'closed' was never created, and its text must neither
  // raise an error nor come back. 'other' gets output afterwards, so its text is outdated. 'chat'
  // has nothing after it and is the one returned.
  for (const panelId of ['closed', 'chat', 'other']) keepUnfinishedText(db, { panelId, text: 'It gro' });
  database.addPanelOutput('other', 'json', '{}');
  expect(takeUnfinishedTexts(db)).toEqual([{ panelId: 'chat', text: 'It gro' }]);
  // Taking the texts also removes them, so a second call finds nothing.
  expect(takeUnfinishedTexts(db)).toEqual([]);
});

test('a turn from a transcript is stored once per session, also when it was noted before', () => {
  const { database, sessionId, addSession } = chat();
  // The same message as in the transcript below, but with a line break at its end and without a
  // `sourceUuid`. It has to be recognised as the same turn all the same.
  database.addPanelConversationMessage('chat', 'user', 'Hi\n');
  const turn = {
    panelId: 'chat',
    messageType: 'user',
    content: 'Hi',
    timestamp: '2026-01-01T10:00:00.000Z',
    sourceUuid: 'u1',
  } as const;
  expect(database.insertTranscriptConversationMessage({ sessionId, ...turn })).toBe(true);
  expect(database.insertTranscriptConversationMessage({ sessionId, ...turn })).toBe(false);
  // The same `sourceUuid` is new to another session, so a turn is identified by session and uuid
  // together.
  expect(database.insertTranscriptConversationMessage({ sessionId: addSession().id, ...turn })).toBe(true);
  // `toMatchObject` also compares the length of an array. One message is left, carrying the time
  // and uuid of the transcript, so the earlier note was not kept beside it.
  expect(database.getConversationMessages(sessionId)).toMatchObject([
    { panel_id: 'chat', timestamp: turn.timestamp, source_uuid: 'u1' },
  ]);
});

// Each case opens a question, lets one thing happen and looks at what is left of it. Words from
// the user or a stop close the question. Another message of the agent or the normal end of a turn
// leaves it open, since neither answers it.
test.each<[string, 'closed' | 'open', (stage: ReturnType<typeof chat>) => unknown]>([
  [
    'an answer',
    'closed',
    ({ database, sessionId }) => database.addConversationMessage(sessionId, 'user', 'Yes'),
  ],
  [
    'an answer in its panel',
    'closed',
    ({ database }) => database.addPanelConversationMessage('chat', 'user', 'Yes'),
  ],
  ['a stop', 'closed', ({ database, sessionId }) => database.updateSession(sessionId, { status: 'stopped' })],
  [
    'the sweep after a crash',
    'closed',
    ({ database, sessionId }) => database.markSessionsAsStopped([sessionId]),
  ],
  [
    'more from the agent',
    'open',
    ({ database }) => database.addPanelConversationMessage('chat', 'assistant', 'Or?'),
  ],
  [
    'the end of a turn',
    'open',
    ({ database, sessionId }) => database.updateSession(sessionId, { status: 'completed' }),
  ],
])('after %s the question is %s', (_, expected, act) => {
  const stage = chat();
  const { database, sessionId } = stage;
  database.persistSessionSummaryResult({
    sessionId,
    summary: 'Set up the server.',
    lastTurnId: 0,
    costUsdDelta: 0,
    entries: [],
    state: 'needs_input',
    waitingOn: 'Which port?',
  });
  act(stage);
  // Closing clears the state and the question but keeps the summary. The hash stays null in all
  // cases, because it is set by a dismissal and not by an answer or a stop.
  expect(database.getSessionSummary(sessionId)).toMatchObject({
    summary: 'Set up the server.',
    state: expected === 'open' ? 'needs_input' : null,
    waiting_on: expected === 'open' ? 'Which port?' : null,
    ask_dismissed_hash: null,
  });
});

test('summaries replace each other, their costs add up and their history stays', () => {
  const { database, sessionId } = chat();
  // 0.25 has an exact binary form, so two calls add up to precisely 0.5 and the total can be
  // compared without a tolerance.
  const first = { sessionId, summary: 'One.', lastTurnId: 3, costUsdDelta: 0.25, entries: ['One.', 'Two.'] };
  expect(database.persistSessionSummaryResult({ ...first, state: 'needs_input', waitingOn: 'Port?' })).toBe(
    true,
  );
  const second = { ...first, summary: 'Two.', lastTurnId: 9, entries: ['Three.'] };
  // 'confused' is not a state that gets stored, and a question of blanks is none, so both end as
  // null. They also replace the values of the first call instead of leaving them in place.
  expect(database.persistSessionSummaryResult({ ...second, state: 'confused', waitingOn: ' ' })).toBe(true);
  expect(database.getSessionSummary(sessionId)).toMatchObject({
    summary: 'Two.',
    last_turn_id: 9,
    calls_count: 2,
    cost_usd_total: 0.5,
    state: null,
    waiting_on: null,
  });
  const history = database.listSessionSummaryEntries(sessionId).map((row) => row.entry);
  // Entries are appended across calls in the order given, whereas the summary and `last_turn_id`
  // hold just the latest values.
  expect(history).toEqual(['One.', 'Two.', 'Three.']);

  // A result for a session that does not exist is reported with false instead of an exception, and
  // it leaves no entries behind.
  expect(database.persistSessionSummaryResult({ ...first, sessionId: 'deleted meanwhile' })).toBe(false);
  expect(database.listSessionSummaryEntries('deleted meanwhile')).toEqual([]);
});

test('a dismissed question is remembered by its words', () => {
  const { database, sessionId } = chat();
  // False means that there is no such session. An existing one without an open question still
  // answers true.
  expect(database.dismissSessionAsk('nobody')).toBe(false);
  expect(database.dismissSessionAsk(sessionId)).toBe(true); // nothing to dismiss

  const result = {
    sessionId,
    summary: 'S.',
    lastTurnId: 1,
    costUsdDelta: 0,
    entries: [],
    state: 'needs_input',
  };
  database.persistSessionSummaryResult({ ...result, waitingOn: 'Which port?\n' });
  expect(database.dismissSessionAsk(sessionId)).toBe(true);
  // Stored with a line break behind it and hashed here with blanks before it, the question gives
  // the same hash, so space around the words does not count.
  expect(database.getSessionSummary(sessionId)).toMatchObject({
    state: null,
    waiting_on: null,
    ask_dismissed_hash: hashAskText('  Which port?'),
  });
  // Guards against a hash that is equal for all texts, which the check above would not notice.
  expect(hashAskText('Which host?')).not.toBe(hashAskText('Which port?'));
});

test('a prompt is marked with its time, and the latest one with the time of its answer', () => {
  const { database, sessionId } = chat();
  // Without any marker the call has nothing to complete and must pass quietly.
  database.updatePromptMarkerCompletion(sessionId); // no prompt yet
  database.addPromptMarker(sessionId, 'First', 0, 0);
  database.addPanelPromptMarker('chat', 'Second', 4);
  // Stored times have whole seconds, so the markers can share one. Time alone cannot tell which is
  // the latest.
  const latest = database.addPanelPromptMarker('chat', 'Third', 9); // within one second
  // The offset is converted and the fraction cut off, not rounded: 12:00:00.900 at +02:00 becomes
  // 10:00:00Z. Just 'Third' gets it, and 'Second' stays open.
  database.updatePanelPromptMarkerCompletion('chat', '2026-07-01T12:00:00.900+02:00');

  const panelMarkers = database.getPanelPromptMarkers('chat');
  expect(panelMarkers).toEqual([
    expect.objectContaining({
      prompt_text: 'Second',
      panel_id: 'chat',
      output_line: null,
      completion_timestamp: null,
    }),
    expect.objectContaining({ id: latest, timestamp: UTC, completion_timestamp: '2026-07-01 10:00:00Z' }),
  ]);
  // Called for the session and without a time, it picks the latest marker across the panels, which
  // is 'Third' again, and replaces the time that was set above.
  database.updatePromptMarkerCompletion(sessionId);
  expect(
    database.getPromptMarkers(sessionId).map((marker) => [marker.prompt_text, marker.completion_timestamp]),
  ).toEqual([
    ['First', null],
    ['Second', null],
    ['Third', expect.not.stringContaining('2026-07-01')],
  ]);
  expect(() => database.addPanelPromptMarker('nobody', 'x', 0)).toThrow('Panel not found: nobody');
});

test('the changes of each turn are listed in the order of the turns, without the diff', () => {
  const { database, sessionId } = chat();
  expect(database.getNextExecutionSequence(sessionId)).toBe(1);
  // Turn 2 is stored before turn 1, so the list further down can come out right only if it is
  // sorted by `execution_sequence` and not by insertion.
  const second = database.createExecutionDiff({
    session_id: sessionId,
    execution_sequence: 2,
    git_diff: 'diff --git a b',
    files_changed: ['a.ts', 'b.ts'],
    stats_additions: 3,
    before_commit_hash: 'abc',
  });
  // Given no more than session and sequence, the record gets an empty file list, zero counts and
  // null for the texts.
  const first = database.createExecutionDiff({ session_id: sessionId, execution_sequence: 1 });
  expect(second).toMatchObject({
    git_diff: 'diff --git a b',
    files_changed: ['a.ts', 'b.ts'],
    stats_deletions: 0,
  });
  expect(first).toMatchObject({
    git_diff: null,
    files_changed: [],
    stats_additions: 0,
    commit_message: null,
  });

  // `stats_files_changed` stays 0 for the second turn although it lists two files: the count is
  // stored as given and not derived from the list.
  const none = { stats_additions: 0, stats_deletions: 0, stats_files_changed: 0, after_commit_hash: null };
  // `toEqual` accepts no further keys with a value, so a `git_diff` in these rows would fail the
  // test.
  expect(database.getExecutionDiffStats(sessionId)).toEqual([
    { ...none, execution_sequence: 1, files_changed: [], before_commit_hash: null },
    {
      ...none,
      execution_sequence: 2,
      files_changed: ['a.ts', 'b.ts'],
      stats_additions: 3,
      before_commit_hash: 'abc',
    },
  ]);
  // With turns 1 and 2 stored, the next number is 3. A session without any turn starts at 1, as
  // checked at the top.
  expect(database.getNextExecutionSequence(sessionId)).toBe(3);
});
