import { createTRPCClient } from '@trpc/client';
import { createTRPCOptionsProxy } from '@trpc/tanstack-react-query';
import { bridgeLink } from '../rpc';
import type { Subscribe } from './liveFeed';
import { type OpenedRouter, openingLink } from './openingLink';
import { queryClient } from './queryClient';

const client = createTRPCClient<OpenedRouter>({ links: [openingLink, bridgeLink(window.desktopRpc)] });

/** Calls and subscriptions: `mainProcess.tasks.create.mutate(…)`. Each call answers its data, or rejects. */
export const mainProcess = client.halvoran;

/** The same as options for `useQuery`, `useMutation` and `useLiveQuery`: `queries.tasks.list.queryOptions(…)`. */
export const queries = createTRPCOptionsProxy<OpenedRouter>({ client, queryClient }).halvoran;

interface Subscribable {
  subscribe: (...args: never[]) => unknown;
}

/** Without callbacks, `subscribe` answers an iterator, whose type tells what the events are. */
type EventOf<Procedure extends Subscribable> =
  ReturnType<Procedure['subscribe']> extends AsyncIterable<infer Event> ? Event : never;

/** A subscription of the main process as the source of a live query. */
export function fromSubscription<Procedure extends Subscribable>(
  procedure: Procedure,
  input: Parameters<Procedure['subscribe']>[0],
): Subscribe<EventOf<Procedure>> {
  // With callbacks, it answers the way to end the subscription.
  const subscribe = procedure.subscribe as unknown as (
    input: unknown,
    callbacks: { onStarted: () => void; onData: (event: EventOf<Procedure>) => void; onError: () => void },
  ) => { unsubscribe: () => void };

  return ({ onStarted, onEvent }) => {
    // Where no news can be had, the page still shows how things stand.
    const subscription = subscribe(input, { onStarted, onData: onEvent, onError: onStarted });
    return () => subscription.unsubscribe();
  };
}
