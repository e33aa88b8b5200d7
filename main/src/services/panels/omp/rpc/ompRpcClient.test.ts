/*
 * Exercises the RPC client in two ways. The first cases run the real omp against a scripted model,
 * to see that turns, dialogs and refusals work from end to end. The others use an object that
 * plays the process, because faults such as endless lines, floods or ignored signals have to be
 * produced on demand. Both go through start(), which collects reported errors and stops the client
 * when the test ends, so each case can tell a failed call from an error told to onError.
 */
import { EventEmitter } from 'node:events';
import { PassThrough } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ompEnvironment, ompExecutable } from '../../../../../../test/agents';
import { temporaryFolder } from '../../../../../../test/builders';
import { answersToolCall, type Scenario, scriptedModel } from '../../../../../../test/model/scriptedModel';
import { OMP_RPC_UI_MODE_ARGS, OmpRpcClient, type OmpRpcClientOptions, OmpTurnProjector } from './index';

test('a turn asks before it runs a command, answers, and the next one goes on with the conversation', async () => {
  // The first request gets a tool call and the one that carries its result gets the closing text.
  // The count keeps the later prompt from running the command again.
  const { client, model } = await realOmp((request) =>
    answersToolCall(request) || model.requests.length > 2
      ? 'It is written.'
      : [
          { type: 'text', text: 'I write it.' },
          { type: 'tool', name: 'bash', input: { command: 'echo hi' } },
        ],
  );
  const projector = new OmpTurnProjector({ model: 'haiku', hideUserMessage: true });
  const shown: object[] = [];
  client.subscribe((event) => {
    shown.push(...projector.project(event));
    if (event.type === 'extension_ui_request' && event.method === 'select') {
      // Has to be answered from within the subscription: the turn waits for this dialog, so
      // runTurn() could not return first.
      client.sendUiResponse({ type: 'extension_ui_response', id: event.id, value: 'Approve' });
    }
  });
  expect(await client.handshake()).toMatchObject({ protocolVersion: 2 });
  expect(await client.runTurn('Write it')).toMatchObject({ completion: 'agent_end' });

  const source = { provider: 'omp', runtime: 'omp-sdk' };
  // The prompt is not among these entries, because the projector was told to hide it. The entry
  // with the user role is the result of the command.
  expect(shown).toMatchObject([
    {
      ...source,
      role: 'assistant',
      content: [
        { type: 'text', text: 'I write it.' },
        { type: 'tool_call', name: 'bash', input: { command: 'echo hi' } },
      ],
    },
    {
      role: 'user',
      content: [{ type: 'tool_result', content: expect.stringMatching(/^hi/), is_error: false }],
    },
    { role: 'assistant', content: [{ type: 'text', text: 'It is written.' }] },
    { ...source, type: 'agent_result', is_error: false, usage: { input_tokens: 20, output_tokens: 10 } },
  ]);
  const { messageCount = 0, sessionFile } = await client.getState();
  expect(sessionFile).toMatch(/\.jsonl$/);
  expect(await client.getLastAssistantText()).toBe('It is written.');
  expect(await client.getAvailableModels()).toContainEqual(
    expect.objectContaining({ provider: 'anthropic', id: 'claude-haiku-4-5' }),
  );

  await client.runTurn('Once more');
  expect((await client.getState()).messageCount).toBeGreaterThan(messageCount);
  // OMP carries out this slash command by itself, so the turn completes without an agent_end.
  expect(await client.runTurn('/model')).toEqual({ completion: 'local' });
  await client.stop();
  expect(client.state).toBe('exited');
});

test('a missing sign-in refuses the turn', async () => {
  const { client } = await realOmp(() => 'Hello', { ANTHROPIC_API_KEY: '' });
  // Succeeds without a sign-in; only the turn brings the refusal.
  await client.handshake();
  await expect(client.runTurn('Hello')).rejects.toThrow(/No API key found/);
});

test('a process that cannot start says why', async () => {
  const { client, errors } = await realOmp(() => '', {}, ['--model', 'nobody/nothing']);
  await expect(client.handshake()).rejects.toThrow('Model "nobody/nothing" not found');
  expect(errors).toHaveLength(1);
});

// Requests are numbered from 1 in the order of sending. With one open, an answer without an id
// must belong to it. With two open it could mean either, so it is reported as an error and both
// stay open. They are then answered in reverse, to show that the id decides and not the order.
test('an answer without a number reaches the only request that it can mean', async () => {
  const { client, omp, errors } = standIn();
  const refusal = { type: 'response', command: 'get_state', success: false, error: 'Unknown command' };
  const first = client.send({ type: 'get_state' });
  omp.write(refusal);
  await expect(first).rejects.toThrow('Unknown command');

  const open = [client.send({ type: 'get_state' }), client.send({ type: 'get_state' })];
  omp.write(refusal);
  await vi.waitFor(() => expect(errors).toHaveLength(1));
  omp.write({ ...refusal, id: 'halvoran-3', success: true, data: 'b' });
  omp.write({ ...refusal, id: 'halvoran-2', success: true, data: 'a' });
  expect(await Promise.all(open)).toEqual(['a', 'b']);
});

test('what is too long or no JSON harms nothing but itself', async () => {
  const { client, omp, errors } = standIn({ maxFrameBytes: 200 });
  // The message alone fills the 200 bytes, so the JSON around it breaks the limit. The refused
  // request still uses up number 1, which is why the next one is answered as number 2.
  await expect(client.send({ type: 'prompt', message: 'x'.repeat(200) })).rejects.toThrow(
    '200-byte frame limit',
  );
  omp.stdout.write('a tool says hello\n');
  const state = client.send({ type: 'get_state' });
  omp.write({ type: 'response', command: 'get_state', success: true, id: 'halvoran-2', data: {} });
  expect(await state).toEqual({});
  // Only the stray line is reported here. The request that was too long has already told its
  // caller.
  expect(errors.map(String)).toEqual([expect.stringContaining('a tool says hello')]);
});

test.each([
  [
    'a protocol that nobody here speaks',
    '{"type":"ready","supportedProtocolVersions":[2]}\n',
    /does not support protocol v1/,
  ],
  ['an endless line', 'x'.repeat(2 * 1024 * 1024), /frame limit/],
  [
    'a broken run of chunks',
    '{"type":"rpc_chunk","chunkId":"a","index":1,"count":2,"byteLength":1,"data":"eA=="}\n',
    /order/,
  ],
])('%s ends the connection', async (_, output, reason) => {
  // Each row breaks the agreement as a whole, so there is no single request to blame: the
  // handshake fails, the process gets a SIGTERM and later calls are refused. In the last row the
  // chunk is well formed, but index 1 arrives where 0 is due.
  const { client, omp } = standIn();
  const handshake = client.handshake();
  omp.stdout.write(output);
  await expect(handshake).rejects.toThrow(reason);
  expect(client.state).toBe('failed');
  expect(omp.signals).toEqual(['SIGTERM']);
  await expect(client.send({ type: 'get_state' })).rejects.toThrow('state=failed');
});

test('an agent that floods its chat is ended, however many pieces of messages it may write', async () => {
  const { client, omp } = standIn();
  const heard: string[] = [];
  client.subscribe(({ type }) => heard.push(type));
  const turn = client.runTurn('Hello');
  // One more than the limit, yet these pieces do not count towards it. Seeing turn_start
  // afterwards proves that they were all read without ending the turn, as the stream keeps its
  // order.
  omp.stdout.write('{"type":"message_update"}\n'.repeat(20_001));
  omp.write({ type: 'turn_start' });
  await vi.waitFor(() => expect(heard).toContain('turn_start'));
  // These do count, so the same number now ends the process.
  omp.stdout.write('{"type":"turn_end"}\n'.repeat(20_001));
  await expect(turn).rejects.toThrow('more than 20000 messages');
  expect(omp.signals).toEqual(['SIGTERM']);
});

test('a stop goes from polite to firm, and whoever waits hears of it', async () => {
  const { client, omp, errors } = standIn({ stopTimeoutMs: 20 });
  omp.endsBy = 'SIGKILL';
  const turn = client.runTurn('Hello');
  // Two callers at once share one sequence, as the signals below show: each was sent a single
  // time.
  const stops = Promise.all([client.stop(), client.stop()]);
  await expect(turn).rejects.toThrow('omp rpc transport stopped');
  await stops;
  await vi.waitFor(() => expect(client.state).toBe('exited'));
  expect(omp.signals).toEqual(['SIGTERM', 'SIGKILL']);
  // An exit that was asked for is not an error.
  expect(errors).toEqual([]);
});

/** The real `omp` on a scripted model, ended with the test. */
async function realOmp(
  scenario: Scenario,
  environment = {},
  args = ['--model', 'anthropic/claude-haiku-4-5'],
) {
  const model = await scriptedModel(scenario);
  const home = temporaryFolder();
  const started = start({
    command: ompExecutable(),
    modeArgs: OMP_RPC_UI_MODE_ARGS,
    args: ['--approval-mode', 'always-ask', '--no-extensions', '--no-skills', ...args],
    cwd: temporaryFolder(),
    env: { ...ompEnvironment(model.url, home), ...environment },
  });
  return { ...started, model };
}

/** Plays faults that the real one does not have at hand. */
function standIn(options: OmpRpcClientOptions = {}) {
  const omp = new OmpStandIn();
  return { ...start({ ...options, spawn: () => omp as never }), omp };
}

function start(options: OmpRpcClientOptions) {
  const errors: Error[] = [];
  const client = new OmpRpcClient({ ...options, onError: (error) => errors.push(error) });
  // Registered before the start, so that a test that fails early leaves no process running.
  onTestFinished(() => client.stop());
  client.start();
  return { client, errors };
}

class OmpStandIn extends EventEmitter {
  readonly stdin = new PassThrough();
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly signals: string[] = [];
  /** Not a number that a process could have, so that no signal leaves this object. */
  readonly pid = -1;
  /** How firmly it wants to be asked. */
  endsBy: 'SIGTERM' | 'SIGKILL' | undefined;

  constructor() {
    super();
    // Leaves by itself with code 0 once its input is closed, unless endsBy is set: then the left
    // side has a value and nothing is emitted.
    this.stdin.once('finish', () => this.endsBy ?? this.emit('exit', 0, null));
  }

  write(frame: object): void {
    this.stdout.write(`${JSON.stringify(frame)}\n`);
  }

  kill(signal: string): void {
    this.signals.push(signal);
    // Without endsBy any signal ends it; with "SIGKILL" a SIGTERM is only noted down. The exit
    // follows a moment later and not inside the call, as it would with a real process.
    if (signal === (this.endsBy ?? signal)) void wait(1).then(() => this.emit('exit', null, signal));
  }
}
