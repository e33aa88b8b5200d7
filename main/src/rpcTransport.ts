/** Serves the typed RPC tree to the page, over one channel of the messaging. */
import { setImmediate as nextRound } from 'node:timers/promises';
import { callTRPCProcedure, getTRPCErrorFromUnknown, getTRPCErrorShape, type TRPCError } from '@trpc/server';
import { z } from 'zod';
import { RPC_CHANNEL } from '../../shared/bridge';
import { type RpcError, type RpcFromPage, type RpcToPage, rpcTransformer } from '../../shared/rpcWire';
import type { LoggerLike } from '../../shared/types/seams';
import type { AppRouter } from './orchestrator/rpc/appRouter';
import type { RpcContext } from './orchestrator/rpc/context';
import type { MessageEvent, Messaging } from './shell';

/**
 * The calls alone, without the stop messages, for the functions that run a procedure.
 */
type RpcCall = RpcFromPage & { type: 'call' };

export interface RpcTransportDeps {
  messaging: Messaging;
  router: AppRouter;
  /** Asked for each call, so that it can tell what holds at that moment. */
  createContext: () => RpcContext;
  /**
   * Hears of malformed messages and internal errors. Other refusals go to the page only.
   */
  logger: LoggerLike;
}

const fromPageSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('call'),
    id: z.number(),
    kind: z.enum(['query', 'mutation', 'subscription']),
    path: z.string(),
    input: z.object({ form: z.enum(['plain', 'noted', 'text']), value: z.unknown().optional() }),
  }),
  z.object({ type: z.literal('stop'), id: z.number() }),
]);

/** Answers the function that stops serving. */
export function serveRpc(deps: RpcTransportDeps): () => void {
  // The subscriptions of one document, by the id it gave them. Two documents may well use the same ids.
  const subscriptions = new WeakMap<AbortSignal, Map<number, AbortController>>();

  return deps.messaging.on(RPC_CHANNEL, (event, raw: unknown) => {
    const parsed = fromPageSchema.safeParse(raw);
    if (!parsed.success) {
      // Names the place and not the value: a bad `form` is reported as `input.form`. The path is
      // empty when the message is no object at all. The page gets no reply, as there may be no
      // usable id to answer to.
      const field = parsed.error.issues[0]?.path.join('.');
      return deps.logger.warn(`[RPC] A message from the page makes no sense at "${field}"`);
    }
    const message = parsed.data as RpcFromPage;
    // Keyed by the document's signal, which every message of that document brings along. The weak
    // map lets the entry go together with the signal.
    let ofDocument = subscriptions.get(event.documentGone);
    if (!ofDocument) subscriptions.set(event.documentGone, (ofDocument = new Map()));

    // A stop for an id that is unknown or has already ended does nothing. Queries and mutations
    // are not in the map, so they cannot be stopped this way.
    if (message.type === 'stop') return ofDocument.get(message.id)?.abort();
    if (message.kind !== 'subscription') return void answer(deps, message, event);
    const stopped = new AbortController();
    ofDocument.set(message.id, stopped);
    // Either the page's stop or the end of the document ends the subscription.
    const signal = AbortSignal.any([stopped.signal, event.documentGone]);
    void stream(deps, message, event, signal).finally(() => ofDocument.delete(message.id));
  });
}

async function answer(deps: RpcTransportDeps, call: RpcCall, event: MessageEvent): Promise<void> {
  try {
    // Serialising happens inside the `try`, so a value that cannot be sent becomes an error for
    // the caller instead of a call without an answer.
    const value = rpcTransformer.serialize(await callProcedure(deps, call, event.documentGone));
    reply(event, { type: 'answer', id: call.id, value });
  } catch (error) {
    reply(event, { type: 'error', id: call.id, error: describeError(deps, call, error) });
  }
}

async function stream(
  deps: RpcTransportDeps,
  call: RpcCall,
  event: MessageEvent,
  signal: AbortSignal,
): Promise<void> {
  const { id } = call;
  try {
    // The cast holds for procedures that yield their events. Anything that is not iterable throws
    // on the next line and is reported as an error.
    const source = (await callProcedure(deps, call, signal)) as AsyncIterable<unknown>;
    const iterator = source[Symbol.asyncIterator]();
    // The first pull attaches the listener. Only then may the page ask for what there is already.
    let next = iterator.next();
    let isRefused = false;
    // Keeps an early failure from counting as an unhandled rejection while the next round is
    // awaited. The error is not lost: the loop awaits the same promise and throws it again.
    next.catch(() => {
      isRefused = true;
    });
    // Gives a subscription that fails at once the time to do so. The page then hears `error`
    // without a `started` before it.
    await nextRound();
    if (!isRefused) reply(event, { type: 'started', id });

    // The next pull begins only after the current event has been sent, so events keep their order.
    // Two events give `started`, `event`, `event`, `end`.
    for (let step = await next; !step.done; step = await next) {
      reply(event, { type: 'event', id, value: rpcTransformer.serialize(step.value) });
      next = iterator.next();
    }
    reply(event, { type: 'end', id });
  } catch (error) {
    reply(event, { type: 'error', id, error: describeError(deps, call, error) });
  }
}

function callProcedure(
  { router, createContext }: RpcTransportDeps,
  { path, kind, input }: RpcCall,
  signal: AbortSignal,
): Promise<unknown> {
  // Deserialised only when the procedure asks for its input, so input that cannot be read fails as
  // part of the call.
  const getRawInput = async () => rpcTransformer.deserialize(input);
  return callTRPCProcedure({
    router,
    path,
    type: kind,
    getRawInput,
    ctx: createContext(),
    signal,
    batchIndex: 0,
  });
}

function reply(event: MessageEvent, message: RpcToPage): void {
  event.reply(RPC_CHANNEL, message);
}

/** Inputs never reach the log: they carry keys, sign-in codes and secret answers. */
function describeError(
  { router, logger }: RpcTransportDeps,
  { path, kind }: RpcCall,
  thrown: unknown,
): RpcError {
  // Errors of tRPC keep their code; anything else thrown becomes `INTERNAL_SERVER_ERROR` with its
  // message. A `CONFLICT` is therefore not logged, while a failed disk access is.
  const error: TRPCError = getTRPCErrorFromUnknown(thrown);
  if (error.code === 'INTERNAL_SERVER_ERROR') logger.error(`[RPC] ${path} failed: ${error.message}`);
  // Input and context are withheld from the router's error formatter too, so they cannot end up in
  // the reply.
  return getTRPCErrorShape({
    config: router._def._config,
    error,
    type: kind,
    path,
    input: undefined,
    ctx: undefined,
  });
}
