import type { TelemetrySettings } from '../../../../shared/types/config';
import { isRecord } from '../../../../shared/utils/isRecord';
import { isSystemicErrorClass } from '../../orchestrator/programmatic/systemicErrors';
import type { TelemetryProperties } from '../../orchestrator/telemetrySink';
import { appVersion } from '../../utils/buildInfo';
import { getHalvoranSubdirectory } from '../../utils/halvoranDirectory';
import { resolveTelemetryCredentials } from './credentials';
import { type ErrorReporter, type LostProcess, startErrorReporting } from './errorReporter';
import { asError, recordLocalError } from './recentErrors';
import { createAptabaseAnalytics, type UsageAnalytics } from './usageAnalytics';

// Each stands once its service is on, and stays until the process ends: a changed consent counts from the next
// start on.
let errorReporter: ErrorReporter | undefined;
let usageAnalytics: UsageAnalytics | undefined;

/** Called once, before anything else can fail. What has no consent or no credential stays off. */
export function initTelemetry(
  consent: TelemetrySettings,
  createAnalytics: typeof createAptabaseAnalytics = createAptabaseAnalytics,
): void {
  const { sentryDsn, aptabaseAppKey, environment } = resolveTelemetryCredentials();
  const version = appVersion();
  silently(() => {
    if (!consent.errorReportingEnabled || !sentryDsn) return;
    const queueFolder = getHalvoranSubdirectory('error-report-queue');
    errorReporter = startErrorReporting({ dsn: sentryDsn, environment, release: version, queueFolder });
  });
  silently(() => {
    if (!consent.usageMetricsEnabled || !aptabaseAppKey) return;
    const isDebug = environment !== 'stable';
    usageAnalytics = createAnalytics({ appKey: aptabaseAppKey, appVersion: version, isDebug });
  });
}

/** Whether the page may report its own errors too. */
export function isSentryActive(): boolean {
  return errorReporter !== undefined;
}

/** Few distinct values for each property, and nothing that names a person's data. */
export function trackUsage(event: string, properties: TelemetryProperties = {}): void {
  silently(() => usageAnalytics?.trackEvent(event, properties));
}

export function trackUsageFromRenderer(event: string, properties: unknown): void {
  const fields = isRecord(properties) ? Object.entries(properties) : [];
  trackUsage(event, Object.fromEntries(fields.filter(isTelemetryProperty)));
}

function isTelemetryProperty(field: [string, unknown]): field is [string, TelemetryProperties[string]] {
  return ['string', 'number', 'boolean'].includes(typeof field[1]);
}

/**
 * Reports a failure that the caller has dealt with. `tags` are short labels without personal data; `errorClass`
 * and `errorDigest` among them decide, with the seam, which reports belong together.
 */
export function captureSeamError(seam: string, thrown: unknown, tags: TelemetryProperties = {}): void {
  recordLocalError(seam, thrown, new Date().toISOString());
  silently(() => {
    // A usage limit or a lost connection is no fault of ours.
    if (!errorReporter || isSystemicErrorClass(textOf(tags.errorClass))) return;
    const labels = Object.fromEntries(Object.entries(tags).map(([name, value]) => [name, String(value)]));
    errorReporter.captureHandled(asError(thrown), { ...labels, seam }, seamFingerprint(seam, tags));
  });
}

/** Not the stack: one seam is called from many places, and every build changes the lines. */
export function seamFingerprint(seam: string, tags: TelemetryProperties = {}): string[] {
  return [seam, textOf(tags.errorClass), textOf(tags.errorDigest)].filter(Boolean);
}

function textOf(tag: TelemetryProperties[string] | undefined): string {
  return tag === undefined ? '' : String(tag);
}

/** The browser or one of its pages ended without being asked to. */
export function captureLostProcess(details: LostProcess): void {
  silently(() => errorReporter?.captureLostProcess(details));
}

/** Reporting must never change what the reporting code does. */
function silently(report: () => void): void {
  try {
    report();
  } catch {
    // There is nobody left to tell.
  }
}
