/** The statuses that the column `sessions.status` may hold, and the steps between them. */

const ANY = ['pending', 'running', 'stopped', 'completed', 'failed'] as const;

/**
 * Every stored status may follow every other one, itself included: a follow-up turn wakes a rested session,
 * and one rest may be written over another. What the table keeps out is any other value, such as a status
 * that is only shown.
 */
export const SESSION_ALLOWED_TRANSITIONS = {
  pending: ANY,
  running: ANY,
  stopped: ANY,
  completed: ANY,
  failed: ANY,
} as const;

export type SessionStatus = keyof typeof SESSION_ALLOWED_TRANSITIONS;

export const SESSION_STATUSES = Object.keys(SESSION_ALLOWED_TRANSITIONS) as SessionStatus[];

export function isSessionStatus(value: unknown): value is SessionStatus {
  return SESSION_STATUSES.some((status) => status === value);
}

export function isSessionTransitionAllowed(from: unknown, to: unknown): boolean {
  return isSessionStatus(from) && isSessionStatus(to) && SESSION_ALLOWED_TRANSITIONS[from].includes(to);
}

export class IllegalSessionTransitionError extends Error {
  override readonly name = 'IllegalSessionTransitionError';

  constructor(
    readonly from: string,
    readonly to: string,
    readonly sessionId?: string,
  ) {
    const session = sessionId ? ` (sessionId=${sessionId})` : '';
    super(`Illegal session status transition: ${from} -> ${to}${session}`);
  }
}
