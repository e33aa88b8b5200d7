import {
  hashKey,
  type QueryFunction,
  type QueryKey,
  type UseQueryResult,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import { useEffect, useLayoutEffect, useRef } from 'react';
import { followLive, type LiveHandlers } from './liveFeed';

interface LiveQuery<Data, Event> {
  queryKey: QueryKey;
  queryFn?: QueryFunction<Data>;
  subscribe: (handlers: LiveHandlers<Event>) => () => void;
  apply?: (data: Data, event: Event) => Data;
}

/** One feed per query, however many parts of the page show it. */
const feeds = new Map<string, { users: number; stop: () => void }>();

/** A query that stays true: it is read once its subscription stands, and follows the events from then on. */
export function useLiveQuery<Data, Event>(live: LiveQuery<Data, Event>): UseQueryResult<Data> {
  const client = useQueryClient();
  const latest = useRef(live);
  useLayoutEffect(() => {
    latest.current = live;
  });
  const key = hashKey(live.queryKey);

  useEffect(() => {
    const { queryKey, queryFn, subscribe, apply } = latest.current;
    const feed = feeds.get(key) ?? {
      users: 0,
      stop: followLive<Data, Event>({
        subscribe,
        apply,
        read: () => client.fetchQuery({ queryKey, queryFn, staleTime: 0 }) as Promise<Data>,
        show: (data) => client.setQueryData(queryKey, data),
      }),
    };
    feeds.set(key, feed);
    feed.users += 1;
    return () => {
      feed.users -= 1;
      if (feed.users > 0) return;
      feeds.delete(key);
      feed.stop();
    };
  }, [key, client]);

  // The feed decides when to read; otherwise the first reading would miss what changes before the subscription.
  return useQuery<Data>({ queryKey: live.queryKey, queryFn: live.queryFn, enabled: false });
}

/** A push channel of the bridge as the source of a live query. It stands as soon as it is asked for. */
export function fromPush<Event>(listen: (listener: (event: Event) => void) => () => void) {
  return ({ onStarted, onEvent }: LiveHandlers<Event>) => {
    const stop = listen(onEvent);
    onStarted();
    return stop;
  };
}
