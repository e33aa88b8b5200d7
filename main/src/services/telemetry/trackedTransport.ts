import type { Transport } from '@sentry/core';
import { errorMessage } from '../../utils/errorMessage';
import { envelopeEventId } from './envelopeQueue';

/** What became of one report. */
export type SendOutcome =
  | { kind: 'accepted' }
  | { kind: 'rejected'; status: number }
  | { kind: 'threw'; message: string }
  /** Neither delivered nor stored. */
  | { kind: 'dropped' }
  | { kind: 'queued' }
  /** Nothing was heard in time; it may still arrive. */
  | { kind: 'unknown' };

/** Waits for one report. The first outcome counts. */
export class SendTracker {
  readonly settled: Promise<SendOutcome>;
  private resolve: (outcome: SendOutcome) => void = () => {};

  constructor(readonly eventId: string) {
    this.settled = new Promise((resolve) => {
      this.resolve = resolve;
    });
  }

  settle(outcome: SendOutcome): void {
    this.resolve(outcome);
  }
}

/** "unknown" when nothing was heard by then, so that a hanging request hangs nobody else. */
export async function settleWithin(tracker: SendTracker, timeoutMs: number): Promise<SendOutcome> {
  const overdue = setTimeout(() => tracker.settle({ kind: 'unknown' }), timeoutMs);
  try {
    return await tracker.settled;
  } finally {
    clearTimeout(overdue);
  }
}

/**
 * Tells the tracker what becomes of its report. Reports of earlier runs pass through the same transport at the
 * same time; only the event's id tells them apart.
 */
export function makeTrackedTransport(
  inner: Transport,
  activeTracker: () => SendTracker | undefined,
  readQueuedIds: () => Promise<string[]>,
): Transport {
  const send: Transport['send'] = async (envelope) => {
    const tracker = activeTracker();
    if (tracker === undefined || tracker.eventId !== envelopeEventId(envelope)) return inner.send(envelope);
    try {
      const response = await inner.send(envelope);
      if (response.statusCode !== undefined) tracker.settle(judgeStatus(response.statusCode));
      else if ((await readQueuedIds()).includes(tracker.eventId)) tracker.settle({ kind: 'queued' });
      else tracker.settle({ kind: 'dropped' });
      return response;
    } catch (error) {
      tracker.settle({ kind: 'threw', message: errorMessage(error) });
      throw error;
    }
  };
  return { send, flush: (timeoutMs) => inner.flush(timeoutMs) };
}

function judgeStatus(status: number): SendOutcome {
  return status >= 200 && status < 300 ? { kind: 'accepted' } : { kind: 'rejected', status };
}
