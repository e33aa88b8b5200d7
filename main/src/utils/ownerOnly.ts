/**
 * Access to what lies in the data folder. Conversations, settings and keys concern nobody else on this computer, and
 * the folder itself may be open when the user has chosen it.
 */
export const OWNER_ONLY_FOLDER = { recursive: true, mode: 0o700 } as const;
export const OWNER_ONLY_FILE = 0o600;
