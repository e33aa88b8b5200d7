import {
  hashKey,
  type QueryFunction,
  type QueryKey,
  type UseQueryResult,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import { useEffect, useLayoutEffect, useRef } from 'react';
import { followLive, type Subscribe } from './liveFeed';

interface Query<Data, Key extends QueryKey> {
  queryKey: Key;
  queryFn?: QueryFunction<Data, Key>;
}

/** One feed per query, however many parts of the page show it. */
const feeds = new Map<string, { users: number; stop: () => void }>();

/**
 * A query that stays true: it is read once the subscription stands, and follows the events from then on.
 * `apply` puts an event into the data; without it, an event reads again. Without `subscribe`, because nobody looks,
 * the data stays as it is.
 */
export function useLiveQuery<Data, Event, Key extends QueryKey>(
  { queryKey, queryFn }: Query<Data, Key>,
  subscribe: Subscribe<Event> | undefined,
  apply?: (data: Data, event: Event) => Data,
): UseQueryResult<Data> {
  const client = useQueryClient();
  const latest = useRef({ queryKey, queryFn, subscribe, apply });
  useLayoutEffect(() => {
    latest.current = { queryKey, queryFn, subscribe, apply };
  });
  const key = hashKey(queryKey);
  const isFollowed = subscribe !== undefined;

  useEffect(() => {
    const query = latest.current;
    if (!isFollowed || !query.subscribe) return;
    const feed = feeds.get(key) ?? {
      users: 0,
      stop: followLive<Data, Event>({
        subscribe: query.subscribe,
        apply: query.apply,
        read: () =>
          client.fetchQuery<Data, Error, Data, Key>({
            queryKey: query.queryKey,
            queryFn: query.queryFn,
            staleTime: 0,
          }),
        show: (data) => client.setQueryData<Data, QueryKey>(query.queryKey, () => data),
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
  }, [key, client, isFollowed]);

  // The feed decides when to read; a reading of its own would miss what changes before the subscription stands.
  return useQuery<Data, Error, Data, Key>({ queryKey, queryFn, enabled: false });
}
