/** What the account refuses, in fixed words that a person may read. */
import { CLOUD_ERROR_NAMES, type CloudSignInFailureCode } from '../../../../shared/types/cloudAccount';

export class CloudNotAvailableError extends Error {
  /**
   * Field initialisers run after `super()`, so this replaces the inherited name "Error". Code that
   * compares names with `CLOUD_ERROR_NAMES` depends on both sides using the same constant.
   */
  override name = CLOUD_ERROR_NAMES.notAvailable;
  constructor() {
    super('halvoran cloud is not available: turn on Agents & Environments');
  }
}

export class CloudAlreadySignedInError extends Error {
  override name = CLOUD_ERROR_NAMES.alreadySignedIn;
  constructor() {
    super('This computer is already signed in to halvoran cloud');
  }
}

export class CloudSignInInProgressError extends Error {
  override name = CLOUD_ERROR_NAMES.signInInProgress;
  constructor() {
    super('A halvoran cloud sign-in is already in progress');
  }
}

export class CloudNotSignedInError extends Error {
  override name = CLOUD_ERROR_NAMES.notSignedIn;
  constructor() {
    super('This computer is not signed in to halvoran cloud');
  }
}

export class CloudSignInStartError extends Error {
  override name = CLOUD_ERROR_NAMES.signInStart;
  /**
   * The code is a field as well as part of the message, so callers can branch on it without
   * parsing text. `SignInRun.start` passes 'bad_origin', 'no_callback' or 'no_browser'.
   */
  constructor(readonly code: CloudSignInFailureCode) {
    super(`halvoran cloud sign-in could not start (${code})`);
  }
}
