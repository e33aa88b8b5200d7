/*
 * Sends the same answers through both ways to the main process, the RPC tree and the named
 * requests, and expects the same outcome from each. The stubbed window replies with whatever
 * `answer` or `rpcError` holds at that moment, so a test sets one of them before it calls `ask`.
 * The last table looks at errors of the RPC tree alone.
 */
import { expect, test, vi } from 'vitest';
import { type RpcFromPage, type RpcToPage, rpcTransformer } from '../../../shared/rpcWire';
import { reasonOf, refusalOf } from './answers';

/** Answers every call of the RPC tree, and every request of the bridge. */
let answer: unknown;
/**
 * While this is set, it wins over `answer`, but only for calls of the RPC tree.
 */
let rpcError: { message: string; reason?: string } | undefined;
let receive: (message: RpcToPage) => void = () => {};

vi.stubGlobal('window', {
  desktopApi: { sessions: { stop: async () => answer } },
  desktopRpc: {
    // Echoes the id of the call, so that the client can match the reply to it.
    send: ({ id }: RpcFromPage) => {
      const { message = '', reason } = rpcError ?? {};
      const data = { code: 'CONFLICT', httpStatus: 409, reason };
      const reply: RpcToPage = rpcError
        ? { type: 'error', id, error: { code: -32009, message, data } }
        : { type: 'answer', id, value: rpcTransformer.serialize(answer) };
      // Replies only after `send` has returned, as a real message would.
      queueMicrotask(() => receive(reply));
    },
    onMessage: (listener: typeof receive) => {
      receive = listener;
    },
  },
});
/**
 * Both modules are loaded after the stub, since mainProcess.ts takes `window.desktopRpc` at once.
 */
const { mainProcess } = await import('./mainProcess');
const { requests } = await import('./requests');

/** The same answer by both ways. */
async function ask(): Promise<unknown[]> {
  const asked = [mainProcess.sessions.getAll.query(), requests.sessions.stop('one')];
  // A rejection becomes a value, so `Promise.all` waits for both ways and a test can look at each
  // refusal.
  return Promise.all(asked.map((request) => request.catch((error: unknown) => ({ refused: error }))));
}

// An envelope is opened only if nothing but `success` and `data` is in it. With `files` beside
// them the whole answer stays, or the files would be lost.
test.each([
  ['an envelope brings its data', { success: true, data: ['a'] }, ['a']],
  ['an envelope without data brings nothing', { success: true }, undefined],
  ['fields beside the envelope stay', { success: true, files: [] }, { success: true, files: [] }],
  ['a feature answers with its result', { ok: true, id: 'a' }, { ok: true, id: 'a' }],
  ['that nothing happened is an answer', { noOp: true, reason: 'race' }, { noOp: true, reason: 'race' }],
  ['a list is itself', ['a'], ['a']],
])('%s', async (_, given, opened) => {
  answer = given;
  expect(await ask()).toEqual([opened, opened]);
});

// The forms differ in where the words are: `error` holds the sentence when `success` is false, but
// the code when `ok` is false. A bare `not_found` has no message, so its sentence comes from
// refusals.ts.
test.each([
  ['an envelope', { success: false, error: 'Session not found' }, 'Session not found'],
  ['a feature', { ok: false, error: 'label_taken', message: 'Choose another name.' }, 'Choose another name.'],
  ['a bare code', { ok: false, code: 'not_found' }, 'It is no longer there.'],
  ['no word at all', { ok: false }, 'The application did not say why.'],
])('a refusal rejects and is told: %s', async (_, given, sentence) => {
  answer = given;
  for (const outcome of await ask()) {
    const { refused } = outcome as { refused: unknown };
    expect(reasonOf(refused)).toBe(sentence);
    // The whole answer stays within reach, with fields that the sentence does not show.
    expect(refusalOf(refused)).toEqual(given);
  }
});

// The first three have a kind that refusals.ts knows, and the prefix goes. The last two have none
// or a foreign one, so the message stays as it came.
test.each([
  [
    'WorkflowRegistry.x: a variant called "For pages not found" already exists',
    'already_exists',
    'Another one is called that already.',
  ],
  ['WorkflowRegistry.x: weight must be whole', 'invalid_workflow', 'weight must be whole'],
  ['empty_tools: An agent needs a tool.', 'empty_tools', 'An agent needs a tool.'],
  ['Run not found: is it gone?', undefined, 'Run not found: is it gone?'],
  ['EACCES: permission denied', 'EACCES', 'EACCES: permission denied'],
])('the error "%s" of kind %s is told as "%s"', async (message, reason, sentence) => {
  rpcError = { message, reason };
  // Only the first outcome counts: the bridge knows nothing of `rpcError` and still gives the last
  // `answer`.
  const [outcome] = (await ask()) as { refused: unknown }[];
  // Reset before the check, so a failed case does not leave its error to the next.
  rpcError = undefined;
  expect(reasonOf(outcome?.refused)).toBe(sentence);
});
