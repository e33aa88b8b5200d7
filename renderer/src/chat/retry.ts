import { isRecord } from '../../../shared/utils/isRecord';
import { timeOfDay } from '../components/time';

/** An agent's model has refused it, and the agent will ask again by itself. */
export interface Retry {
  reason: 'signedOut' | 'limit' | 'other';
  nextAt: number;
}

const REASONS: Record<string, Retry['reason']> = { authentication_failed: 'signedOut', rate_limit: 'limit' };

/** What a piece of an agent's output says of that. */
export function retryOf(output: unknown, now: number): Retry | undefined {
  if (!isRecord(output) || output.subtype !== 'api_retry') return undefined;
  const { error, retry_delay_ms: delayMs } = output;
  return {
    reason: (typeof error === 'string' && REASONS[error]) || 'other',
    nextAt: now + (typeof delayMs === 'number' ? delayMs : 0),
  };
}

/** Why the agent stands still: "is not signed in", for after its name. */
export function standstillInWords({ reason, nextAt }: Retry): string {
  if (reason === 'signedOut') return 'is not signed in';
  if (reason === 'limit') return `has used its limit, and goes on at ${timeOfDay(nextAt)}`;
  return 'gets no answer from its model, and tries again by itself';
}

/** The same where there is little room. */
export function standstillInShort({ reason, nextAt }: Retry): string {
  if (reason === 'signedOut') return 'not signed in';
  return reason === 'limit' ? `limit used until ${timeOfDay(nextAt)}` : 'its model does not answer';
}
