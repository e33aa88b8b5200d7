/*
 * Exercises storing, limiting and counting of outputs, and the token totals drawn from them,
 * through the database service. Each case builds its own database with one session and a panel
 * whose id is `chat`, so rows of one case cannot reach another.
 */
import { expect, test } from 'vitest';
import { migratedDatabaseService, projectWithSession } from '../../../../test/builders';

function chat() {
  const database = migratedDatabaseService();
  const { session } = projectWithSession(database.getDb());
  const sessionId = session.id;
  database.createPanel({ id: 'chat', sessionId, type: 'claude', title: 'Chat' });
  return { database, sessionId };
}

// A missing limit becomes NaN, which fails the test for being above zero just as 0 and -1 do, so
// everything is returned. The limit 2 picks the newest two but still lists them oldest first.
test.each([
  [undefined, ['one', 'two', 'three']],
  [0, ['one', 'two', 'three']],
  [-1, ['one', 'two', 'three']],
  [2, ['two', 'three']],
  ['2', ['two', 'three']],
])('with the limit %j the outputs are %j', (limit, expected) => {
  const { database, sessionId } = chat();
  // Timestamps count whole seconds, so rows written this fast usually tie and the id decides their
  // order.
  for (const data of ['one', 'two', 'three']) database.addPanelOutput('chat', 'stdout', data);
  expect(database.getSessionOutputs(sessionId, limit).map((output) => output.data)).toEqual(expected);
  expect(database.getPanelOutputs('chat', limit).map((output) => output.data)).toEqual(expected);
});

test('outputs belong to their panel and its session, or to the session alone', () => {
  const { database, sessionId } = chat();
  database.addSessionOutput(sessionId, 'error', '{}');
  database.addPanelOutput('chat', 'stdout', 'hello');
  database.addPanelOutput('chat', 'json', '{}');
  expect(database.getSessionOutputs(sessionId).map((output) => output.panel_id)).toEqual([
    null,
    'chat',
    'chat',
  ]);
  expect(database.getPanelOutputs('chat')).toHaveLength(2);
  // The `error` row is not among the counted types, so three stored rows give a sum of two.
  expect(database.getSessionOutputCounts(sessionId)).toEqual({ json: 1, stdout: 1, stderr: 0 });

  // The owner of the panel is looked up before the insert, so an unknown panel leaves no row
  // behind.
  expect(() => database.addPanelOutput('nobody', 'stdout', 'x')).toThrow('Panel not found: nobody');
  expect(database.getSessionOutputs(sessionId)).toHaveLength(3);
});

test('the token total grows by the turns that ended since it was last read', () => {
  const { database, sessionId } = chat();
  const none = {
    totalInputTokens: 0,
    totalOutputTokens: 0,
    totalCacheReadTokens: 0,
    totalCacheCreationTokens: 0,
    messageCount: 0,
  };
  expect(database.getSessionTokenUsage(sessionId)).toEqual(none);

  const usage = {
    input_tokens: 10,
    output_tokens: 5,
    cache_read_input_tokens: 100,
    cache_creation_input_tokens: 7,
  };
  const say = (message: unknown) => database.addPanelOutput('chat', 'json', JSON.stringify(message));
  const endTurn = () => say({ type: 'result', usage, total_cost_usd: 1 });
  // None of the next three rows may count: an assistant message that carries usage, a result cut
  // off in the middle of its JSON, and a whole result that was stored as `stdout`.
  say({ type: 'assistant', message: { usage, content: [{ type: 'tool_result"' }] } });
  database.addPanelOutput('chat', 'json', '{"type":"result"');
  database.addPanelOutput('chat', 'stdout', JSON.stringify({ type: 'result', usage }));
  endTurn();
  const afterOne = {
    totalInputTokens: 10,
    totalOutputTokens: 5,
    totalCacheReadTokens: 100,
    totalCacheCreationTokens: 7,
    messageCount: 1,
  };
  expect(database.getSessionTokenUsage(sessionId)).toEqual(afterOne);
  // A second read with no new turn must not add the same turn again.
  expect(database.getSessionTokenUsage(sessionId)).toEqual(afterOne);

  for (let turn = 0; turn < 600; turn++) endTurn(); // more than are read at a time
  // One turn from before and 600 new ones make 601, at 10 input tokens each 6010.
  expect(database.getSessionTokenUsage(sessionId)).toMatchObject({
    totalInputTokens: 6010,
    messageCount: 601,
  });
});
