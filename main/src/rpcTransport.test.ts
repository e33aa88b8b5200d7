/*
 * Tests the RPC transport from end to end: the page's real client talks to the real router through
 * a fake messaging. `serve` starts the transport once, and each `openDocument` adds a page with
 * its own client and its own signal for when it is gone. Calls travel from the client to the
 * registered listeners, and replies come back through the event that carried the call. The
 * approval events are a module-wide emitter, so the subscription test must leave no listener
 * behind.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createRpcClient } from '../../renderer/src/rpc';
import { eventually, insertRow, migratedDatabase, recordingLogger } from '../../test/builders';
import { appRouter } from './orchestrator/rpc/appRouter';
import { createContext, type RpcContext } from './orchestrator/rpc/context';
import { approvalEvents } from './orchestrator/rpc/events';
import { WorkflowRegistry } from './orchestrator/workflowRegistry';
import { serveRpc } from './rpcTransport';
import type { MessageEvent, MessageListener, Messaging } from './shell';

/** The main process's side, with a bridge for each document that a test opens. */
function serve(context: Partial<RpcContext> = {}) {
  const logger = recordingLogger();
  // All documents share these listeners, as they share the one main process; only the event tells
  // them apart.
  const listeners = new Set<MessageListener>();
  const messaging = {
    on: (_channel: string, listener: MessageListener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } as Messaging;
  serveRpc({ messaging, router: appRouter, logger, createContext: () => createContext(context) });

  const openDocument = () => {
    // Aborting this stands for a reload: the transport sees the signal, and replies no longer
    // reach the page.
    const gone = new AbortController();
    let receive: (message: unknown) => void = () => {};
    // The JSON round trip lets through only plain data, so a value that relies on its class or on
    // `undefined` fields does not pass by accident.
    const asSent = (value: unknown) => JSON.parse(JSON.stringify(value));
    const event = {
      documentGone: gone.signal,
      reply: (_channel: string, message: unknown) => !gone.signal.aborted && receive(asSent(message)),
    } as unknown as MessageEvent;
    const rpc = createRpcClient({
      send: (message) => listeners.forEach((listener) => listener(event, asSent(message) as never)),
      onMessage: (callback) => {
        // The client hands over its callback while it is created; until then replies go to a
        // function that does nothing.
        receive = callback;
        return () => {};
      },
    });
    return { rpc: rpc.halvoran, reload: () => gone.abort() };
  };
  return { logger, openDocument };
}

test('an answer and a refusal reach the caller as such', async () => {
  const { rpc } = serve().openDocument();
  expect(await rpc.health.mcpServer.query()).toEqual({ status: 'starting', restartAttempts: 0 });
  // No `configOps` was given to the context, so the procedure refuses, and both its words and its
  // code must survive the trip.
  await expect(rpc.config.get.query()).rejects.toMatchObject({
    message: 'configOps not wired into tRPC context',
    data: { code: 'PRECONDITION_FAILED' },
  });
});

test('a refusal carries its kind, whatever names stand in its words', async () => {
  const db = migratedDatabase();
  insertRow(db, 'workflows', { id: 'wf', project_id: null, name: 'Pages', spec_json: '{}' });
  insertRow(db, 'workflow_variants', { id: 'v', workflow_id: 'wf', label: 'For pages not found' });
  insertRow(db, 'workflow_variants', { id: 'w', workflow_id: 'wf', label: 'Other' });
  const workflowRegistry = new WorkflowRegistry(db, recordingLogger());
  const { rpc } = serve({ workflowRegistry }).openDocument();
  // The label contains "not found" on purpose: the code must still be `CONFLICT`, so it cannot be
  // derived from the message.
  const rename = rpc.variants.update.mutate({ variantId: 'w', label: 'For pages not found' });
  await expect(rename).rejects.toMatchObject({
    message: "WorkflowRegistry.updateVariant: a variant called 'For pages not found' already exists",
    data: { code: 'CONFLICT', reason: 'already_exists' },
  });
});

test('input that makes no sense reaches nobody, and the caller hears which field it was', async () => {
  const { rpc } = serve().openDocument();
  // Turned into a value, so that the same refusal can be examined twice.
  const refusal = await rpc.system.snapshot.query({ projectId: 'seven' as never }).catch((error) => error);
  expect(refusal).toMatchObject({
    message: 'projectId: Invalid input: expected number, received string',
    data: { code: 'BAD_REQUEST' },
  });
  // A stack would show the page the inner workings of the main process.
  expect(refusal.data).not.toHaveProperty('stack');
});

test('a fault is logged without the input', async () => {
  // A plain error has no RPC code, so it reaches the caller as an internal error. That is the one
  // kind the transport logs.
  const getConfig = () => Promise.reject(new Error('no such disk'));
  const { logger, openDocument } = serve({ configOps: { getConfig } as never });
  await expect(openDocument().rpc.config.get.query()).rejects.toMatchObject({
    data: { code: 'INTERNAL_SERVER_ERROR' },
  });
  // Compares the whole log, so an additional line with more detail would fail the test.
  expect(logger.lines).toEqual(['error: [RPC] halvoran.config.get failed: no such disk']);
});

test('a subscription hears what happens after it has started, and ends with its document', async () => {
  const { openDocument } = serve();
  const [first, second] = [openDocument(), openDocument()];
  const heard: [string, unknown][] = [];
  const subscribe = ({ rpc }: typeof first, name: string) =>
    new Promise<() => void>((resolve) => {
      const subscription = rpc.events.onApprovalCreated.subscribe(undefined, {
        onStarted: () => resolve(() => subscription.unsubscribe()),
        onData: (approval) => heard.push([name, approval]),
      });
    });
  // Both documents give their subscription the same id.
  const stopFirst = await subscribe(first, 'first');
  await subscribe(second, 'second');
  // Two events in direct succession: the second must not get lost while the first is on its way.
  // Two documents times two events make four entries.
  approvalEvents.emit('created', { id: 'a' });
  approvalEvents.emit('created', { id: 'b' });
  await eventually(() => heard).toHaveLength(4);
  expect(heard.filter(([name]) => name === 'first')).toEqual([
    ['first', { id: 'a' }],
    ['first', { id: 'b' }],
  ]);

  stopFirst();
  // One listener is left, so stopping the first did not touch the second, although both use the
  // same id.
  await eventually(() => approvalEvents.listenerCount('created')).toBe(1);
  // No stop message is sent here; the end of the document alone must remove the listener.
  second.reload();
  await eventually(() => approvalEvents.listenerCount('created')).toBe(0);
  // Gives a late message one more round to arrive before the count is checked again.
  await wait(0);
  expect(heard).toHaveLength(4);
});

test('without a user nothing but the health is answered', async () => {
  // Calls the router directly, past the transport, because the context with its empty user is what
  // matters here.
  const caller = appRouter.createCaller({ userId: '' }).halvoran;
  await expect(caller.mcps.list()).rejects.toMatchObject({ code: 'UNAUTHORIZED' });
  expect(await caller.health.mcpServer()).toMatchObject({ status: 'starting' });
});
