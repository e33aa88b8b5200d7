/** By the ordinary timers, so that a test can set the clock. */
export function sleep(waitMs: number): Promise<void> {
  return new Promise((resolve) => void setTimeout(resolve, waitMs));
}
