import type { Transport } from '@sentry/core';
import type { NodeOptions } from '@sentry/node';
import { EnvelopeQueue } from './envelopeQueue';
import { loadSentry, loadSentryCore } from './sentry';

type CreateTransport = NonNullable<NodeOptions['transport']>;

/**
 * Sends over the net, and keeps in `queueFolder` what cannot be sent. What lies there from earlier runs goes out
 * soon after the transport was made.
 */
export function storingTransport(queueFolder: string): CreateTransport {
  return (options): Transport => {
    const create = loadSentryCore().makeOfflineTransport(loadSentry().makeNodeTransport);
    const transport = create({ ...options, createStore: () => new EnvelopeQueue(queueFolder) });
    void transport.flush(); // without a time limit this begins with the stored ones
    return transport;
  };
}
