/*
 * Follows one subscription over a stubbed bridge, from the call the page sends, through the
 * messages that come back, to the stop message. `sent` holds what leaves the page, and `receive`
 * plays the main process.
 */
import { expect, test, vi } from 'vitest';
import { type RpcFromPage, type RpcToPage, rpcTransformer } from '../../../shared/rpcWire';

test('a subscription says when it stands, brings its events, and ends with its reader', async () => {
  const sent: RpcFromPage[] = [];
  let receive: (message: RpcToPage) => void = () => {};
  vi.stubGlobal('window', {
    desktopRpc: {
      send: (message: RpcFromPage) => sent.push(message),
      onMessage: (listener: typeof receive) => {
        receive = listener;
      },
    },
  });
  // Imported only now, because mainProcess.ts reads `window.desktopRpc` while it loads.
  const { fromSubscription, mainProcess } = await import('./mainProcess');

  const heard: unknown[] = [];
  const stop = fromSubscription(
    mainProcess.events.onApprovalDecided,
    undefined,
  )({ onStarted: () => heard.push('started'), onEvent: (event) => heard.push(event) });
  const [call] = sent;
  expect(call).toMatchObject({
    type: 'call',
    kind: 'subscription',
    path: 'halvoran.events.onApprovalDecided',
  });
  // Replies must carry the id of the call, which is how they find their subscription.
  const id = call?.id ?? 0;
  receive({ type: 'started', id });
  // The value travels serialized, and the reader gets the plain object back.
  receive({ type: 'event', id, value: rpcTransformer.serialize({ approvalId: 'a', decision: 'allow' }) });
  expect(heard).toEqual(['started', { approvalId: 'a', decision: 'allow' }]);
  stop();
  expect(sent.at(-1)).toEqual({ type: 'stop', id });
});
