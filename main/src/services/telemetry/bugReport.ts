import { randomUUID } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import type { ServerRuntimeClient } from '@sentry/core/server';
import type {
  BugReportDiagnostics,
  BugReportInput,
  BugReportResult,
} from '../../../../shared/types/bugReport';
import { appVersion } from '../../utils/buildInfo';
import { getHalvoranSubdirectory } from '../../utils/halvoranDirectory';
import { buildFeedbackTags, composeFeedbackMessage, makeSanitizingEventProcessor } from './bugReportContent';
import { resolveTelemetryCredentials } from './credentials';
import { QUEUE_INDEX, readQueuedEnvelopeIds } from './envelopeQueue';
import { loadSentry, makeSentryClient } from './sentry';
import { storingTransport } from './storingTransport';
import { makeTrackedTransport, type SendOutcome, SendTracker, settleWithin } from './trackedTransport';

/** How long the person waits for an answer. The report goes on without them. */
const ANSWER_CEILING_MS = 15_000;

const queueFolder = (): string => getHalvoranSubdirectory('bug-report-queue');

/** Made once. It shares nothing with the error reporter, whose consent does not matter here. */
let client: ServerRuntimeClient | undefined;

/** The report that somebody waits for. */
let activeTracker: SendTracker | undefined;

/** Sends what a person has written and seen. One at a time. Trouble on the way is an answer, not an error. */
export async function submitBugReport(
  report: BugReportInput,
  diagnostics: BugReportDiagnostics,
  ceilingMs = ANSWER_CEILING_MS,
): Promise<BugReportResult> {
  const sender = ensureClient();
  if (!sender) return failed('This build has no address to send reports to.');
  const tags = buildFeedbackTags(report, diagnostics);
  const scope = new (loadSentry().Scope)();
  scope.setClient(sender);
  scope.addEventProcessor(makeSanitizingEventProcessor(tags));

  const tracker = new SendTracker(randomUUID().replaceAll('-', ''));
  activeTracker = tracker; // before the send, whose end would otherwise be missed
  loadSentry().captureFeedback(
    { message: composeFeedbackMessage(report), email: report.email || undefined, tags },
    { event_id: tracker.eventId, attachments: attachmentsOf(report, diagnostics) },
    scope,
  );
  const outcome = await settleWithin(tracker, ceilingMs);
  activeTracker = undefined;
  return toResult(outcome);
}

/** Sends what earlier runs could not. Without stored reports there is nothing to build a client for. */
export async function drainQueuedBugReports(): Promise<void> {
  const stored = await readdir(queueFolder()).catch(() => []);
  if (stored.some((name) => name !== QUEUE_INDEX)) ensureClient();
}

function ensureClient(): ServerRuntimeClient | undefined {
  const { sentryDsn, environment } = resolveTelemetryCredentials();
  if (!sentryDsn || client) return client;
  const folder = queueFolder();
  const made = makeSentryClient({
    dsn: sentryDsn,
    environment,
    release: appVersion(),
    integrations: [], // it must never capture anything by itself
    transport: (options) =>
      makeTrackedTransport(
        storingTransport(folder)(options),
        () => activeTracker,
        () => readQueuedEnvelopeIds(folder),
      ),
  });
  made.init();
  client = made.getTransport() && made; // an address that makes no sense gives none
  return client;
}

function attachmentsOf({ logText }: BugReportInput, { recentErrors }: BugReportDiagnostics) {
  const errors = { filename: 'recent-errors.json', contentType: 'application/json' };
  const log = { filename: 'halvoran.log', contentType: 'text/plain' };
  return [
    ...(recentErrors.length > 0 ? [{ ...errors, data: JSON.stringify(recentErrors, null, 2) }] : []),
    ...(logText ? [{ ...log, data: logText }] : []),
  ];
}

function toResult(outcome: SendOutcome): BugReportResult {
  switch (outcome.kind) {
    case 'accepted':
      return { delivery: 'accepted' };
    case 'queued':
    case 'unknown':
      return { delivery: 'queued' };
    case 'rejected':
      return failed(`The reporting service rejected the report (HTTP ${outcome.status}).`);
    case 'threw':
      return failed(outcome.message);
    case 'dropped':
      return failed("The report couldn't be delivered, and couldn't be saved for a later retry either.");
  }
}

function failed(error: string): BugReportResult {
  return { delivery: 'failed', error };
}
