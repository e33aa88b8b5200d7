/** A script in a page was still running when its time was over. An endless one has been ended. */
export class ScriptTimeoutError extends Error {
  override readonly name = 'ScriptTimeoutError';
}
