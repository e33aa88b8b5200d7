/**
 * This computer's sign-in to the cloud, and how everything that builds on it talks to the cloud.
 *
 *   accountHandle   what others see of the sign-in: the device, its token, its events
 *   cloudRequest    one call; each client makes its own error of a failure
 *   backoff         how long to wait before the next attempt
 */
export type { CloudAccountHandle, CloudAccountState, CloudDevice } from './accountHandle';
export { computeBackoffMs, DEFAULT_RATE_LIMIT_BACKOFF_MS } from './backoff';
export { type CloudAnswer, type CloudRequest, cloudRequest } from './cloudRequest';
