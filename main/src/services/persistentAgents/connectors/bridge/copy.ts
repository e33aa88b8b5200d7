/** What people read about the Bridge, by cause. */
export const BRIDGE_COPY = {
  disabled: 'The Bridge is turned off on this computer.',
  signed_out: 'Sign in to halvoran cloud to use the Bridge.',
  locked: 'Waiting for the halvoran cloud sign-in to unlock.',
  secrets_unavailable: "This computer's keychain isn't available, so the Bridge is paused.",
  undecryptable: "halvoran can't read its saved sign-in on this computer. Try again or sign in again.",
  needs_sign_in: 'This computer was signed out of halvoran cloud. Sign in again; your threads are kept.',
  needs_update: 'Update halvoran to keep agent messages flowing',
  offline: 'Bridge offline · retrying',
  rate_limited: 'Bridge busy · retrying shortly',
  relay_unavailable: 'halvoran cloud is unavailable · retrying',
  other_account: 'Created while signed in to a different halvoran cloud account.',
  invalid_remote: "This connection's saved details can't be read. Disconnect it and connect again.",
  connection_limit: 'This account already has 20 Bridge connections. Disconnect one you no longer use first.',
} as const;

/**
 * Derived from the table's keys, so adding or removing an entry there changes this type with it,
 * and code that names a removed key stops compiling.
 */
export type BridgeCopyKey = keyof typeof BRIDGE_COPY;

/**
 * Narrows a plain string to a key of the table, so that a caller can index the table with it.
 */
export function isBridgeCopyKey(key: string): key is BridgeCopyKey {
  // Own keys only: with the `in` operator, an inherited name such as "toString" would pass and the
  // lookup would yield a function, not a sentence.
  return Object.hasOwn(BRIDGE_COPY, key);
}

/** `count` is the most that can be missing. */
export function gapNoteText(count: number): string {
  // Exactly 1 gets the singular sentence; 3 gives "Up to 3 messages".
  return count === 1
    ? 'A message from this agent expired on the halvoran Bridge before this computer collected it.'
    : `Up to ${count} messages from this agent expired on the halvoran Bridge before this computer collected them.`;
}
