import type { TelemetryEnvironment } from '../../../../shared/types/bugReport';
import { scrubBreadcrumb, scrubOutgoingEvent } from './scrub';
import { loadSentry, makeSentryClient } from './sentry';
import { storingTransport } from './storingTransport';

export interface ErrorReportingOptions {
  dsn: string;
  environment: TelemetryEnvironment;
  release: string;
  /** Where reports wait while there is no connection. */
  queueFolder: string;
}

export interface LostProcess {
  /** Which process: "page", "gpu" and the like. */
  type: string;
  reason: string;
}

export interface ErrorReporter {
  captureHandled(error: Error, tags: Record<string, string>, fingerprint: string[]): void;
  captureLostProcess(details: LostProcess): void;
}

/** From here on, failures that nobody catches are reported too. Call it once in a process. */
export function startErrorReporting(options: ErrorReportingOptions): ErrorReporter {
  const { dsn, environment, release, queueFolder } = options;
  const sentry = loadSentry();
  const client = makeSentryClient({
    dsn,
    environment,
    release,
    integrations: [
      sentry.eventFiltersIntegration(),
      sentry.functionToStringIntegration(),
      sentry.linkedErrorsIntegration(),
      sentry.dedupeIntegration(),
    ],
    beforeSend: scrubOutgoingEvent,
    beforeBreadcrumb: scrubBreadcrumb,
    transport: storingTransport(queueFolder),
  });
  sentry.setCurrentClient(client);
  client.init();
  // A rejection that nobody handles arrives here as well.
  process.on('uncaughtException', (error) => {
    sentry.captureException(error, { mechanism: { type: 'onuncaughtexception', handled: false } });
  });
  return {
    captureHandled: (error, tags, fingerprint) => void sentry.captureException(error, { tags, fingerprint }),
    captureLostProcess: ({ type, reason }) =>
      void sentry.captureEvent({
        platform: 'native',
        level: 'fatal',
        message: `The ${type} process is gone: ${reason}`,
        tags: { 'exit.reason': reason, process: type },
      }),
  };
}
