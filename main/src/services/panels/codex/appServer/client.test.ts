/*
 * Checks the client's protocol and its life cycle from outside. Most tests use `scripted`, where
 * in-memory streams play the process: `says` writes to its stdout, `hears` takes what the client
 * wrote to its stdin, and `exits` emits the end. Two tests start real programs, because killing a
 * process tree and a missing executable cannot be shown with streams. Several tests read `hears`
 * more than once, and each reading empties the stream, so the order of these calls matters.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { PassThrough } from 'node:stream';
import { afterEach, expect, test, vi } from 'vitest';
import { setAgentProviderAccessResolver } from '../../../../../../shared/agents/providerGuard';
import { isRunning } from '../../../../../../test/builders/isRunning';
import { type AppServerProcess, CodexAppServerClient, type CodexAppServerClientOptions } from './client';

// The resolver outlives the test that sets it, and the one that refuses Codex would otherwise make
// later starts throw.
afterEach(() => setAgentProviderAccessResolver(null));

/** A client whose process says what the test lets it say. */
function scripted(options: CodexAppServerClientOptions = {}) {
  const [stdin, stdout, stderr] = [new PassThrough(), new PassThrough(), new PassThrough()];
  const events = new EventEmitter();
  const signals: string[] = [];
  // `push` returns the new length, so this records the signal and answers true, as a successful
  // kill does.
  const kill = (signal: string) => signals.push(signal) > 0;
  // Without a pid the client cannot signal a process tree and falls back to `kill`, which is how
  // the signals get recorded.
  const child = { pid: undefined, stdin, stdout, stderr, kill, on: events.on.bind(events) };
  const errors: string[] = [];
  const client = new CodexAppServerClient({
    spawn: () => child as unknown as AppServerProcess,
    onError: ({ message }) => errors.push(message),
    ...options,
  });
  // Attaches the listeners before a test can write the first chunk.
  client.start();
  return {
    client,
    signals,
    errors,
    /** Read by the client before this resolves. */
    async says(...chunks: (string | Buffer | object)[]) {
      for (const chunk of chunks) {
        const isText = typeof chunk === 'string' || Buffer.isBuffer(chunk);
        // Text and buffers go out untouched, so a test can send broken lines or parts of one.
        // Objects become one complete frame.
        stdout.write(isText ? chunk : `${JSON.stringify(chunk)}\n`);
      }
      // Lets the stream events and the promise callbacks they cause run before the test looks at
      // the result.
      await new Promise(setImmediate);
    },
    // Returns only the frames written since the last call. An empty stream reads as null, which
    // becomes an empty list.
    hears: (): unknown[] =>
      (stdin.read()?.toString() ?? '')
        .split('\n')
        .filter(Boolean)
        .map((line: string) => JSON.parse(line)),
    exits: (code: number | null, signal: string | null = null) => events.emit('exit', code, signal),
  };
}

const commandApproval = {
  method: 'item/commandExecution/requestApproval',
  params: { threadId: '', turnId: 't', itemId: 'i', startedAtMs: 1, environmentId: null },
};

test('requests are answered in any order, and the handshake happens once', async () => {
  const { client, says, hears } = scripted();
  const params = {
    clientInfo: { name: 'halvoran', title: 'Halvoran', version: '1' },
    capabilities: { experimentalApi: true, requestAttestation: false },
  };
  const identity = { userAgent: 'codex', codexHome: '/h', platformFamily: 'unix', platformOs: 'linux' };
  const initialized = client.initialize(params);
  expect(hears()).toEqual([{ id: 1, method: 'initialize', params }]);
  // Refused while the first handshake is still open, and without a frame: the next reading of
  // `hears` holds nothing but `initialized`.
  await expect(client.initialize(params)).rejects.toThrow('may only be sent once');
  await says({ id: 1, result: identity });
  expect(await initialized).toEqual(identity);
  expect(hears()).toEqual([{ method: 'initialized' }]);

  // The handshake used id 1, so these get 2, 3 and 4. The answers arrive as 3, 2, 4 and must still
  // reach their own callers.
  const [first, second, third] = ['a', 'b', 'c'].map((method) => client.sendRequest(method));
  // A character arrives in two pieces, and lines may end as on Windows.
  const line = Buffer.from('{"id":3,"result":"für"}\r\n');
  await says(line.subarray(0, 19), line.subarray(19), { id: 2, result: null });
  expect(await Promise.all([first, second])).toEqual([null, 'für']);
  const refusal = { id: 4, error: { code: -1, message: 'no such thread' } };
  // The expectation is attached before the refusal arrives, so the rejection never goes unhandled.
  await Promise.all([
    expect(third).rejects.toMatchObject({ name: 'AppServerRpcError', code: -1 }),
    says(refusal),
  ]);
  // A refusal concerns its own request only and leaves the connection open.
  expect(client.state).toBe('running');
});

// Frames with the id 1 address the open `model/list` request. The endless line has 201 bytes
// against a limit of 200 and no line break, so it must be caught while it is still unfinished.
test.each([
  ['an empty line', '\r\n', 'emitted an empty protocol frame'],
  ['what is no JSON', 'WARNING\n', 'emitted invalid JSON'],
  ['a list', '[]\n', 'frame must be an object'],
  ['an answer to nothing', { id: 9, result: 1 }, 'responded with unknown request id 9'],
  ['both a result and an error', { id: 1, result: 1, error: 1 }, 'exactly one of result or error'],
  ['an error without a message', { id: 1, error: { code: 1 } }, 'returned a malformed error for model/list'],
  ['a line that never ends', 'x'.repeat(201), 'frame exceeded maxFrameBytes'],
  [
    'an unknown kind of approval',
    { ...commandApproval, id: 0, params: { ...commandApproval.params, kind: 'bogus' } },
    'sent malformed params',
  ],
  ['what a listener cannot take', { method: 'turn/started' }, 'notification handler failed: listener'],
])('%s ends the connection, and every request hears why', async (_, frame, reason) => {
  const onNotification = () => {
    throw new Error('listener');
  };
  const { client, says, hears, errors, signals } = scripted({ maxFrameBytes: 200, onNotification });
  const waiting = client.sendRequest('model/list');
  // The rejection happens inside `says`, before the expectation below is attached, and would count
  // as unhandled without this.
  waiting.catch(() => {});
  // Throws away the request itself, so that the last reading shows only what was written after the
  // failure.
  hears();
  // The second frame is a valid answer to the open request, but it comes after the bad one and
  // must not be read any more.
  await says(frame, { id: 1, result: 'too late' });
  await expect(waiting).rejects.toThrow(reason);
  expect(errors).toEqual([expect.stringContaining(reason)]);
  expect([client.state, signals, hears()]).toEqual(['failed', ['SIGTERM'], []]);
});

test('what Codex asks is answered once, and with a refusal when nobody decides', async () => {
  const { client, says, hears, errors } = scripted({
    onServerRequest: async (request) => {
      // Fails without having answered, so the client has to answer in its place.
      if (request.id === 0) throw new Error('no turn');
      request.respond({ decision: 'accept' });
      // The second answer has to vanish, so only `accept` appears below.
      request.respond({ decision: 'decline' });
    },
  });
  const writeStdin = { ...commandApproval, params: { ...commandApproval.params, kind: 'writeStdin' } };
  // The number 0 and the string '0' are two different ids, and both requests are open at once.
  await says(
    { id: 0, ...commandApproval },
    { id: '0', ...writeStdin },
    { id: 2, method: 'currentTime/read' },
  );
  // The failed request is answered last: its cancel waits for a promise callback, while the others
  // are answered as soon as they are read.
  expect(hears()).toEqual([
    { id: '0', result: { decision: 'accept' } },
    { id: 2, error: { code: -32601, message: 'Unknown method currentTime/read' } },
    { id: 0, result: { decision: 'cancel' } },
  ]);
  expect(errors).toEqual(['Codex app-server request handler failed: no turn']);
  expect(client.state).toBe('running');
});

const ofItem = { threadId: 't', turnId: 'u', itemId: 'i' };
const ofServer = { threadId: 't', turnId: null, serverName: 's', _meta: null, message: 'm' };
const form = (requestedSchema: object) => ({ ...ofServer, mode: 'form', requestedSchema });
const permissions = { network: { enabled: true }, fileSystem: { read: null, write: ['/tmp'] } };
const place = { startedAtMs: 1, cwd: '/w', environmentId: null, reason: null };
const asks = { id: 'q', header: '', question: '?', isOther: false, isSecret: false };

// A key set to undefined disappears in the JSON, so such rows test a missing key. Null and missing
// differ: `environmentId: null` is accepted, and a request without it is not.
test.each([
  ['item/commandExecution/requestApproval', { ...commandApproval.params, environmentId: undefined }, false],
  [
    'item/commandExecution/requestApproval',
    { ...commandApproval.params, commandActions: [{ type: 'listFiles', command: 'ls' }] },
    false,
  ],
  [
    'item/commandExecution/requestApproval',
    {
      ...commandApproval.params,
      availableDecisions: ['accept', { acceptWithExecpolicyAmendment: { execpolicy_amendment: ['ls'] } }],
    },
    true,
  ],
  ['item/fileChange/requestApproval', { ...ofItem, startedAtMs: 1, grantRoot: null }, true],
  ['item/permissions/requestApproval', { ...ofItem, ...place, permissions }, true],
  ['item/permissions/requestApproval', { ...ofItem, ...place, permissions: { fileSystem: null } }, false],
  [
    'item/tool/requestUserInput',
    { ...ofItem, autoResolutionMs: null, questions: [{ ...asks, options: null }] },
    true,
  ],
  ['item/tool/requestUserInput', { ...ofItem, autoResolutionMs: null, questions: [asks] }, false],
  ['item/tool/requestUserInput', { ...ofItem, questions: [] }, false],
  ['mcpServer/elicitation/request', form({ type: 'object', properties: {} }), true],
  [
    'mcpServer/elicitation/request',
    form({
      type: 'object',
      properties: { a: { type: 'string', enum: ['x'] }, b: { type: 'array', items: { anyOf: [] } } },
    }),
    true,
  ],
  ['mcpServer/elicitation/request', form({ type: 'object', properties: { a: { type: 'date' } } }), false],
  ['mcpServer/elicitation/request', { ...ofServer, mode: 'url', url: 'u', elicitationId: 'e' }, true],
  [
    'mcpServer/elicitation/request',
    { ...ofServer, mode: 'url', url: 'u', elicitationId: 'e', _meta: undefined },
    false,
  ],
  ['mcpServer/elicitation/request', { ...ofServer }, false],
])('%s with %j is understood: %s', async (method, params, isUnderstood) => {
  // There is no handler here, so a request that is understood is cancelled and the client keeps
  // running.
  const { client, says } = scripted();
  await says({ id: 0, method, params });
  expect(client.state).toBe(isUnderstood ? 'running' : 'failed');
});

test('a stop is no failure, and two of them are one', async () => {
  const onExit = vi.fn();
  const { client, errors, signals, exits } = scripted({ onExit });
  const waiting = client.sendRequest('turn/start');
  // The second call finds the client stopping. It sends no signal of its own and waits for the
  // same end.
  const stops = [client.stop('SIGINT'), client.stop('SIGTERM')];
  await expect(waiting).rejects.toThrow('Codex app-server transport stopped');
  expect(signals).toEqual(['SIGINT']);
  exits(null, 'SIGINT');
  await Promise.all(stops);
  expect([client.state, errors]).toEqual(['exited', []]);
  expect(onExit).toHaveBeenCalledExactlyOnceWith({ code: null, signal: 'SIGINT' });
});

test('a process that ignores the signal is ended by force, with all that it started', async () => {
  // Swallows SIGTERM, and the interval keeps the process alive, so only SIGKILL ends it.
  const deaf = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);`;
  // As deaf as its child, whose pid it reports in a frame that the client takes for a
  // notification.
  const parent = `${deaf} const child = require('node:child_process').spawn(process.execPath, ['-e', ${JSON.stringify(deaf)}]);
    process.stdout.write(JSON.stringify({ method: 'child', params: child.pid }) + '\\n');`;
  let process_: ChildProcess | undefined;
  const grandchild = await new Promise<number>((resolve) => {
    const client = new CodexAppServerClient({
      spawn: () => {
        // A group of its own lets a signal reach the child and the grandchild without touching the
        // test runner.
        process_ = spawn(process.execPath, ['-e', parent], { detached: true });
        return process_;
      },
      stopTimeoutMs: 100,
      onNotification: async ({ params }) => {
        // Comes back after SIGTERM has gone unheeded for 100 ms and SIGKILL has ended the parent.
        await client.stop();
        resolve(params as number);
      },
    });
    client.start();
  });
  expect(isRunning(process_?.pid ?? 0)).toBe(false);
  // The client waits for the exit of the parent only, so the grandchild may take a moment longer
  // to disappear.
  await vi.waitFor(() => expect(isRunning(grandchild)).toBe(false));
});

test('a program that is not there fails at once, and nothing is left to stop', async () => {
  const onError = vi.fn();
  const client = new CodexAppServerClient({ command: '/nowhere/codex', onError });
  client.start();
  // The failed spawn and a broken pipe on stdin are both possible here, and the first of them is
  // the reason given.
  await expect(client.sendRequest('model/list')).rejects.toThrow(/app-server .* failed: .*ENOENT|EPIPE/);
  await client.stop();
  // Neither the later faults nor the stop may be reported as a second error.
  expect(onError).toHaveBeenCalledOnce();
});

test('nothing is started while Codex is switched off', () => {
  setAgentProviderAccessResolver(() => false);
  const start = vi.fn();
  // The constructor does not ask for leave. `start` does, before it spawns anything.
  expect(() => new CodexAppServerClient({ spawn: start }).start()).toThrow('Codex is turned off');
  expect(start).not.toHaveBeenCalled();
});
