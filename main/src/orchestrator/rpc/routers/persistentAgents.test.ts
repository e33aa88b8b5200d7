/*
 * Checks the router for agents that run elsewhere through a direct caller, with no transport
 * between. The facade behind it is left out or replaced by a partial one, so each test shows what
 * the router itself decides: its answers without the feature, the input it refuses, the codes it
 * gives to errors and the events it passes on. The last test uses the emitter that the whole
 * process shares, so it has to clean up after itself.
 */
import { expect, test, vi } from 'vitest';
import { ConnectorError, HandleTakenError, InvalidAgentInputError } from '../../persistentAgents';
import { createContext } from '../context';
import type { PersistentAgentsFacade } from '../contracts/persistentAgents';
import {
  emitPersistentAgentsChanged,
  emitPersistentAgentThreadEvent,
  PERSISTENT_AGENTS_CHANNEL,
  persistentAgentEvents,
} from '../events';
import { codeOf, persistentAgentsRouter } from './persistentAgents';

/**
 * Without an argument the context gets no facade at all, which stands for a build without the
 * feature. A partial one needs only the methods that the test calls.
 */
const pageOf = (persistentAgents?: Partial<PersistentAgentsFacade>) =>
  persistentAgentsRouter.createCaller(
    createContext(persistentAgents && { persistentAgents: persistentAgents as PersistentAgentsFacade }),
  );
const agent = { displayName: 'Kim', vendor: 'other' } as const;
const connection = { kind: 'bridge', connectorId: 'bridge', transport: 'relay-http' } as const;

test('a build without the feature answers as one in which it is off', async () => {
  const page = pageOf();
  expect(await page.status()).toMatchObject({ devBuild: false, running: false });
  expect([await page.listAgents(), await page.getPairing({ connectionId: 'x' })]).toEqual([[], null]);
  // Changes resolve with a refusal, so they are awaited and compared as values.
  for (const refused of [page.connect({ agent, connection }), page.send({ agentId: 'a', text: 'Hello' })]) {
    expect(await refused).toMatchObject({ ok: false, error: 'feature_disabled' });
  }
  // These go through the other path, which throws, so here the promise has to reject.
  for (const refused of [page.getThread({ agentId: 'a' }), page.markRead({ agentId: 'a' })]) {
    await expect(refused).rejects.toMatchObject({ code: 'PRECONDITION_FAILED' });
  }
});

test('what nobody may say never reaches the agents', async () => {
  // One spy serves all four methods, so a single check at the end covers each way in.
  const never = vi.fn();
  const page = pageOf({ send: never, connect: never, control: never, verify: never });
  // The `links` key is added only when links are given, so the plain case sends an object without
  // it.
  const send = (text: string, links?: string[]) => page.send({ agentId: 'a', text, ...(links && { links }) });
  const connect = (more: object, over: object = {}) =>
    page.connect({ agent: { ...agent, ...more }, connection: { ...connection, ...over } } as never);
  // Each call breaks one rule. The long text is 65,537 bytes, as every `x` takes one; 21 links are
  // one more than the 20 allowed. The unknown keys `isAdmin` and `force` are refused because the
  // schemas are strict, not silently dropped.
  const refused = [
    send('x'.repeat(65_537)),
    send('x', Array(21).fill('https://example.com')),
    send('x', ['file:///etc/passwd']),
    connect({ handle: 'Bad_Handle' }),
    connect({ displayName: 'x'.repeat(81) }),
    connect({ displayName: 'two\nlines' }),
    connect({ isAdmin: true }),
    connect({}, { transport: 'poll' }),
    page.control({ agentId: 'a', verb: 'restart' as never }),
    page.verify({ connectionId: 'c', force: true } as never),
  ];
  for (const call of refused) await expect(call).rejects.toMatchObject({ code: 'BAD_REQUEST' });
  expect(never).not.toHaveBeenCalled();
});

/**
 * A missing code is passed as null, as in the `revoked` case, so that only the kind can decide.
 */
const refusal = (kind: ConstructorParameters<typeof ConnectorError>[0], code?: string) =>
  new ConnectorError(kind, 'no', { code: code ?? null });

// The pairs show the narrower code winning over the kind and the fall back to it: `conflict` with
// `connection_limit` keeps its own code, while `conflict` with `other` reads as plain `conflict`.
// An error that is in no table gives undefined.
test.each([
  [refusal('conflict', 'connection_limit'), 'connection_limit'],
  [refusal('conflict', 'other'), 'conflict'],
  [refusal('invalid', 'message_too_large'), 'too_large'],
  [refusal('paused', 'signed_out'), 'signed_out'],
  [refusal('paused', 'blocked'), 'connector_unavailable'],
  [refusal('revoked'), 'connection_gone'],
  [new InvalidAgentInputError('no', { reason: 'too_large' }), 'too_large'],
  [new HandleTakenError('kim'), 'handle_taken'],
  [new TypeError('a fault'), undefined],
])('%s reads as %s', (error, code) => {
  expect(codeOf(error)).toBe(code);
});

test('the page hears of its own thread and of all agents, and leaves no listener behind', async () => {
  const page = pageOf();
  // Counted first and compared at the end, since other listeners may already be on the shared
  // emitter.
  const before = persistentAgentEvents.listenerCount(PERSISTENT_AGENTS_CHANNEL);
  const changes = (await page.onAgentsChanged())[Symbol.asyncIterator]();
  const thread = (await page.onThreadEvent({ agentId: 'a' }))[Symbol.asyncIterator]();
  // Both reads are started before anything is emitted, and awaited only afterwards.
  const heard = [changes.next(), thread.next()];
  emitPersistentAgentsChanged({ kind: 'unread', agentId: 'b' });
  // The event of agent `b` goes out first. If the stream for `a` let it through, it would be the
  // first value read and the test would fail.
  for (const agentId of ['b', 'a']) emitPersistentAgentThreadEvent({ agentId, kind: 'read', messageIds: [] });
  expect((await Promise.all(heard)).map(({ value }) => value)).toMatchObject([
    { kind: 'unread', agentId: 'b' },
    { kind: 'read', agentId: 'a' },
  ]);
  // Ending the iterators is what must take their listeners off the emitter.
  await Promise.all([changes.return?.(), thread.return?.()]);
  expect(persistentAgentEvents.listenerCount(PERSISTENT_AGENTS_CHANNEL)).toBe(before);
});
