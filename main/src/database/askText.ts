import { createHash } from 'node:crypto';

/**
 * Tells whether a session asks the same question again. The user's dismissal stores it, and the board compares
 * it with the current question, so a repeated one stays hidden.
 */
export function hashAskText(text: string): string {
  return createHash('sha256').update(text.trim()).digest('hex');
}
