/** The typed RPC tree of the main process, over the bridge. The page itself calls it through data/mainProcess.ts. */
import { createTRPCClient, TRPCClientError, type TRPCLink } from '@trpc/client';
import type { AnyTRPCRouter } from '@trpc/server';
import { observable } from '@trpc/server/observable';
import type { AppRouter } from '../../main/src/orchestrator/rpc/appRouter';
import type { DesktopRpc } from '../../shared/bridge';
import { type RpcFromPage, type RpcToPage, rpcTransformer } from '../../shared/rpcWire';

/**
 * Answers as the main process gives them. News that come with an answer are told before its promise settles; whoever has
 * to know which came first gives `onArrival` in the context of the call.
 */
export function createRpcClient(transport: DesktopRpc) {
  return createTRPCClient<AppRouter>({ links: [bridgeLink(transport)] });
}

export function bridgeLink<Router extends AnyTRPCRouter>(transport: DesktopRpc): TRPCLink<Router> {
  const open = new Map<number, (message: RpcToPage) => void>();
  let lastId = 0;
  const tell = (message: RpcFromPage) => transport.send(message);
  transport.onMessage((message) => {
    const reply = message as RpcToPage;
    open.get(reply.id)?.(reply);
  });

  return () =>
    ({ op }) =>
      observable((observer) => {
        const id = ++lastId;
        const end = () => {
          open.delete(id);
          observer.complete();
        };
        open.set(id, (message) => {
          switch (message.type) {
            case 'started':
              return observer.next({ result: { type: 'started' } });
            case 'event':
              return observer.next({
                result: { type: 'data', data: rpcTransformer.deserialize(message.value) },
              });
            case 'answer':
              (op.context.onArrival as (() => void) | undefined)?.();
              observer.next({ result: { type: 'data', data: rpcTransformer.deserialize(message.value) } });
              return end();
            case 'end':
              observer.next({ result: { type: 'stopped' } });
              return end();
            case 'error':
              open.delete(id);
              return observer.error(TRPCClientError.from({ error: message.error }));
          }
        });
        tell({ type: 'call', id, kind: op.type, path: op.path, input: rpcTransformer.serialize(op.input) });
        return () => {
          if (open.delete(id) && op.type === 'subscription') tell({ type: 'stop', id });
        };
      });
}
