/** The process, its streams or its life went wrong. */
export class AppServerTransportError extends Error {
  override readonly name = 'AppServerTransportError';
}

/** The same as an exit, only that its output ended first. */
export class AppServerEndedError extends AppServerTransportError {
  constructor(options?: ErrorOptions) {
    super('Codex app-server stdout ended before the process exited', options);
  }
}

/** One side broke the rules of the protocol. */
export class AppServerProtocolError extends Error {
  override readonly name = 'AppServerProtocolError';
}

/** Codex refused one request, in its own words. */
export class AppServerRpcError extends Error {
  override readonly name = 'AppServerRpcError';

  constructor(
    message: string,
    readonly code: number,
    readonly data?: unknown,
  ) {
    super(message);
  }
}

export class AppServerExitedError extends Error {
  override readonly name = 'AppServerExitedError';

  constructor(
    readonly code: number | null,
    readonly signal: NodeJS.Signals | null,
    options?: ErrorOptions,
  ) {
    super(`Codex app-server exited ${signal ? `on ${signal}` : `with code ${code}`}`, options);
  }
}
