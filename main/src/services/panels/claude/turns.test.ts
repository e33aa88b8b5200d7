/*
 * Takes messages through whole turns and checks what comes out of them: what is stored, what is
 * shown and what is left running. Each test opens a lane with a function that plays the model,
 * which looks at a request and returns text, tool calls or an error. A chat or a run then resolves
 * with its answer, and a chat whose turn failed or was stopped midway gives undefined. Afterwards
 * the tests compare the requests the model received, the stored rows, the emitted events and the
 * manager's maps. Since the model decides by what a request contains, the order of its conditions
 * shapes the course of a test.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { claudeLane } from '../../../../../test/agents/claudeLane';
import { eventually, recordingLogger, temporaryFolder } from '../../../../../test/builders';
import { answersToolCall, type ScriptedBlock } from '../../../../../test/model/scriptedModel';
import { ModelAvailabilityService } from '../../modelAvailabilityService';
import { SdkSessionTerminalError } from './claudeCodeManager';
import type { SdkQuery } from './sdkQuery';

/**
 * `more` is spread last, so it can replace the description "work" as well as add
 * `run_in_background`. The description matters where a test lists background commands, because
 * they are listed by it.
 */
const bash = (command: string, more = {}): ScriptedBlock[] => [
  { type: 'tool', name: 'Bash', input: { command, description: 'work', ...more } },
];

test('a chat goes on in one process until something about it changes', async () => {
  let answers = 0;
  const lane = await claudeLane(() => `answer ${++answers}`);
  lane.config.systemPromptAppend = 'Be brief.';
  expect(await lane.chat('first')).toEqual({ resultText: 'answer 1' });
  expect(lane.manager.isPanelRunning('panel')).toBe(true);
  expect(lane.manager.hasTurnInFlightForSession(lane.session.id)).toBe(false);
  expect(await lane.chat('second', { isResume: true })).toEqual({ resultText: 'answer 2' });
  // Changed between two turns, while the process of the first two is still there. A running
  // process keeps the prompt it was started with, so the third message needs another one.
  lane.config.systemPromptAppend = 'Be kind.';
  expect(await lane.chat('third', { isResume: true })).toEqual({ resultText: 'answer 3' });

  const stored = lane.stored(lane.chatRunId);
  const said = stored.filter(({ type }) => type === 'user').map(({ payload }) => payload);
  expect(said.map(({ message }) => message.content[0].text)).toEqual(['first', 'second', 'third']);
  // Only the rows of results are used below to tell processes apart; the rows of what the user
  // said must not carry the mark.
  expect(said.some((echo) => 'halvoran_process_instance_id' in echo)).toBe(false);
  const processes = stored
    .filter(({ type }) => type === 'result')
    .map(({ payload }) => payload.halvoran_process_instance_id);
  // Three results come from two processes: the first two share an id, and the set has size 2 only
  // if the third brings another.
  expect([processes[0] === processes[1], new Set(processes).size]).toEqual([true, 2]);
  expect(stored.some(({ type }) => type === 'stream_event' || type === 'unknown')).toBe(false);

  // Both events belong to turns and not to processes. There are three of each here, although the
  // second turn started no process.
  expect(lane.events.spawned).toHaveLength(3);
  expect(lane.events.exit?.map(({ exitCode }) => exitCode)).toEqual([0, 0, 0]);
  expect(
    lane.events.output?.filter(({ data }) => (data as { type: string }).type === 'session_info'),
  ).toHaveLength(3);
  // One timing line is written for each turn, so index 1 is the second message and index 2 the
  // third. The cold one also names the part of the fingerprint that differed.
  const timings = lane.logger.lines.filter((line) => line.includes('[Timing]'));
  expect(timings[1]).toContain('path=warm');
  expect(timings[2]).toMatch(/path=cold .* reason=fingerprint:systemPrompt$/);

  const { system, messages } = lane.model.requests[2]?.body ?? {};
  expect(JSON.stringify(system)).toContain('Be brief.');
  expect(JSON.stringify(messages)).toContain('answer 1');
  const [run] = lane.db
    .prepare('SELECT claude_session_id AS id FROM workflow_runs WHERE id = ?')
    .all(lane.chatRunId);
  expect(run).toEqual({ id: stored.find(({ type }) => type === 'system')?.payload.session_id });
});

test('another model and effort reach the process that is there, and what it does in the background goes on', async () => {
  // The first message leads to a tool call and the answer to its result is plain text. Once "now
  // cheaper" stands in the conversation no further command is started, so the one listed at the
  // end can only be that of the first turn.
  const lane = await claudeLane((request) =>
    !answersToolCall(request) && !JSON.stringify(request.body.messages).includes('now cheaper')
      ? bash('sleep 60', { run_in_background: true, description: 'Serve the page' })
      : 'done',
  );
  // Nobody in the test answers a question about permission, so the scripted command has to run
  // without one.
  lane.db.prepare("UPDATE sessions SET permission_mode = 'ignore'").run();
  await lane.chat('open the shop', { model: 'opus' });
  const chosen = { isResume: true, model: 'sonnet', reasoningEffort: 'low' };
  expect(await lane.chat('now cheaper', chosen)).toEqual({ resultText: 'done' });
  const { model, output_config } = lane.model.requests.at(-1)?.body ?? {};
  expect([model, output_config]).toEqual([expect.stringContaining('sonnet'), { effort: 'low' }]);
  // The command is a child of the first process and would be gone from the list if the new model
  // or effort had led to a restart.
  expect(lane.manager.listBackgroundCommands(lane.session.id)).toEqual(['Serve the page']);
});

test('what a workflow run is told of a failure is what the agent said, and its process is gone', async () => {
  // Every request fails, so the run has no answer to fall back on and must reject.
  const lane = await claudeLane(() => ({
    error: { status: 400, type: 'invalid_request_error', message: 'the credit is used up' },
  }));
  const runId = lane.addRun();
  const failure = await lane.run(runId, 'go').catch((error) => error);
  expect(failure).toBeInstanceOf(SdkSessionTerminalError);
  expect(failure.message).toContain('the credit is used up');
  // A failed run has to leave all three maps. An entry that stayed behind would make the run look
  // alive to whoever asks by its id.
  expect([
    lane.manager.sdkRuns.size,
    lane.manager.processes.size,
    lane.manager.spawnKeysByRunId.size,
  ]).toEqual([0, 0, 0]);
  // A run has no panel of its own here; its run id stands in the place of the panel id.
  expect(lane.events.exit).toMatchObject([{ panelId: runId, exitCode: 1 }]);
});

test('a chat shows its failure and goes on with the same conversation', async () => {
  const error = { status: 400, type: 'invalid_request_error', message: 'no' };
  const lane = await claudeLane(({ body }) => {
    // Only the last message counts. The failed "second" may stay further back in the conversation,
    // and looking at all of it would make the third turn fail too.
    const last = JSON.stringify(body.messages?.at(-1));
    // Asked before "second", so that a last message that holds both words still gets an answer.
    if (last.includes('third')) return 'answer to third';
    return last.includes('second') ? { error } : 'answer to first';
  });
  await lane.chat('first');
  // Unlike a run, a chat does not reject when the agent gives up: it resolves with undefined and
  // tells of the failure in an error event.
  expect(await lane.chat('second', { isResume: true })).toBeUndefined();
  expect(lane.events.error).toMatchObject([{ panelId: 'panel', error: expect.stringContaining('no') }]);
  expect(lane.manager.sdkRuns.size).toBe(0);
  expect(await lane.chat('third', { isResume: true })).toEqual({ resultText: 'answer to third' });
  // The process was gone after the failure, so the first answer can be in this request only
  // because the new process took up the old conversation.
  expect(JSON.stringify(lane.model.requests.at(-1)?.body.messages)).toContain('answer to first');
});

test('what an agent was writing when it was killed stays in the chat', async () => {
  // Builds the partial messages that an agent streams while it writes. The two blocks below differ
  // in one thing: the first is followed by its finished message, the second is cut off by the
  // throw.
  const piece = (event: object) => ({ type: 'stream_event', event, parent_tool_use_id: null });
  const write = (text: string) => piece({ type: 'content_block_delta', delta: { type: 'text_delta', text } });
  const answer = { role: 'assistant', id: 'one', content: [{ type: 'text', text: 'It is dry.' }] };
  // Stands in for the agent itself, because the moment of its death has to fall between two pieces
  // of text. The scripted model is not asked at all.
  const query = async function* () {
    yield piece({ type: 'content_block_start' });
    yield write('It is dry.');
    yield { type: 'assistant', message: answer, parent_tool_use_id: null };
    yield piece({ type: 'content_block_start' });
    yield write('I water ');
    yield write('the');
    throw new Error('killed');
  };
  const lane = await claudeLane(() => 'unused', { loadQuery: async () => query as unknown as SdkQuery });
  await lane.chat('How is the tea?');
  const said = lane.stored(lane.chatRunId).filter(({ type }) => type === 'assistant');
  expect(said.map(({ payload }) => payload.message.content[0].text)).toEqual(['It is dry.', 'I water the']);
});

test('a chat tells that the model does not answer, and keeps nothing of it', async () => {
  let isUp = false;
  const lane = await claudeLane(() => {
    if (isUp) return 'Here I am.';
    // Set before the error is returned, so exactly the first request fails and the agent's own
    // second try succeeds.
    isUp = true;
    return { error: { status: 500, type: 'api_error', message: 'down' } };
  });
  expect(await lane.chat('Hello?')).toEqual({ resultText: 'Here I am.' });
  // The retry is looked for among the live events and then in the stored rows, since it is to be
  // seen while it lasts but must not come back when the chat is loaded again.
  expect(lane.events.output).toContainEqual(
    expect.objectContaining({ data: expect.objectContaining({ subtype: 'api_retry' }) }),
  );
  expect(JSON.stringify(lane.stored(lane.chatRunId))).not.toContain('api_retry');
});

test('a model that was withdrawn is replaced within the turn, and from then on before it', async () => {
  // The service has to exist before the first turn, which records in it that the model is gone.
  // The test then asks the same instance.
  const models = ModelAvailabilityService.initialize({ logger: recordingLogger() });
  const lane = await claudeLane(({ body }) =>
    body.model === 'claude-fable-5-2'
      ? { error: { status: 404, type: 'not_found_error', message: 'model: claude-fable-5-2' } }
      : 'done',
  );
  expect(await lane.chat('first', { model: 'fable' })).toEqual({ resultText: 'done' });
  expect(models.isUsable('claude-fable-5-2')).toBe(false);
  expect(await lane.chat('second', { model: 'fable', isResume: true })).toEqual({ resultText: 'done' });
  const tried = lane.model.requests.map(({ body }) => body.model); // the agent itself tries more than once
  // Cuts off everything up to the last try with the withdrawn model. Two requests remain: the one
  // that rescued the first turn and the one of the second turn. A third name in the list would
  // mean that the second turn had tried the withdrawn model again.
  expect(tried.slice(tried.lastIndexOf('claude-fable-5-2') + 1)).toEqual([
    'claude-opus-5-5',
    'claude-opus-5-5',
  ]);
  const stored = lane.stored(lane.chatRunId);
  // Two messages give two rows, though the first was put to two models. The failed try must leave
  // neither a second copy of the message nor an error result.
  expect(stored.filter(({ type }) => type === 'user')).toHaveLength(2);
  expect(stored.filter(({ payload }) => payload.is_error)).toEqual([]);
  expect(lane.logger.lines.filter((line) => line.includes('[Timing]'))[1]).toContain('path=warm');
});

test("a run's turn lasts until its background work is done, a foreground agent does not hold it up", async () => {
  const lane = await claudeLane((request) => {
    const conversation = JSON.stringify(request.body.messages);
    // Recognizes the request of the agent that was sent off: it knows only its own prompt. The
    // conversation of the agent that sent it holds "LOOK AROUND" too, in the tool call, but also
    // "go ahead".
    if (conversation.includes('LOOK AROUND') && !conversation.includes('go ahead')) return 'seen';
    const last = JSON.stringify(request.body.messages?.at(-1));
    // Has to come before the question about tool results. The notice that the background command
    // has ended is what leads to the second answer, the one the run is to return.
    if (last.includes('task-notification')) return 'walk finished';
    if (answersToolCall(request)) return 'waiting for it';
    return conversation.includes('in front')
      ? [{ type: 'tool', name: 'Agent', input: { ...look, run_in_background: false } }]
      : bash('sleep 0.5', { run_in_background: true });
  });
  // The function above uses this before it is declared, which works because the model is first
  // asked during the run below.
  const look = { description: 'look', prompt: 'LOOK AROUND', subagent_type: 'general-purpose' };
  const runId = lane.addRun();
  const unasked = { laneEnv: {} };
  lane.db.prepare("UPDATE sessions SET permission_mode = 'ignore'").run();
  // The agent says "waiting for it" first, and a result comes with that. The turn is held open
  // until the command has ended and the agent has spoken of it, so the later text is returned.
  expect(await lane.run(runId, 'go ahead', unasked)).toEqual({ resultText: 'walk finished' });

  // Time stands still, so a grace for a continuation that nobody owes would never end.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  expect(await lane.run(lane.addRun(), 'go ahead, in front')).toEqual({ resultText: 'waiting for it' });
});

test('a run does not wait for ever for a server that its agent has left running', async () => {
  const lane = await claudeLane((request) => {
    if (JSON.stringify(request.body.messages?.at(-1)).includes('task-notification')) return 'it was stopped';
    return answersToolCall(request)
      ? 'the shop is open'
      : bash('sleep 300', { run_in_background: true, description: 'Serve the shop' });
  });
  lane.db.prepare("UPDATE sessions SET permission_mode = 'ignore'").run();
  // Only these two functions are replaced, so that ten minutes can pass at once while the agent's
  // process and its input and output go on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const runId = lane.addRun();
  const turn = lane.run(runId, 'open the shop');
  // The clock may move only after the first result, as the wait for background work begins there.
  await eventually(() => lane.stored(runId).at(-1)?.type).toBe('result');
  // This is 594 seconds, and the next step makes it 604. The server is still there after the first
  // and gone after the second, so the limit lies between them.
  await vi.advanceTimersByTimeAsync(9.9 * 60_000);
  expect(lane.manager.listBackgroundCommands(runId)).toEqual(['Serve the shop']);
  await vi.advanceTimersByTimeAsync(10_000);
  await eventually(() => lane.manager.listBackgroundCommands(runId)).toEqual([]);
  await vi.advanceTimersByTimeAsync(10_000);
  // The turn returns what the agent said before the wait, not "it was stopped", which it may say
  // when it hears of the end of its server.
  expect(await turn).toEqual({ resultText: 'the shop is open' });
  expect(JSON.stringify(lane.stored(runId))).toContain('was stopped: Serve the shop');
});

test('a session is at work as long as an agent that its chat has sent off, but not for a server', async () => {
  const look = { description: 'look', prompt: 'LOOK AROUND', subagent_type: 'general-purpose' };
  const lane = await claudeLane((request) => {
    const conversation = JSON.stringify(request.body.messages);
    // The agent that was sent off answers a second late. In that second the chat's turn is over
    // while the session is still at work, which is what the test has to catch.
    if (conversation.includes('LOOK AROUND') && !conversation.includes('send somebody')) {
      return { blocks: [{ type: 'text', text: 'seen' }], delayMs: 1000 };
    }
    if (JSON.stringify(request.body.messages?.at(-1)).includes('task-notification')) return 'it is done';
    if (answersToolCall(request)) return 'on its way';
    return conversation.includes('open the shop')
      ? bash('sleep 60', { run_in_background: true, description: 'Serve the page' })
      : [{ type: 'tool', name: 'Agent', input: { ...look, run_in_background: true } }];
  });
  lane.db.prepare("UPDATE sessions SET permission_mode = 'ignore'").run();
  const { manager, session, events } = lane;
  const isAtWork = () => manager.hasTurnInFlightForSession(session.id);
  const order: unknown[] = [];
  manager.on('background-work', (event) => order.push(event.isAtWork));
  // The exit event marks the end of a chat's turn, so its place in the list shows whether the
  // background work began before the answer and ended after it.
  manager.on('exit', () => order.push('answered'));

  expect(await lane.chat('send somebody')).toEqual({ resultText: 'on its way' });
  // The two questions differ: the session counts the agent that was sent off, the panel only a
  // turn of the chat itself.
  expect([isAtWork(), manager.hasTurnInFlightForPanel('panel')]).toEqual([true, false]);
  await eventually(() => order).toEqual([true, 'answered', false]);
  expect(isAtWork()).toBe(false);
  // What the agent says by itself afterwards is shown as a result, but adds no second "answered"
  // to the list.
  expect(events.output?.at(-1)?.data).toMatchObject({ type: 'result', result: 'it is done' });

  await lane.chat('open the shop', { isResume: true });
  expect([isAtWork(), manager.listBackgroundCommands(session.id)]).toEqual([false, ['Serve the page']]);
  // The server adds only the answer of its turn. A background command changes nothing about
  // whether the session is at work.
  expect(order).toEqual([true, 'answered', false, 'answered']);
});

// Own work given as text ends the agent's turn after 600 ms, so the message gets a turn of its
// own. Own work given as a command keeps that turn open, and the message joins it when the command
// is done.
test.each([
  ['between two of its own turns', 'working', 'answer to you'],
  ['and takes it into the turn it has begun by itself', bash('sleep 0.6'), 'answer to you'],
])('a message reaches a chat whose agent is busy by itself, %s', async (_, ownWork, expected) => {
  const lane = await claudeLane(async (request) => {
    const last = JSON.stringify(request.body.messages?.at(-1));
    // Asked first, because in the second case the message can arrive together with the result of
    // the command, and the later conditions would match that request as well.
    if (last.includes('hello again')) return expected;
    if (last.includes('task-notification'))
      return typeof ownWork === 'string'
        ? { blocks: [{ type: 'text', text: ownWork }], delayMs: 600 }
        : ownWork;
    return answersToolCall(request) ? 'started' : bash('sleep 0.3', { run_in_background: true });
  });
  lane.db.prepare("UPDATE sessions SET permission_mode = 'ignore'").run();
  expect(await lane.chat('begin')).toEqual({ resultText: 'started' });
  // The three requests are the message, the result of the command, and the notice that it has
  // ended. Without this wait the message could arrive before the agent has begun by itself.
  await eventually(() => lane.model.requests).toHaveLength(3); // its own turn is under way
  expect(await lane.chat('hello again', { isResume: true })).toEqual({ resultText: expected });
});

test('a word from outside changes the turn under way, which then ends with its process', async () => {
  const lane = await claudeLane((request) =>
    JSON.stringify(request.body.messages).includes('take the other road')
      ? 'the other road'
      : bash('sleep 0.5'),
  );
  lane.db.prepare("UPDATE sessions SET permission_mode = 'ignore'").run();
  const runId = lane.addRun();
  // The run is known but has no process yet, so there is nobody to hand the word to.
  expect(lane.manager.injectSteering(runId, 'too early')).toBe(false);
  const turn = lane.run(runId, 'go');
  // The command sleeps for half a second after this request, which leaves the time to speak into
  // the turn. Until the word arrives the model would only ask for the command again.
  await eventually(() => lane.model.requests).toHaveLength(1);
  // A run that is given no spawn key of its own is listed under its run id.
  expect(lane.manager.listLiveSpawnKeys(runId)).toEqual([runId]);
  expect(lane.manager.injectSteering(runId, 'take the other road')).toBe(true);
  expect(await turn).toEqual({ resultText: 'the other road' });
  expect([lane.manager.sdkRuns.size, lane.manager.listLiveSpawnKeys(runId)]).toEqual([0, []]);
});

test('a chat whose conversation the agent has forgotten goes on with what was said', async () => {
  const lane = await claudeLane(() => 'hello');
  // The first two lookups yield an id under which the agent has no conversation; after them the
  // real method answers again. The brackets reach a member that the type keeps private.
  const stored = vi.spyOn(lane.manager['sessionManager'], 'getPanelClaudeSessionId');
  stored.mockReturnValueOnce('7d0c3f6e-0000-4000-8000-000000000000');
  stored.mockReturnValueOnce('7d0c3f6e-0000-4000-8000-000000000000');
  const history = [
    { message_type: 'user', content: 'My name is Ada.' },
    { message_type: 'user', content: 'Who am I?' },
  ];
  await lane.manager.continuePanel(
    'panel',
    lane.session.id,
    lane.session.worktree_path,
    'Who am I?',
    history,
  );
  expect(lane.events.error).toEqual([]);
  // This is the very first request the model gets, so the vain attempt to resume never reached it,
  // and the next one brought the history along.
  expect(JSON.stringify(lane.model.requests[0]?.body.messages)).toContain('My name is Ada.');
  // The message was tried twice, and the history holds it as well, yet it is stored once.
  expect(lane.stored(lane.chatRunId).filter(({ type }) => type === 'user')).toHaveLength(1);
});

test('a chat that begins anew is told what was said, and its tools stay as free as they were', async () => {
  const lane = await claudeLane(() => 'hello');
  lane.db.prepare("UPDATE sessions SET permission_mode = 'ignore'").run();
  const { id, worktree_path } = lane.session;
  await lane.chat('My name is Ada.');
  const history = [{ message_type: 'user', content: 'My name is Ada.' }];
  await lane.manager.restartPanelWithHistory('panel', id, worktree_path, 'Who am I?', history);
  expect(JSON.stringify(lane.model.requests.at(-1)?.body.messages)).toContain('My name is Ada.');
  const infos = lane.events.output?.map(({ data }) => data as { type: string; permission_mode?: string });
  // The restart is not told a permission mode. The last session info shows that it took the one of
  // the session.
  expect(infos?.findLast(({ type }) => type === 'session_info')?.permission_mode).toBe('ignore');
});

test('stopping a turn ends its tools at once and keeps what was said', async () => {
  const lane = await claudeLane(() => bash('echo $$ > pid; exec sleep 60'));
  lane.db.prepare("UPDATE sessions SET permission_mode = 'ignore'").run();
  const turn = lane.chat('go');
  // An assistant row at the end means that the tool call is stored and its result is not, so the
  // stop falls while the command runs.
  await eventually(() => lane.stored(lane.chatRunId).at(-1)?.type).toBe('assistant');
  await lane.manager.abortInFlightTurn('panel');
  expect(await turn).toBeUndefined();
  expect(lane.stored(lane.chatRunId).at(-1)?.type).toBe('result');
  // A stop that somebody asked for is no failure: the exit code is 0 and no error event follows,
  // although the chat has no answer.
  expect(lane.events.exit).toMatchObject([{ exitCode: 0 }]);
  expect(lane.events.error).toEqual([]);
  expect(lane.manager.processes.size).toBe(0);
});

test('an agent that cannot be started says why', async () => {
  const lane = await claudeLane(() => 'never');
  lane.config.claudeExecutablePath = '/nowhere/claude';
  // This rejects, while an agent that starts and then dies gives undefined, as the next test
  // shows. The message names the path that was tried.
  await expect(lane.chat('go')).rejects.toThrow('/nowhere/claude cannot be run');
  expect(lane.events.output).toMatchObject([{ data: { data: { message: 'Claude Code not available' } } }]);
  // A start that fails must give back the count it took for its session, or the count would never
  // come down to zero.
  expect(lane.manager.bundleRefcountBySession.size).toBe(0);
});

// The first script complains on its error output and ends with code 1; the second kills itself and
// leaves no words at all. Both have to end in a sentence that a person can act on.
test.each([
  ['is too old for us', `echo "error: unknown option '--new'" >&2; exit 1`, 'Update it with "claude update"'],
  [
    'is killed',
    'kill -KILL $$',
    'Claude ended in the middle of its work. Your next message starts it again.',
  ],
])('an agent that %s says so in the chat, in words', async (_, script, words) => {
  const lane = await claudeLane(() => 'never');
  const executable = join(temporaryFolder(), 'claude');
  // The script takes the place of the agent's program, so it needs the right to be executed.
  writeFileSync(executable, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  lane.config.claudeExecutablePath = executable;
  expect(await lane.chat('go')).toBeUndefined();
  const told = expect.stringContaining(words);
  // The same sentence has to be in the last stored row and in the error event, so that it is there
  // both live and when the chat is loaded again.
  expect(lane.stored(lane.chatRunId).at(-1)?.payload).toMatchObject({ is_error: true, errors: [told] });
  expect(lane.events.error).toMatchObject([{ error: told }]);
});

test("no turn begins in another session's panel", async () => {
  // The panel is found but belongs to another session. The check must come before the start, which
  // the empty list of spawned agents shows.
  const lane = await claudeLane(() => 'never', { findPanel: () => ({ sessionId: 'other' }) });
  const { id, worktree_path } = lane.session;
  await expect(lane.manager.startPanel('panel', id, worktree_path, 'go')).rejects.toThrow(
    'Panel validation failed: ',
  );
  expect(lane.events.spawned).toEqual([]);
});

test('the agents of two lanes are told apart, and each process ends with its turn', async () => {
  const lane = await claudeLane(() => 'done');
  const runId = lane.addRun();
  // Both agents work for one run id, so only the part after the colon, "t1" or "t2", keeps them
  // apart.
  const keys = ['t1', 't2'].map((taskId) => `${runId}:${taskId}`);
  await Promise.all(
    keys.map((spawnKey) =>
      lane.run(runId, 'go', { spawnKey, agentInvocationStepId: 'implement', endsWithTurn: true }),
    ),
  );
  // The turns may resolve a little before their processes have left the map.
  await eventually(() => lane.manager.sdkRuns.size).toBe(0);
  const speakers = lane
    .stored(runId)
    .filter(({ type }) => type === 'assistant')
    .map(({ payload }) => [payload.halvoran_step_id, payload.halvoran_spawn_key]);
  // The two work at the same time and either may speak first, hence the sorting. The stored rows
  // and the live events are both checked for the key.
  expect(speakers.sort()).toEqual(keys.map((key) => ['implement', key]));
  const live = lane.events.output?.map(({ data }) => data as Record<string, string>) ?? [];
  const shown = live.filter(({ type }) => type === 'assistant').map((event) => event.halvoran_spawn_key);
  expect(shown.sort()).toEqual(keys);
});
