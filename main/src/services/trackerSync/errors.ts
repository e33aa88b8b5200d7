import {
  providerNeedsSecret,
  TrackerError,
  type TrackerProvider,
} from '../../../../shared/types/trackerSync';
import { errorMessage } from '../../utils/errorMessage';
import { HttpRequestError } from '../../utils/httpRequest';
import type { TrackerIssue } from './adapterTypes';

/** The tracker failed or refused. A failure whose outcome is open has no status. */
export class TrackerApiError extends TrackerError {
  override name = 'TrackerApiError';
  readonly code = 'tracker_failed';

  constructor(
    readonly provider: TrackerProvider,
    /** HTTP. */
    readonly status: number | null,
    message: string,
    /** How long the tracker asks to be left alone. */
    readonly retryAfterMs?: number,
    options?: ErrorOptions,
  ) {
    super(`[${provider}] ${message}`, options);
  }
}

/** A listing that broke off after it had read the issues whose last change is the oldest. */
export class TrackerListingCutOffError extends TrackerApiError {
  override name = 'TrackerListingCutOffError';

  constructor(
    { provider, status, message, retryAfterMs }: TrackerApiError,
    readonly issues: TrackerIssue[],
  ) {
    const reason = message.replace(`[${provider}] `, '');
    const outcome = `${issues.length} issues were read before, and the next pass goes on after them`;
    super(provider, status, `${reason}; ${outcome}`, retryAfterMs);
  }
}

/** Only the user can mend this: the connection pauses until there is another key, or a workspace where one was. */
export class TrackerAuthError extends TrackerError {
  override name = 'TrackerAuthError';
  readonly code: 'tracker_key_refused' | 'tracker_workspace_unusable';

  constructor(
    readonly provider: TrackerProvider,
    readonly status: number | null,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
    this.code = providerNeedsSecret(provider) ? 'tracker_key_refused' : 'tracker_workspace_unusable';
  }
}

/** A key of another workspace would point every link at a stranger's issue. */
export class TrackerIdentityMismatchError extends TrackerError {
  override name = 'TrackerIdentityMismatchError';
  readonly code = 'tracker_identity_mismatch';

  constructor(
    readonly expectedWorkspaceId: string | null,
    readonly actualWorkspaceId: string,
  ) {
    super(
      `this API key authorizes a different workspace (${actualWorkspaceId}) than this connection is connected to ` +
        `(${expectedWorkspaceId ?? 'unknown'}). Use a key for the connected workspace, or connect the other ` +
        'workspace as a new connection.',
    );
  }
}

export class TrackerConnectionNotFoundError extends TrackerError {
  override name = 'TrackerConnectionNotFoundError';
  readonly code = 'tracker_connection_not_found';

  constructor(readonly connectionId: string) {
    super(`There is no tracker connection ${connectionId}.`);
  }
}

/** Only a workspace on this computer can be replaced by another one. */
export class TrackerRecoveryUnavailableError extends TrackerError {
  override name = 'TrackerRecoveryUnavailableError';
  readonly code = 'tracker_recovery_unavailable';

  constructor(readonly provider: TrackerProvider) {
    super(`A ${provider} connection has no local workspace to recover.`);
  }
}

/** Taking over a new workspace would tear a sound connection from its issues. */
export class TrackerNotReplacedError extends TrackerError {
  override name = 'TrackerNotReplacedError';
  readonly code = 'tracker_not_replaced';

  constructor(detail: string) {
    super(`There is no new workspace to take over: ${detail}`);
  }
}

/** There is no usable key or folder to ask the tracker with. */
export class TrackerCredentialsError extends TrackerError {
  override name = 'TrackerCredentialsError';
  readonly code = 'tracker_credentials';
}

/** Nothing weaker than the keychain may hold a key. */
export class TrackerKeychainError extends TrackerError {
  override name = 'TrackerKeychainError';
  readonly code = 'tracker_no_keychain';
}

/** One issue cannot be two items of the backlog. */
export class TrackerSameIssueError extends TrackerError {
  override name = 'TrackerSameIssueError';
  readonly code = 'tracker_same_issue';
}

/** The issue has changed since it was read, and nothing was written. */
export class TrackerRevisionMismatchError extends TrackerError {
  override name = 'TrackerRevisionMismatchError';
  readonly code = 'tracker_revision_mismatch';

  constructor(
    readonly provider: TrackerProvider,
    externalId: string,
  ) {
    super(`[${provider}] ${externalId} has changed since it was read.`);
  }
}

/** What is stored of a connection cannot drive a pass. */
export class TrackerSyncConfigError extends TrackerError {
  override name = 'TrackerSyncConfigError';
  readonly code = 'tracker_configuration';
}

/** Why a request has no answer. */
export function describeTransportFailure(error: unknown, timeoutMs: number): string {
  const hasTimedOut =
    (error instanceof HttpRequestError && error.code === 'timeout') ||
    (error instanceof Error && error.name === 'TimeoutError');
  return hasTimedOut ? `timed out after ${timeoutMs}ms` : errorMessage(error);
}
