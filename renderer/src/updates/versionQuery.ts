import { queryOptions } from '@tanstack/react-query';
import { openEnvelope } from '../data/answers';

/** Which program this is. It stays the same until it starts anew. */
export const versionQuery = queryOptions({
  queryKey: ['version'],
  queryFn: async () => openEnvelope(await window.desktopApi.app.getVersionInfo()),
  staleTime: Number.POSITIVE_INFINITY,
});
