import { EnvelopeQueue } from './envelopeQueue';
import { type CreateTransport, loadSentry, makeFetchTransport } from './sentry';

/**
 * Sends over the net, and keeps in `queueFolder` what cannot be sent. What lies there from earlier runs goes out
 * soon after the transport was made.
 */
export function storingTransport(queueFolder: string): CreateTransport {
  return (options) => {
    const create = loadSentry().makeOfflineTransport(makeFetchTransport);
    const transport = create({ ...options, createStore: () => new EnvelopeQueue(queueFolder) });
    void transport.flush(); // without a time limit this begins with the stored ones
    return transport;
  };
}
