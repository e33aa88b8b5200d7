/** What the cloud answers instead of doing what it was asked for. */
export class CloudRefusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    readonly details?: Record<string, unknown>,
    readonly retryAfterSeconds?: number,
  ) {
    super(code);
  }
}
