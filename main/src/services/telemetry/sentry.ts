import { createRequire } from 'node:module';
import { arch, cpus, release, totalmem, type } from 'node:os';
import type { BaseTransportOptions, ClientOptions, Transport } from '@sentry/core';
import type { ServerRuntimeClient } from '@sentry/core/server';

const require = createRequire(import.meta.url);

/** Loading it takes a while that a start which reports nothing should not pay. */
export function loadSentry(): typeof import('@sentry/core') {
  return require('@sentry/core');
}

function loadSentryServer(): typeof import('@sentry/core/server') {
  return require('@sentry/core/server');
}

export type CreateTransport = (options: BaseTransportOptions) => Transport;

export type SentryOptions = Pick<
  ClientOptions,
  'environment' | 'release' | 'beforeSend' | 'beforeBreadcrumb'
> & {
  dsn: string;
  transport: CreateTransport;
  integrations: ClientOptions['integrations'];
};

/** A client that knows what it runs on and nothing else of the computer, not even its name. */
export function makeSentryClient(options: SentryOptions): ServerRuntimeClient {
  const { ServerRuntimeClient, nodeStackLineParser } = loadSentryServer();
  const client = new ServerRuntimeClient({
    ...options,
    platform: 'node',
    runtime: { name: 'node', version: process.version },
    sendClientReports: false,
    stackParser: loadSentry().createStackParser(nodeStackLineParser()),
  });
  client.addEventProcessor((event) => ({
    ...event,
    contexts: {
      os: { name: type(), version: release() },
      device: { arch: arch(), memory_size: totalmem(), processor_count: cpus().length },
      ...event.contexts,
    },
  }));
  return client;
}

export const makeFetchTransport: CreateTransport = (options) =>
  loadSentry().createTransport(options, async ({ body }) => {
    const { status, headers } = await fetch(new URL(address(options)), {
      method: 'POST',
      body: typeof body === 'string' ? body : new Uint8Array(body),
    });
    return {
      statusCode: status,
      headers: {
        'x-sentry-rate-limits': headers.get('x-sentry-rate-limits'),
        'retry-after': headers.get('retry-after'),
      },
    };
  });

function address(options: BaseTransportOptions): string {
  return (options as BaseTransportOptions & { url: string }).url;
}
