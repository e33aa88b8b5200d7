/** What the summarizer says about a quiet session. Its replies and stored rows are read by the same two functions. */

/** Whether the session waits for an answer, has done what was asked, or stopped with work left. */
export const SESSION_TRIAGE_STATES = ['needs_input', 'done', 'unfinished'] as const;
export type SessionTriageState = (typeof SESSION_TRIAGE_STATES)[number];

export function parseTriageState(value: unknown): SessionTriageState | null {
  return SESSION_TRIAGE_STATES.find((state) => state === value) ?? null;
}

/** The question that the session waits on; null when there is no text to show. */
export function parseWaitingOn(value: unknown): string | null {
  return typeof value === 'string' && value.trim() !== '' ? value : null;
}
