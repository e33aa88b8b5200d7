/*
 * Answers three requests about bug reports: a preview of what one would carry, the run or session
 * behind an id, and the submission itself. A submission is validated, compared with answers
 * already given, held against the rate limit and then sent, in that order. The limiter and the
 * remembered answers belong to one registration and live in memory, so they start empty with each
 * start of the program. Sending marks itself with begin and end, and checkRateLimit reads those
 * marks when the next report comes.
 */
import { z } from 'zod';
import {
  type BugReportDiagnostics,
  type BugReportInput,
  type BugReportPreview,
  type BugReportResult,
  type BugReportSubmission,
  BUG_REPORT_LIMITS as LIMITS,
} from '../../../shared/types/bugReport';
import type { LoggerLike } from '../../../shared/types/seams';
import type { DatabaseService } from '../database';
import { statement } from '../database/statement';
import type { Messaging } from '../shell';
import { answering, answeringWithReason, answerRequests, refuse } from './requests';
import { validateInput } from './validateInput';

/** How many answers are remembered for those who ask again. */
export const SERVED_KEYS_MAX = 50;
const HOUR_MS = 3_600_000;

const text = (max: number) => z.string().max(max);

/**
 * Zod leaves unnamed keys out of what it parses, so a new field must be added here as well. A
 * blank whatHappened is refused, but one that passes keeps its outer spaces.
 */
const submission: z.ZodType<BugReportSubmission> = z.object({
  whatHappened: text(LIMITS.whatHappenedMax).refine((value) => value.trim() !== '', 'must not be blank'),
  stepsToReproduce: text(LIMITS.stepsMax),
  expectedBehavior: text(LIMITS.expectedMax),
  email: text(LIMITS.emailMax).optional(),
  logText: text(LIMITS.logTextMax).optional(),
  runId: z.string().optional(),
  sessionId: z.string().optional(),
  flowName: z.string().optional(),
  recentErrors: z
    .array(
      z.object({
        at: z.string(),
        seam: z.string(),
        errorClass: z.string(),
        message: text(LIMITS.recentErrorMessageMax),
      }),
    )
    .max(LIMITS.recentErrorsMax)
    .optional(),
  idempotencyKey: z.string().optional(),
});

export interface BugReportHandlerDeps {
  databaseService: Pick<DatabaseService, 'getDb'>;
  /** Whether there is anybody to send it to. */
  hasAddress: () => boolean;
  collectDiagnostics: () => Promise<BugReportDiagnostics>;
  readLogTail: () => Promise<BugReportPreview['log']>;
  submitBugReport: (report: BugReportInput, diagnostics: BugReportDiagnostics) => Promise<BugReportResult>;
  logger: LoggerLike;
  /** Milliseconds since the epoch. */
  now: () => number;
}

/** Sends what a person has written, one report at a time and not too many. */
export function registerBugReportHandlers(
  messaging: Pick<Messaging, 'handle'>,
  deps: BugReportHandlerDeps,
): void {
  const { databaseService, logger, now } = deps;
  const limiter = new ReportLimiter();
  const served = new Map<string, BugReportResult>();

  // Keeps the latest answers by key, while a report without a key leaves no trace. A Map lists its
  // keys in order of insertion, so the first is the oldest: with 50 kept, the 51st key pushes out
  // the first.
  const remember = (key: string | undefined, result: BugReportResult) => {
    if (!key) return;
    served.set(key, result);
    const [oldest] = served.keys();
    if (served.size > SERVED_KEYS_MAX && oldest !== undefined) served.delete(oldest);
  };

  const send = async ({ idempotencyKey, recentErrors = [], ...report }: BugReportSubmission) => {
    // Comes before the first await, so that a report arriving meanwhile finds isSending set. The
    // attempt counts towards the limits even when it fails.
    limiter.begin(now());
    try {
      // Only the errors that the person has seen travel along.
      const diagnostics = { ...(await deps.collectDiagnostics()), recentErrors };
      const result = await deps.submitBugReport(report, diagnostics);
      // Not reached after a throw, so the same key can then be sent again once the limiter allows
      // it.
      remember(idempotencyKey, result);
      return result;
    } finally {
      // Without this in the finally, one failed report would make checkRateLimit refuse the rest
      // until a restart.
      limiter.end();
    }
  };

  answerRequests(messaging, {
    'bugReport:getPreview': () =>
      answering(logger, 'Failed to collect what a report would carry', async () => {
        const [diagnostics, log] = await Promise.all([deps.collectDiagnostics(), deps.readLogTail()]);
        return { success: true, data: { hasAddress: deps.hasAddress(), diagnostics, log } };
      }),

    'bugReport:resolveRun': (id) =>
      answering(logger, 'Failed to look up the run', () => ({
        success: true,
        data: runContext(databaseService.getDb()).get({ id }) ?? {
          runId: null,
          sessionId: null,
          flowName: null,
        },
      })),

    'bugReport:submit': async (payload) => {
      const input = validateInput(submission, payload, 'bugReport:submit');
      if (!input.ok) return refuse(input.error);
      const { idempotencyKey } = input.value;
      // Looked up ahead of the limiter, so that a repeated request gets its first answer and not a
      // refusal. While the first is still being sent nothing is stored yet, and the repeat is told
      // that a report is under way.
      const earlier = idempotencyKey && served.get(idempotencyKey);
      if (earlier) return { success: true, data: earlier };
      const refusal = limiter.checkRateLimit(now());
      if (refusal) return { success: true, data: refusal };
      return answeringWithReason(logger, 'Failed to send the report', async () => ({
        success: true,
        data: await send(input.value),
      }));
    },
  });
}

/** Of a run, or of a session with the run that it hosts. */
const runContext = statement<
  [{ id: string }],
  { runId: string | null; sessionId: string | null; flowName: string | null }
>(`
  SELECT run.id AS runId, run.session_id AS sessionId, workflow.name AS flowName
  FROM workflow_runs run JOIN workflows workflow ON workflow.id = run.workflow_id WHERE run.id = @id
  UNION ALL
  SELECT run.id, session.id, workflow.name
  FROM sessions session
    LEFT JOIN workflow_runs run ON run.id = session.run_id
    LEFT JOIN workflows workflow ON workflow.id = run.workflow_id
  WHERE session.id = @id`);

class ReportLimiter {
  private isSending = false;
  /** The starts of the last hour, oldest first. */
  private attemptedAt: number[] = [];

  checkRateLimit(now: number): BugReportResult | undefined {
    const refusal = (error: string, waitMs: number): BugReportResult => ({
      delivery: 'rate-limited',
      error,
      retryAfterSeconds: Math.ceil(waitMs / 1000),
    });
    if (this.isSending) return refusal('A bug report is already being sent.', 5000);
    this.attemptedAt = this.attemptedAt.filter((start) => now - start < HOUR_MS);
    const [oldest = now] = this.attemptedAt;
    // With no attempt in the last hour this is the whole time since the epoch, so the first report
    // passes.
    const sinceNewest = now - (this.attemptedAt.at(-1) ?? 0);
    if (sinceNewest < LIMITS.minIntervalMs) {
      return refusal(
        'Please wait a moment before sending another report.',
        LIMITS.minIntervalMs - sinceNewest,
      );
    }
    if (this.attemptedAt.length >= LIMITS.maxPerHour) {
      // A place is free when the oldest start turns an hour old. If that was 3,000,000 ms ago,
      // 600,000 ms remain and the answer is 600 seconds.
      return refusal('Too many reports sent in the last hour.', oldest + HOUR_MS - now);
    }
    return undefined;
  }

  begin(now: number): void {
    this.attemptedAt.push(now);
    this.isSending = true;
  }

  end(): void {
    this.isSending = false;
  }
}
