/*
 * Checks how the tokens of Codex threads are counted, both while a process speaks and afterwards
 * from its stored notifications. Small builders make the notifications, and process() sets up a
 * database with one run, a recording logger and a start function whose every call stands for one
 * Codex process. Tests of live counting bind a turn with begin, feed notifications through hear,
 * and check what has reached the accumulator or the database. The last test stores notifications
 * itself and replays them twice.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { insertRow, insertRun, recordingLogger } from '../../../../../test/builders';
import { backlog } from '../../../../../test/builders/backlog';
import { replayCodexRunUsage } from './codexUsageReplay';
import { CodexUsageRowWriter } from './codexUsageRows';
import {
  CodexProcessUsageTracker,
  type CodexUsageTrackerOptions,
  createCodexUsageOwner,
} from './codexUsageTracker';

/** Each field differs, and sums of several tell which ones they hold. */
const usage = (unit: number) => ({
  totalTokens: 13 * unit,
  inputTokens: 10 * unit,
  cachedInputTokens: 4 * unit,
  cacheWriteInputTokens: unit,
  outputTokens: 3 * unit,
  reasoningOutputTokens: unit,
});
/**
 * The units lie a factor of 100 apart, so a sum shows which requests are in it and how often:
 * 10,001 units are A and C once each, while 2 units would be A counted twice.
 */
const [A, B, C] = [usage(1), usage(100), usage(10_000)];
/**
 * Of 10 input tokens per unit, 4 were read from the cache and 1 was written to it, which leaves 5.
 * So inputOf(1, 100) is 505.
 */
const inputOf = (...units: number[]) => 5 * units.reduce((sum, unit) => sum + unit, 0);

/**
 * Gives every built response an id of its own. To repeat a response, a test must pass the same
 * object again; a second call with equal arguments counts as another request.
 */
let responses = 0;
const response = (threadId: string, used: object | null, turnId = 'turn') => ({
  method: 'rawResponse/completed',
  params: { threadId, turnId, responseId: `response ${++responses}`, usage: used },
});
/**
 * `total` is a number of units for the whole thread so far, whereas `last` is the usage of the
 * latest request alone.
 */
const update = (threadId: string, total: number, last: object, turnId = 'turn') => ({
  method: 'thread/tokenUsage/updated',
  params: { threadId, turnId, tokenUsage: { total: usage(total), last, modelContextWindow: null } },
});
const spawn = (senderThreadId: string, child: string, model: string | null = null) => ({
  method: 'item/completed',
  params: {
    threadId: senderThreadId,
    turnId: 'turn',
    item: {
      type: 'collabAgentToolCall',
      tool: 'spawnAgent',
      senderThreadId,
      receiverThreadIds: [child],
      model,
    },
  },
});
const turn = (event: 'started' | 'completed', threadId: string, id = 'turn') => ({
  method: `turn/${event}`,
  params: { threadId, turn: { id } },
});

function process(options: Partial<CodexUsageTrackerOptions> = {}) {
  const { db } = backlog();
  const logger = recordingLogger();
  const runId = insertRun(db, { id: 'run' });
  // Each call makes a new writer and tracker over the same database, so a second call acts as a
  // later process that finds the rows of the first but shares none of its memory.
  const start = (isResumed = false) => {
    const writer = new CodexUsageRowWriter(db, logger);
    const tracker = new CodexProcessUsageTracker({ runId, writer, logger, ...options });
    tracker.setRootThread('root', isResumed);
    const begin = (invocationId: string) => {
      const owner = createCodexUsageOwner({ invocationId, runId, model: 'gpt', rootThreadId: 'root' });
      tracker.bindOwner(owner);
      return owner;
    };
    const hear = (...notifications: { method: string; params: unknown }[]) => {
      for (const notification of notifications) tracker.observe(notification);
    };
    return { tracker, hear, begin };
  };
  /** By key, the model and the input that no cache has served. */
  const rows = () => {
    const stored = db
      .prepare<[], { key: string; payload: string }>(
        "SELECT dedup_key AS key, payload_json AS payload FROM raw_events WHERE event_type = 'subagent_usage' ORDER BY id",
      )
      .all();
    return Object.fromEntries(
      stored.map(({ key, payload }) => {
        const { model, usage: used } = JSON.parse(payload).message;
        return [key, [model, used.input_tokens]];
      }),
    );
  };
  return { db, logger, runId, start, rows };
}

// Only timeouts are faked: a drain can time out just when a test advances the clock, while `new
// Date()` still gives the real time, which the replay takes as its upper bound.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));

test('each request counts once, though Codex tells of it twice or leaves out its response', () => {
  const { start, rows, logger } = process();
  const { tracker, hear, begin } = start();
  const owner = begin('one');
  // The second update repeats the first and must not count as a further request. That leaves three
  // requests, A, B and C, waiting for their responses.
  hear(update('root', 1, A), update('root', 1, A), update('root', 101, B), update('root', 102, C));
  const first = response('root', A);
  // A is answered twice under one id and counts once. The response without usage adds nothing, so
  // B stays unanswered and is missing from the snapshot: 5 + 50,000 input tokens.
  hear(first, first, response('root', C), response('root', null));
  expect(owner.accumulator.rootSnapshot()).toEqual({
    input_tokens: inputOf(1, 10_000),
    output_tokens: 30_003,
    cache_read_input_tokens: 40_004,
    cache_creation_input_tokens: 10_001,
    reasoning_output_tokens: 10_001,
  });
  tracker.sealRoot(owner);
  expect(rows()).toEqual({});
  // Only now is it certain that no response for B will come, so its 500 input tokens go into a row
  // of the run instead of the turn.
  tracker.settle();
  expect(rows()).toEqual({ 'codex-usage-topup:run:root': ['gpt', inputOf(100)] });
  expect(logger.lines.join()).toContain('response_usage_missing');
});

test('agents that were sent off count for the turn that began it, until it has waited long enough', async () => {
  const onLateRows = vi.fn();
  const { start, rows, logger } = process({ drainTimeoutMs: 1000, onLateRows });
  const { tracker, hear, begin } = start();
  const owner = begin('one');
  // The child's response comes before anyone has said who sent it off. It is buffered, and the
  // spawn that follows hands it to turn one. The grandchild is given no model and takes that of
  // its parent.
  hear(response('child', A), spawn('root', 'child', 'gpt-child'), spawn('child', 'grandchild'));
  hear(response('grandchild', A), turn('completed', 'grandchild'));
  const drained = tracker.drain(owner);
  // A new active turn does not take over agents that are already registered: the child keeps its
  // owner, so B is still added to turn one.
  begin('two');
  hear(response('child', B));
  expect(rows()).toEqual({
    'codex-subagent:one:child': ['gpt-child', inputOf(1, 100)],
    'codex-subagent:one:grandchild': ['gpt-child', inputOf(1)],
  });
  expect(tracker.isDraining(owner)).toBe(true);
  vi.advanceTimersByTime(1000);
  await drained;
  expect(logger.lines.join()).toContain('drain timed out after 1000ms for invocation one');
  // Turn one is sealed, so the child's usage now goes to the run. The stranger is merely buffered,
  // because turn two is still open and might yet turn out to have sent it off.
  hear(response('child', C), response('child', A), response('stranger', A));
  expect(onLateRows).not.toHaveBeenCalled();
  tracker.settle();
  hear(response('child', A));
  // The last response came after settle and is ignored, otherwise the child would stand at 10,002
  // units. The grandchild's row is still there too, which toMatchObject allows.
  expect(rows()).toMatchObject({
    'codex-subagent:one:child': ['gpt-child', inputOf(1, 100)],
    'codex-unattributed:run:child': ['gpt-child', inputOf(10_000, 1)],
    'codex-unattributed:run:stranger': ['gpt', inputOf(1)],
  });
  expect(onLateRows).toHaveBeenCalledOnce();
});

test.each([
  ['the one that was asked for', '{"model":"gpt-mini","agent_type":"reviewer"}', ['gpt-mini', false]],
  ['that of the role', '{"agent_type":"reviewer"}', ['gpt-reviews', false]],
  ['that of the sender', '{"agent_type":"helper","model":""}', ['gpt', false]],
  ['a guess for an unknown role', '{"agent_type":"stranger"}', ['gpt', true]],
  ['a guess for a call that cannot be read', '["reviewer"]', ['gpt', true]],
])('the model of an agent is %s', (_, given, expected) => {
  // A role bound to null may use any model, so its agent takes the sender's and this is no guess.
  // A role that is absent here says nothing, so the same model is marked as inferred.
  const { start, db } = process({ roleModels: { reviewer: 'gpt-reviews', helper: null } });
  const { hear, begin } = start();
  begin('one');
  const item = { type: 'function_call', name: 'spawn_agent', call_id: 'call', arguments: given };
  const activity = { type: 'subAgentActivity', id: 'call', kind: 'started', agentThreadId: 'child' };
  const ofTurn = { threadId: 'root', turnId: 'turn' };
  // The call has to be heard before the activity, which carries no model and finds the call by the
  // shared id "call".
  hear({ method: 'rawResponseItem/completed', params: { ...ofTurn, item } });
  hear({ method: 'item/completed', params: { ...ofTurn, item: activity } }, response('child', A));
  const stored = JSON.parse(String(db.prepare('SELECT payload_json FROM raw_events').pluck().get()));
  expect([stored.message.model, stored.model_inferred]).toEqual(expected);
});

test('a turn is drained once its agents are done and have told what they used', async () => {
  const { start, rows } = process();
  const { tracker, hear, begin } = start();
  const owner = begin('one');
  hear(spawn('root', 'child'), update('child', 1, A), turn('completed', 'child'));
  // The child is done, but its update has announced a request whose response is still due, so the
  // drain must wait. As the clock stands still, only that response can end it.
  const drained = tracker.drain(owner);
  expect(tracker.isDraining(owner)).toBe(true);
  hear(response('child', A));
  await drained;
  expect(rows()).toEqual({ 'codex-subagent:one:child': ['gpt', inputOf(1)] });
});

test('a stopped turn leaves what it has used, and a later process adds to what belongs to the run', () => {
  const { start, rows } = process();
  const first = start();
  const owner = first.begin('one');
  first.hear(response('root', A), response('stranger', A));
  first.tracker.recordInterruptedRoot(owner);
  first.tracker.settle();
  const second = start();
  second.begin('two');
  // The new writer reads the stored 5 tokens once and adds its own growing total to them: first 5
  // + 500, then 5 + 50,500. Reading the row anew for the second write would count B twice.
  second.hear(response('stranger', B), response('stranger', C));
  second.tracker.settle();
  expect(rows()).toEqual({
    'codex-root-interrupted:one:root': ['gpt', inputOf(1)],
    'codex-unattributed:run:stranger': ['gpt', inputOf(1, 100, 10_000)],
  });
});

test('a process that goes on with a conversation counts what its threads have used', async () => {
  const { start, rows } = process();
  const { tracker, hear, begin } = start(true);
  // Tells of a turn that this process has not seen begin, so it is left out; an earlier process
  // has dealt with it.
  hear(update('root', 1, A, 'earlier turn'));
  const owner = begin('one');
  hear(turn('started', 'root'), spawn('root', 'child'), turn('started', 'child', 'its own'));
  // In a resumed conversation the updates themselves are counted. The repeated one for the root is
  // dropped, and the child's counts because its turn was seen to start.
  hear(update('root', 101, B), update('root', 101, B), update('child', 1, A, 'its own'));
  expect(owner.accumulator.rootSnapshot()?.input_tokens).toBe(inputOf(100));
  hear(turn('completed', 'child', 'its own'));
  await tracker.drain(owner);
  tracker.settle();
  expect(rows()).toEqual({ 'codex-subagent:one:child': ['gpt', inputOf(1)] });
});

test('runs from before the counting are counted by what was stored of them, as often as one likes', () => {
  const { db, rows, runId } = process();
  const invocation = {
    run_id: runId,
    agent_provider: 'codex',
    agent_runtime: 'codex-sdk',
    external_session_id: 'root',
    model: 'gpt',
  };
  insertRow(db, 'agent_invocations', { agent_invocation_id: 'one', ...invocation });
  const store = (notification: object, created_at = '2026-01-01T00:00:00.000Z') =>
    insertRow(db, 'raw_events', {
      run_id: runId,
      event_type: 'codex_app_server_notification',
      payload_json: JSON.stringify(notification),
      created_at,
    });
  // An agent without any response gets no row, neither here nor in the replays below, and updates
  // are not replayed at all.
  store(spawn('root', 'never heard of'));
  store(update('child', 1, A));
  expect(replayCodexRunUsage(db, runId)).toEqual({ hasResponses: false, rowsWritten: 0 });
  const of = (threadId: string, used: object) => store(response(threadId, used));
  // Stored ahead of the spawn on purpose: the replay reads all spawns before it joins usage to
  // them, so this order must not lose A.
  of('child', A);
  store(spawn('root', 'child'));
  store(spawn('child', 'grandchild', 'gpt-mini'));
  of('root', C);
  of('child', B);
  of('grandchild', A);
  store(response('child', C), '2099-01-01T00:00:00.000Z'); // which is being counted as it comes
  const counted = {
    'codex-subagent-run:run:root:turn:child': ['gpt', inputOf(1, 100)],
    'codex-subagent-run:run:root:turn:grandchild': ['gpt-mini', inputOf(1)],
  };
  for (let time = 0; time < 2; time += 1) {
    // The second pass again reports 2, since rowsWritten counts the rows handed to the database
    // and not the new ones.
    expect(replayCodexRunUsage(db, runId)).toEqual({ hasResponses: true, rowsWritten: 2 });
    expect(rows()).toEqual(counted);
  }
});
