/*
 * Turns a report into plain text with headings. The diagnostics have their own function because
 * the dialog shows them alone, while a copied report has them under "Where". Both work on their
 * arguments only and change nothing.
 */
import type { BugReportDiagnostics } from '../../../shared/types/bugReport';

interface ReportParts {
  whatHappened: string;
  stepsToReproduce: string;
  expectedBehavior: string;
  diagnostics: BugReportDiagnostics;
  logText?: string;
}

/** The whole report as one text, for a person who takes it elsewhere. */
export function reportInWords(report: ReportParts): string {
  const parts = [
    ['What happened', report.whatHappened],
    ['How to see it again', report.stepsToReproduce],
    ['What was expected', report.expectedBehavior],
    ['Where', diagnosticsInWords(report.diagnostics)],
    ['The end of the log', report.logText],
  ];
  // Drops parts that are missing or hold only white space, so no heading stands without text.
  const told = parts.filter(([, text]) => text?.trim());
  // Each part ends in a line break and the join adds another, which leaves one blank line between
  // parts. " Cold " under "What happened" becomes the heading, a blank line and "Cold".
  return told.map(([title, text]) => `## ${title}\n\n${text?.trim()}\n`).join('\n');
}

/** Exactly what is sent, with nothing left out. */
export function diagnosticsInWords({ recentErrors, ...facts }: BugReportDiagnostics): string {
  // The Record type demands a name for each fact besides recentErrors, so a new fact does not
  // compile until it is named here. The order of these entries is the order of the lines.
  const names: Record<keyof typeof facts, string> = {
    appVersion: 'Halvoran',
    platform: 'System',
    arch: 'Processor',
    shellVersion: 'Browser',
    environment: 'Build',
    installId: 'This installation',
  };
  const lines = Object.entries(names).map(([key, name]) => `${name}: ${facts[key as keyof typeof facts]}`);
  const errors = recentErrors.map(
    ({ at, seam, errorClass, message }) => `${at} ${seam} ${errorClass}: ${message}`,
  );
  return [...lines, '', errors.length > 0 ? 'Recent errors:' : 'No recent errors', ...errors].join('\n');
}
