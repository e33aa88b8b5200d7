import { isRecord } from '../../../shared/utils/isRecord';
import { timeOfDay } from '../components/time';

/** An agent's model has refused it, and the agent will ask again by itself. */
export interface Retry {
  reason: 'signedOut' | 'limit' | 'tooFast' | 'other';
  nextAt: number;
}

/** A limit that has been used up opens again after minutes or hours, and not after a breath. */
const SHORTEST_LIMIT_MS = 60_000;

/** What a piece of an agent's output says of that. */
export function retryOf(output: unknown, now: number): Retry | undefined {
  if (!isRecord(output) || output.subtype !== 'api_retry') return undefined;
  const { error, retry_delay_ms: told } = output;
  const delayMs = typeof told === 'number' ? told : 0;
  return { reason: reasonOf(error, delayMs), nextAt: now + delayMs };
}

function reasonOf(error: unknown, delayMs: number): Retry['reason'] {
  if (error === 'authentication_failed') return 'signedOut';
  if (error !== 'rate_limit') return 'other';
  return delayMs < SHORTEST_LIMIT_MS ? 'tooFast' : 'limit';
}

/** Why the agent stands still: "is not signed in", for after its name. */
export function standstillInWords({ reason, nextAt }: Retry): string {
  if (reason === 'signedOut') return 'is not signed in';
  if (reason === 'limit') return `has used its limit, and goes on at ${timeOfDay(nextAt)}`;
  if (reason === 'tooFast') return 'has asked its model too often, and tries again by itself';
  return 'gets no answer from its model, and tries again by itself';
}

/** The same where there is little room. */
export function standstillInShort({ reason, nextAt }: Retry): string {
  if (reason === 'signedOut') return 'not signed in';
  if (reason === 'limit') return `limit used until ${timeOfDay(nextAt)}`;
  return reason === 'tooFast' ? 'its model asks it to wait' : 'its model does not answer';
}
