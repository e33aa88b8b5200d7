import { queryOptions } from '@tanstack/react-query';
import { requests } from '../data/requests';

/** Which program this is. It stays the same until it starts anew. */
export const versionQuery = queryOptions({
  queryKey: ['version'],
  queryFn: () => requests.app.getVersionInfo(),
  staleTime: Number.POSITIVE_INFINITY,
});
