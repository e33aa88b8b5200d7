/*
 * Checks how long an agent's process outlives its turn, and which process the next message
 * reaches. Most tests replace the agent with a generator that echoes and records what it was told,
 * so that minutes can pass on a fake clock; each entry of its record is one process started. They
 * then compare that record with the manager's map of live processes. A message that finds its
 * process gone or no longer fitting has to start another one that resumes the same conversation,
 * and no message may be lost or stored twice on the way.
 */
import { randomUUID } from 'node:crypto';
import type { SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import { afterEach, expect, test, vi } from 'vitest';
import { claudeLane } from '../../../../../test/agents/claudeLane';
import { eventually, insertRow } from '../../../../../test/builders';
import type { SdkQuery } from './sdkQuery';

afterEach(() => {
  // The limits and the switch come from the environment, and a value left behind would change the
  // tests that follow.
  vi.unstubAllEnvs();
});

/** Answers every message with its own text. Time stands under the test's control, so no process may be real. */
function echoingAgent() {
  // `resume` is undefined for a process that began a new conversation. The entry is filled while
  // the process lives, so `said` grows with each message.
  const queries: { resume?: string; said: string[] }[] = [];
  const query = ({
    prompt,
    options,
  }: {
    prompt: AsyncIterable<SDKUserMessage>;
    options: { resume?: string };
  }) => {
    const seen = { resume: options.resume, said: [] as string[] };
    // Done on the call and not inside the generator, whose body runs only when somebody reads from
    // it. A process that never gets a message is counted too.
    queries.push(seen);
    // The entry is already in the list, so the first process names its conversation "conversation
    // 1". A resumed one keeps the name it was given.
    const session_id = options.resume ?? `conversation ${queries.length}`;
    return (async function* () {
      // The loop ends when the input is closed, which is how such a process comes to its end.
      for await (const { message, uuid } of prompt) {
        // Only the first process dies of these words, and before it has noted them. The second can
        // therefore take the same message and answer it.
        if (message.content === 'too late' && queries.length === 1) throw new Error('killed');
        seen.said.push(String(message.content));
        yield { type: 'system', subtype: 'init', session_id };
        // The task is reported as started and never as ended, so the process counts as having a
        // server until it is gone.
        if (message.content === 'serve') {
          yield { type: 'system', subtype: 'task_started', task_id: 'server', task_type: 'local_bash' };
        }
        // The result names the message it answers, as a turn ends only with a result that is its
        // own.
        const answer = { result: `re: ${message.content}`, user_message_uuids: [uuid], is_error: false };
        yield { type: 'result', subtype: 'success', session_id, ...answer };
      }
    })();
  };
  return { queries, loadQuery: async () => query as unknown as SdkQuery };
}

const resumed = { isResume: true };

test('a process that nobody speaks to for 15 minutes ends, and its conversation can go on', async () => {
  const { queries, loadQuery } = echoingAgent();
  const lane = await claudeLane(() => 'unused', { loadQuery });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await lane.chat('first');
  // 899 seconds is one short of the 15 minutes. The second message starts the count anew, so
  // another 899 seconds do no harm, and the 2 after that make 901 and end the process.
  await vi.advanceTimersByTimeAsync(899_000);
  await lane.chat('second', resumed);
  await vi.advanceTimersByTimeAsync(899_000);
  expect(lane.manager.isPanelRunning('panel')).toBe(true);
  await vi.advanceTimersByTimeAsync(2_000);
  expect([lane.manager.isPanelRunning('panel'), lane.manager.sdkRuns.size]).toEqual([false, 0]);
  expect(await lane.chat('third', resumed)).toEqual({ resultText: 're: third' });
  // The third message is in a second process, which was told to resume the conversation of the
  // first.
  expect(queries).toEqual([
    { resume: undefined, said: ['first', 'second'] },
    { resume: 'conversation 1', said: ['third'] },
  ]);
  expect(lane.logger.lines.at(-1)).toContain('reason=ttl-expired');
});

test('of too many resting processes the one that has rested longest ends, never a busy one', async () => {
  vi.stubEnv('HALVORAN_WARM_MAX_IDLE', '2');
  const { loadQuery } = echoingAgent();
  const { manager, chat } = await claudeLane(() => 'unused', { loadQuery });
  const resting = () => [...manager.sdkRuns.keys()];
  // With room for two, the third process drives out "0", which has rested longest.
  for (const panelId of ['0', '1', '2']) await chat('hello', { panelId });
  await eventually(resting).toEqual(['1', '2']);
  // Sets the state directly to make "1" look busy, without having to keep a real turn open.
  manager.sdkRuns.get('1')!.tasks.isInTurn = true;
  for (const panelId of ['3', '4']) await chat('hello', { panelId });
  // "1" is no longer counted. The resting ones are "2", "3" and "4", one too many, so "2" goes
  // although "1" is older.
  await eventually(resting).toEqual(['1', '3', '4']);
  expect(manager.sdkRuns.get('1')?.isEnding).toBe(false);
});

test('a process with a server in the background stays, and takes no place from those that rest', async () => {
  vi.stubEnv('HALVORAN_WARM_MAX_IDLE', '1');
  const { loadQuery } = echoingAgent();
  const { manager, chat } = await claudeLane(() => 'unused', { loadQuery });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await chat('serve', { panelId: 'serving' });
  for (const panelId of ['1', '2']) await chat('hello', { panelId });
  await vi.advanceTimersByTimeAsync(1000);
  // With room for one, "1" gives way to "2". If the server's process counted as resting, it would
  // be the oldest and would have gone first.
  expect([...manager.sdkRuns.keys()]).toEqual(['serving', '2']);
  // These 2000 seconds are well over the 15 minutes, which end "2" but not the process with the
  // server.
  await vi.advanceTimersByTimeAsync(2_000_000);
  expect([...manager.sdkRuns.keys()]).toEqual(['serving']);
});

test('a message that meets an ending process reaches the next one', async () => {
  const { queries, loadQuery } = echoingAgent();
  const lane = await claudeLane(() => 'unused', { loadQuery });
  await lane.chat('first');
  // Closes the input behind the manager's back, so that its map still holds a process that takes
  // no more messages.
  lane.manager.sdkRuns.get('panel')!.input!.close();
  expect(await lane.chat('raced', resumed)).toEqual({ resultText: 're: raced' });
  expect(queries[1]).toEqual({ resume: 'conversation 1', said: ['raced'] });
  // One row for each of the two messages: the second attempt must not store "raced" again.
  expect(lane.stored(lane.chatRunId).filter(({ type }) => type === 'user')).toHaveLength(2);
});

test('a message to a process that has just died reaches the next one', async () => {
  const { queries, loadQuery } = echoingAgent();
  const lane = await claudeLane(() => 'unused', { loadQuery });
  await lane.chat('first');
  expect(await lane.chat('too late', resumed)).toEqual({ resultText: 're: too late' });
  expect(queries[1]).toEqual({ resume: 'conversation 1', said: ['too late'] });
  // The death of the first process stays hidden, because the message was saved and there is
  // nothing for the person to do.
  expect(lane.events.error).toEqual([]);
});

test('switched off, no process outlives its turn', async () => {
  const { queries, loadQuery } = echoingAgent();
  const lane = await claudeLane(() => 'unused', { loadQuery });
  // Set after the lane was made, so the switch has to be read when a turn runs and not once at the
  // beginning.
  vi.stubEnv('HALVORAN_DISABLE_WARM_SDK', '1');
  await lane.chat('first');
  expect(lane.manager.sdkRuns.size).toBe(0);
  await lane.chat('second', resumed);
  expect(queries.map(({ said }) => said)).toEqual([['first'], ['second']]);
});

test('a run goes on in the same process as long as the same agents work for it', async () => {
  const { queries, loadQuery } = echoingAgent();
  const lane = await claudeLane(() => 'unused', { loadQuery });
  const runId = lane.addRun();
  await lane.run(runId, 'first');
  await lane.run(runId, 'second', { resumeSessionId: 'conversation 1' });
  // The second turn names the conversation to resume, but the process that is there already has
  // it, so no other is started.
  expect(queries).toHaveLength(1);
  // Changes an agent of the project between two turns. The running process was started with the
  // old set, so the third message needs a new one.
  insertRow(lane.db, 'agent_overrides', {
    id: 'override',
    project_id: lane.project.id,
    agent_key: 'implement',
    base_agent_key: 'implement',
    name: 'implement',
    description: 'Writes code.',
    system_prompt: 'Write it once more.',
    tools_json: '[]',
  });
  await lane.run(runId, 'third', { resumeSessionId: 'conversation 1' });
  expect(queries.map(({ said }) => said)).toEqual([['first', 'second'], ['third']]);
  expect(lane.logger.lines.at(-1)).toContain('reason=fingerprint:effectiveAgents');
});

test('what is typed during a turn follows it as one message', async () => {
  const { loadQuery } = echoingAgent();
  const lane = await claudeLane(() => 'unused', { loadQuery });
  const { manager } = lane;
  const delivered: string[] = [];
  const turn = lane.chat('first');
  // Of the four inputs two remain: "one" without its spaces and "two". The blank one is not taken
  // up, and "taken back" is removed by its id, which works only once.
  manager.enqueuePanelInput('panel', 'a', ' one ');
  manager.enqueuePanelInput('panel', 'b', '  ');
  manager.enqueuePanelInput('panel', 'c', 'taken back');
  manager.enqueuePanelInput('panel', 'd', 'two');
  expect([manager.dequeuePanelInput('panel', 'c'), manager.dequeuePanelInput('panel', 'c')]).toEqual([
    true,
    false,
  ]);
  // Nothing leaves the queue here, as the turn is still under way and nobody is there yet to
  // deliver.
  manager.flushPanelInputQueueIfIdle('panel');
  expect(manager.listPanelInputQueue('panel')).toEqual([
    { id: 'a', text: 'one' },
    { id: 'd', text: 'two' },
  ]);
  manager.setPanelInputDeliverer((panelId, text) => {
    delivered.push(text);
    return manager.continuePanel(panelId, lane.session.id, lane.session.worktree_path, text, []);
  });
  await turn;
  // The second exit is that of the turn made from the queue. Waiting for it makes sure that the
  // panel is idle before the next input.
  await eventually(() => lane.events.exit).toHaveLength(2);
  manager.enqueuePanelInput('panel', 'e', 'just after');
  manager.flushPanelInputQueueIfIdle('panel');
  await eventually(() => lane.events.exit).toHaveLength(3);
  // Both waiting inputs went out as one message with a blank line between them. The map is empty
  // because a queue with nothing in it is removed.
  expect([delivered, manager.panelInputQueues.size]).toEqual([['one\n\ntwo', 'just after'], 0]);
});

test('an agent that was started ahead takes the message, unless something has changed meanwhile', async () => {
  const { queries, loadQuery } = echoingAgent();
  const lane = await claudeLane(() => 'unused', { loadQuery });
  const chat = { panelId: 'panel', sessionId: lane.session.id, worktreePath: lane.session.worktree_path };
  await lane.manager.prepareChat(chat);
  expect([queries.length, lane.manager.hasTurnInFlightForPanel('panel')]).toEqual([1, false]);
  // The history has to go in with the message, since the process was started before there was any.
  // The `s` flag lets the pattern reach across line breaks.
  expect(await lane.chat('first', { history: ['user: earlier'] })).toEqual({
    resultText: expect.stringMatching(/user: earlier.*first$/s),
  });
  expect(queries).toHaveLength(1);

  await lane.manager.killProcess('panel');
  // Deliberately not awaited, so that the message meets an agent still being started. The two must
  // share one process, which makes 2 in all and not 3.
  const preparing = lane.manager.prepareChat(chat);
  expect(await lane.chat('at once', resumed)).toEqual({ resultText: 're: at once' });
  await preparing;
  expect(queries).toHaveLength(2);

  const ending = lane.manager.killProcess('panel');
  await lane.manager.prepareChat(chat); // somebody has stopped the agent, and types already
  await ending;
  lane.config.systemPromptAppend = 'Be brief.';
  await lane.chat('changed', resumed);
  // The third process was started ahead with the old prompt and never got a message; the fourth
  // has the new prompt and took it.
  expect(queries.slice(2).map(({ said }) => said)).toEqual([[], ['changed']]);
});

test('an agent that was started ahead ends when no message comes', async () => {
  const { queries, loadQuery } = echoingAgent();
  const lane = await claudeLane(() => 'unused', { loadQuery });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const chat = { panelId: 'panel', sessionId: lane.session.id, worktreePath: lane.session.worktree_path };
  await lane.manager.prepareChat(chat);
  // The limit lies between 119 and 121 seconds. Preparing again starts the count anew and keeps
  // the same process, so it is still there after 238 seconds in all and gone 2 seconds later.
  await vi.advanceTimersByTimeAsync(119_000);
  await lane.manager.prepareChat(chat); // the person is still typing
  await vi.advanceTimersByTimeAsync(119_000);
  expect(lane.manager.sdkRuns.size).toBe(1);
  await vi.advanceTimersByTimeAsync(2_000);
  expect([lane.manager.sdkRuns.size, lane.manager.isPanelRunning('panel')]).toEqual([0, false]);
  // Exit and output belong to turns, and there was none, so such a process comes and goes without
  // an event.
  expect([queries.length, lane.events.exit, lane.events.output]).toEqual([1, [], []]);
});

test('what is wrong with an agent that was started ahead shows in no chat before its message', async () => {
  const lane = await claudeLane(() => 'I begin anew.');
  const { manager, events, session } = lane;
  // An id of which the agent knows nothing, so the process started ahead fails when it tries to
  // resume. This needs the lane's own agent, as the echoing one accepts any id.
  lane.conversations.set('panel', randomUUID()); // the agent keeps none for ever
  await manager.prepareChat({
    panelId: 'panel',
    sessionId: session.id,
    worktreePath: session.worktree_path,
  });
  await eventually(() => manager.sdkRuns.size).toBe(0);
  expect([events.output, lane.stored(lane.chatRunId)]).toEqual([[], []]);
  // The message must not run into the same failure: it gets an answer in a new conversation, even
  // though it asked to resume.
  expect(await lane.chat('hello', resumed)).toEqual({ resultText: 'I begin anew.' });
});
