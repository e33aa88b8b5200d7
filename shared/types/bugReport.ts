/** What a person writes when something went wrong, and what travels with it. */

/** Lengths count UTF-16 units, as the counters of the dialog do. */
export const BUG_REPORT_LIMITS = {
  whatHappenedMax: 5_000,
  stepsMax: 5_000,
  expectedMax: 5_000,
  emailMax: 254,
  logTextMax: 128 * 1024,
  recentErrorsMax: 50,
  recentErrorMessageMax: 2_000,
  minIntervalMs: 30_000,
  maxPerHour: 10,
} as const;

export interface BugReportInput {
  whatHappened: string;
  stepsToReproduce: string;
  expectedBehavior: string;
  email?: string;
  /** The end of the log, when the person has seen it and chosen to attach it. */
  logText?: string;
  runId?: string;
  sessionId?: string;
  flowName?: string;
}

/** The report as the dialog hands it over. */
export interface BugReportSubmission extends BugReportInput {
  /** As the dialog has shown them. Without them none is sent. */
  recentErrors?: RecentError[];
  /** One for each report that a person sends, so that a repeated request does not send it twice. */
  idempotencyKey?: string;
}

/** What a report would carry, for the person to read first. */
export interface BugReportPreview {
  /** Whether this build knows where reports go. */
  hasAddress: boolean;
  diagnostics: BugReportDiagnostics;
  log: {
    kind: 'dev-debug' | 'app-log';
    /** Empty when there is no log. */
    filePath: string;
    text: string;
    unavailable: boolean;
  };
}

/** A failure that was handled, as it may be shown and sent: without secrets and home folders. */
export interface RecentError {
  /** ISO-8601, UTC. */
  at: string;
  /** The place in the program that reported it. */
  seam: string;
  /** The name of the error's class. */
  errorClass: string;
  message: string;
}

/** "local" is every run that is no release. */
export type TelemetryEnvironment = 'local' | 'stable' | 'dev';

export interface BugReportDiagnostics {
  appVersion: string;
  platform: string;
  arch: string;
  shellVersion: string;
  environment: TelemetryEnvironment;
  installId: string;
  recentErrors: RecentError[];
}

/** "queued" claims no more than that the report is not lost: it is stored, or still on its way. */
export type BugReportResult =
  | { delivery: 'accepted' | 'queued' }
  | { delivery: 'failed'; error: string }
  | { delivery: 'rate-limited'; error: string; retryAfterSeconds: number };
