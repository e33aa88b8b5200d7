/**
 * This computer's sign-in to the cloud, and how everything that builds on it talks to the cloud.
 *
 * Start with cloudAccountService.ts, which owns the sign-in and its token.
 *   accountHandle        what others see of it: the device, its token, its events
 *   signIn               one walk through the browser, with pkce and loopbackCallback
 *   cloudAccountStore    the one row in the database
 *   accountsHttpClient   the account side of the cloud
 *   cloudRequest         one call; each client makes its own error of a failure
 *   shellFetch, backoff  what the calls go out on, and how long to wait before the next attempt
 */
export type { CloudAccountHandle, CloudDevice } from './accountHandle';
export { AccountsHttpClient } from './accountsHttpClient';
export { computeBackoffMs, DEFAULT_RATE_LIMIT_BACKOFF_MS } from './backoff';
export { CloudAccountService } from './cloudAccountService';
export { CloudAccountStore } from './cloudAccountStore';
export {
  type CloudAnswer,
  CloudCallError,
  type CloudFailureKind,
  type CloudRequest,
  cloudRequest,
} from './cloudRequest';
export { createShellFetch } from './shellFetch';
