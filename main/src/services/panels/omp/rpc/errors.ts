/** The process, its pipes, or a call at the wrong time. */
export class OmpRpcTransportError extends Error {
  override readonly name = 'OmpRpcTransportError';
}

/** What OMP wrote is not what was agreed. */
export class OmpRpcProtocolError extends Error {
  override readonly name = 'OmpRpcProtocolError';
}

/** OMP refused a command. */
export class OmpRpcCommandError extends Error {
  override readonly name = 'OmpRpcCommandError';

  constructor(
    readonly command: string,
    /** Why, in OMP's words. */
    readonly error: string,
    readonly code?: string | number,
  ) {
    super(error || `omp refused the command "${command}"`);
  }
}

/** The process ended although nobody had asked it to. */
export class OmpRpcExitedError extends Error {
  override readonly name = 'OmpRpcExitedError';

  constructor(
    readonly code: number | null,
    readonly signal: NodeJS.Signals | null,
    /** The last it wrote to standard error. */
    lastWords: string,
  ) {
    const how = signal ? `was ended by ${signal}` : `ended with exit code ${code}`;
    super(lastWords ? `omp ${how}: ${lastWords}` : `omp ${how}`);
  }
}
