/** What can go wrong with outside agents. Callers tell these errors apart by their names. */
import type { ConnectorAvailability } from '../../../../shared/types/persistentAgents';
import { errorMessage } from '../../utils/errorMessage';

/**
 * `asConnectorError` falls back to `permanent` for whatever did not come as a `ConnectorError`.
 */
export type ConnectorErrorKind =
  | 'auth'
  | 'device_auth'
  | 'paused'
  | 'rate_limited'
  | 'retryable'
  | 'not_found'
  | 'revoked'
  | 'invalid'
  | 'conflict'
  | 'permanent'
  | 'upgrade_required';

/**
 * Each detail may be left out; the constructor of `ConnectorError` fills in what is missing.
 */
export interface ConnectorErrorDetails {
  code?: string | null;
  /**
   * Null says that no waiting time is known, which is not the same as 0.
   */
  retryAfterMs?: number | null;
  /** Whether a message may have arrived all the same. False only when it certainly has not. */
  maybeDelivered?: boolean;
  httpStatus?: number;
  cause?: unknown;
}

/** The failure of every operation of a connector. Its message may be shown. */
export class ConnectorError extends Error {
  override readonly name = 'ConnectorError';
  readonly code: string | null;
  readonly retryAfterMs: number | null;
  readonly maybeDelivered: boolean;
  readonly httpStatus: number | undefined;

  /**
   * `maybeDelivered` is true unless the thrower says otherwise, so forgetting it leaves the
   * arrival open instead of denying it. These defaults stand in for undefined alone.
   */
  constructor(
    readonly kind: ConnectorErrorKind,
    message: string,
    {
      code = null,
      retryAfterMs = null,
      maybeDelivered = true,
      httpStatus,
      cause,
    }: ConnectorErrorDetails = {},
  ) {
    super(message, { cause });
    this.code = code;
    this.retryAfterMs = retryAfterMs;
    this.maybeDelivered = maybeDelivered;
    this.httpStatus = httpStatus;
  }
}

/** Whatever else was thrown is a fault that nobody expected. */
export function asConnectorError(error: unknown): ConnectorError {
  // An error that is one already passes through as the same object and keeps its kind, delay and
  // delivery flag. Another one is wrapped with the defaults: no code, no delay, and a message that
  // may have arrived. What was thrown stays reachable as `cause`.
  return error instanceof ConnectorError
    ? error
    : new ConnectorError('permanent', errorMessage(error), { cause: error });
}

/**
 * The common base of the refusals below. It is not exported, so other modules recognise the whole
 * group through `isNamedCoreError`.
 */
abstract class PersistentAgentError extends Error {}

/**
 * False for a `ConnectorError`, which extends `Error` directly: a failure of a connector is not a
 * refusal by the core.
 */
export function isNamedCoreError(error: unknown): error is Error {
  return error instanceof PersistentAgentError;
}

export class AgentNotFoundError extends PersistentAgentError {
  /**
   * A literal, so the name that callers compare stays the same even if a bundler renames the
   * class. The subclasses below do likewise.
   */
  override readonly name = 'AgentNotFoundError';

  constructor(readonly agentId: string) {
    super('This agent is no longer there.');
  }
}

export type NotSendableReason = 'archived' | 'no_connection' | 'revoked';

/**
 * The `Record` type demands a sentence for each reason, so a reason added to the union without one
 * does not compile.
 */
const NOT_SENDABLE: Record<NotSendableReason, string> = {
  archived: 'This agent was put away.',
  no_connection: 'This agent is not connected.',
  revoked: 'This agent was disconnected. Connect it again to write to it.',
};

export class AgentNotSendableError extends PersistentAgentError {
  override readonly name = 'AgentNotSendableError';

  /**
   * The reason stays readable on the error, so callers can branch on it instead of on the
   * sentence.
   */
  constructor(readonly reason: NotSendableReason) {
    super(NOT_SENDABLE[reason]);
  }
}

export class ConnectionNotFoundError extends PersistentAgentError {
  override readonly name = 'ConnectionNotFoundError';

  constructor(readonly connectionId: string) {
    super('This connection is no longer there.');
  }
}

export class ConnectorNotRegisteredError extends PersistentAgentError {
  override readonly name = 'ConnectorNotRegisteredError';

  constructor(readonly connectorId: string) {
    super('This way of reaching agents is not available here.');
  }
}

export class ConnectorUnavailableError extends PersistentAgentError {
  override readonly name = 'ConnectorUnavailableError';

  /**
   * The sentence given with the availability goes first; the general one stands in when it is null
   * or undefined.
   */
  constructor(readonly availability: ConnectorAvailability) {
    super(availability.message ?? 'This agent cannot be reached now.');
  }
}

export class ControlNotSupportedError extends PersistentAgentError {
  override readonly name = 'ControlNotSupportedError';

  /**
   * Kept for callers; the message does not name the verb.
   */
  constructor(readonly verb: string) {
    super('This agent cannot be told that.');
  }
}

export class PairingNotSupportedError extends PersistentAgentError {
  override readonly name = 'PairingNotSupportedError';

  constructor(readonly connectorId: string) {
    super('This connection needs no code.');
  }
}

export class SwapInProgressError extends PersistentAgentError {
  override readonly name = 'SwapInProgressError';

  constructor(readonly agentId: string) {
    super('This agent is already moving to another connection.');
  }
}

export class NoSwapInProgressError extends PersistentAgentError {
  override readonly name = 'NoSwapInProgressError';

  /**
   * The one refusal about moves whose sentence the caller may replace, while the name to test for
   * stays the same.
   */
  constructor(
    readonly agentId: string,
    message = 'This agent is not moving to another connection.',
  ) {
    super(message);
  }
}

export class InvalidAgentInputError extends PersistentAgentError {
  override readonly name = 'InvalidAgentInputError';
  readonly reason: 'invalid' | 'too_large' | undefined;
  readonly field: string | undefined;

  /**
   * Both details may be left out and are then undefined. `field` says which input was refused,
   * `reason` in what way.
   */
  constructor(message: string, { reason, field }: { reason?: 'invalid' | 'too_large'; field?: string } = {}) {
    super(message);
    this.reason = reason;
    this.field = field;
  }
}

export class HandleTakenError extends PersistentAgentError {
  override readonly name = 'HandleTakenError';

  constructor(readonly handle: string) {
    // This sentence repeats what was typed, unlike those above that keep their value in a field
    // alone.
    super(`Another agent is called “${handle}” already.`);
  }
}

export class CredentialNotFoundError extends PersistentAgentError {
  override readonly name = 'CredentialNotFoundError';

  constructor(readonly credentialId: string) {
    super('This key is no longer there.');
  }
}

export class PersistentAgentsDisabledError extends PersistentAgentError {
  override readonly name = 'PersistentAgentsDisabledError';

  constructor() {
    super('Agents & Environments is turned off.');
  }
}
