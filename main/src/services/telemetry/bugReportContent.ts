/** What a bug report consists of: the text, the tags to find it by, and nothing else. */
import type { Event } from '@sentry/core';
import type { BugReportDiagnostics, BugReportInput } from '../../../../shared/types/bugReport';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';

export function composeFeedbackMessage(report: BugReportInput): string {
  return [
    '## What happened',
    report.whatHappened.trim(),
    '',
    '## Steps to reproduce',
    report.stepsToReproduce.trim() || '(not provided)',
    '',
    '## Expected',
    report.expectedBehavior.trim() || '(not provided)',
  ].join('\n');
}

/** A session's id never goes in place of a run's: it would read as a run that does not exist. */
export function buildFeedbackTags(
  report: BugReportInput,
  diagnostics: BugReportDiagnostics,
): Record<string, string> {
  const { runId, sessionId, flowName } = report;
  const tags = {
    report_source: 'sidebar',
    environment: diagnostics.environment,
    app_version: diagnostics.appVersion,
    platform: diagnostics.platform,
    arch: diagnostics.arch,
    install_id: diagnostics.installId,
    has_logs: report.logText ? 'yes' : 'no',
    has_contact: report.email ? 'yes' : 'no',
    run_id: runId || undefined,
    session_id: sessionId || undefined,
    flow: flowName || undefined,
  };
  return withoutAbsent(tags) as Record<string, string>;
}

/**
 * Takes out of the event whatever other parts of the process have attached to everything that is reported. Such
 * events pass no other filter. The tags are replaced, not merged, for the same reason.
 */
export function makeSanitizingEventProcessor(tags: Record<string, string>): (event: Event) => Event {
  return ({ server_name: _serverName, user: _user, breadcrumbs: _breadcrumbs, extra: _extra, ...event }) => ({
    ...event,
    tags: { ...tags },
  });
}
