/** Cuts a conversation into sittings, and settles how many of them one summary covers. */
import { parseTimestamp } from '../../../../shared/utils/timestamps';

/**
 * How long a session has to be quiet before it is summarized. The same pause parts two sittings, so that the last
 * one is over by then.
 */
export const SESSION_SUMMARY_IDLE_MS = 5 * 60_000;

/** The model writes one sentence for each. */
export const SITTINGS_PER_SUMMARY = 5;

export interface SpokenTurn {
  /** Of the stored message. */
  id: number;
  role: 'user' | 'assistant';
  content: string;
  timestamp: string;
}

/** Messages with no long pause between them, in their order. Never empty. */
export type Sitting = readonly SpokenTurn[];

export function segmentIntoSittings(messages: readonly SpokenTurn[]): Sitting[] {
  const sittings: SpokenTurn[][] = [];
  let saidLastAt = 0;
  for (const message of messages) {
    const saidAt = parseTimestamp(message.timestamp).getTime();
    const current = sittings.at(-1);
    if (!current || saidAt - saidLastAt > SESSION_SUMMARY_IDLE_MS) sittings.push([message]);
    else current.push(message);
    saidLastAt = saidAt;
  }
  return sittings;
}

export interface SummaryShare {
  billable: Sitting[];
  /** The last message that they hold. Nothing behind it counts as summarized. */
  watermark: number;
  isComplete: boolean;
}

/** The oldest sittings, as many as one call may cover. Null when there is nothing to summarize. */
export function computeWatermarkStop(
  sittings: readonly Sitting[],
  cap = SITTINGS_PER_SUMMARY,
): SummaryShare | null {
  const billable = sittings.slice(0, cap);
  const watermark = billable.at(-1)?.at(-1)?.id;
  if (watermark === undefined) return null;
  return { billable, watermark, isComplete: billable.length === sittings.length };
}

/** Joins the oldest sittings until no more than `cap` are left. No message is dropped. */
export function mergeSegmentsToCap(
  segments: readonly Sitting[],
  cap: number,
): { segments: Sitting[]; mergedCount: number } {
  if (segments.length <= cap) return { segments: segments.map((sitting) => [...sitting]), mergedCount: 0 };
  const mergedCount = segments.length - cap + 1;
  const [oldest, rest] = [segments.slice(0, mergedCount), segments.slice(mergedCount)];
  return { segments: [oldest.flat(), ...rest.map((sitting) => [...sitting])], mergedCount };
}
