/**
 * What leaves this computer about the program itself: error reports and usage counts, each only with the user's
 * consent, and the bug reports that a person writes and sends.
 *
 * Start with telemetry.ts, whose functions anybody may call; they do nothing while a service is off.
 *   errorReporter, usageAnalytics   the two services, and credentials.ts that switches them on
 *   scrub                           what an error event loses before it goes
 *   recentErrors                    the last handled failures, in memory, whatever the consent
 *   bugReport                       sends a person's report, apart from all of the above
 *   diagnostics                     what the person sees before sending it
 *
 * Imported by the entry, the compositions and the request handlers. The orchestration core reports through its
 * own sink.
 */
export { drainQueuedBugReports, submitBugReport } from './bugReport';
export { resolveTelemetryCredentials } from './credentials';
export { collectDiagnostics, newestAppLogFile, readLogTail } from './diagnostics';
export {
  captureLostProcess,
  captureSeamError,
  initTelemetry,
  isSentryActive,
  seamFingerprint,
  trackUsage,
  trackUsageFromRenderer,
} from './telemetry';
