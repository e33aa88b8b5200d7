/** The sign-in of the user's own Claude agent, done from within the application. */

export interface ClaudeAccount {
  email: string | null;
  /** Such as "max". */
  subscriptionType: string | null;
}

export interface ClaudeAuthStatus extends ClaudeAccount {
  loggedIn: boolean;
}

export interface ClaudeSignInState {
  phase: 'idle' | 'starting' | 'awaiting-code' | 'verifying' | 'succeeded' | 'failed';
  /** Where the user signs in and gets the code. */
  authUrl: string | null;
  /** A sentence for the user, after a failure. */
  error: string | null;
  /** Known a moment after the success. */
  account: ClaudeAccount | null;
}
