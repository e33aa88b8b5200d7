import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import type { FetchLike } from '../../utils/httpRequest';

export interface ShellFetchOptions {
  getNet: () => { fetch: FetchLike };
  /** Gives the desktop a new network session for this and all later calls. */
  createFreshSessionFetch?: () => FetchLike;
  logger?: LoggerLike;
}

const LOST_NETWORK = /net::ERR_|network service|crashed/i;

/**
 * The desktop's own network, which knows proxies and certificates. When it has fallen over, the call is made once
 * more on a fresh session; that happens once, since a network that is really down falls over each time.
 */
export function createShellFetch({ getNet, createFreshSessionFetch, logger }: ShellFetchOptions): FetchLike {
  let hasRecovered = false;
  return async (url, options) => {
    try {
      return await getNet().fetch(url, options);
    } catch (error) {
      const isRepeatable =
        !hasRecovered && !options?.signal?.aborted && LOST_NETWORK.test(errorMessage(error));
      if (!isRepeatable || !createFreshSessionFetch) throw error;
      hasRecovered = true;
      const reason = { error: errorMessage(error) };
      logger?.warn('halvoran cloud: net fetch failed, retrying on a fresh session', reason);
      return createFreshSessionFetch()(url, options);
    }
  };
}
