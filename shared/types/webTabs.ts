/**
 * Draws a random UUID, so ids need no shared counter.
 */
export function makeWebTabId(): string {
  return crypto.randomUUID();
}
