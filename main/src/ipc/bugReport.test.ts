/*
 * Tests the bug report requests with a clock that moves only by hand and a delivery that is a
 * mock. That makes the pause between reports, the hourly limit and the memory of earlier answers
 * exact to the millisecond without any waiting.
 */
import { expect, test, vi } from 'vitest';
import {
  BUG_REPORT_LIMITS,
  type BugReportDiagnostics,
  type BugReportInput,
  type BugReportResult,
  type BugReportSubmission,
} from '../../../shared/types/bugReport';
import { insertRun, migratedDatabase, projectWithSession, recordingLogger } from '../../../test/builders';
import { pageRequests } from '../../../test/builders/pageRequests';
import { registerBugReportHandlers, SERVED_KEYS_MAX } from './bugReport';

const seen = { at: '2026-07-01T10:00:00Z', seam: 'spawn', errorClass: 'Error', message: 'It broke' };
/**
 * The collected diagnostics below contain this error in every test, although the person was never
 * shown it. It must not turn up in a report.
 */
const unseen = { ...seen, message: 'A secret of another chat' };
const HOUR_MS = 3_600_000;

/**
 * Registers the handlers anew for each test, with a database and clock of their own, so that no
 * test uses up the limits of another.
 */
function reportDialog() {
  const db = migratedDatabase();
  const clock = { now: 10 * HOUR_MS };
  const submitBugReport = vi.fn(
    async (_report: BugReportInput, _diagnostics: BugReportDiagnostics): Promise<BugReportResult> => ({
      delivery: 'accepted',
    }),
  );
  const page = pageRequests();
  registerBugReportHandlers(page, {
    databaseService: { getDb: () => db },
    hasAddress: () => true,
    collectDiagnostics: async () => ({ recentErrors: [unseen] }) as BugReportDiagnostics,
    readLogTail: async () => ({ kind: 'app-log', filePath: '', text: '', unavailable: true }),
    submitBugReport,
    logger: recordingLogger(),
    now: () => clock.now,
  });
  const report = { whatHappened: 'It broke', stepsToReproduce: '', expectedBehavior: '' };
  // A plain call sends a valid report, and each test overrides only the field that it is about.
  const submit = (given: Partial<BugReportSubmission> = {}) =>
    page.ask('bugReport:submit', { ...report, ...given });
  return { db, clock, submitBugReport, submit, ask: page.ask };
}

/**
 * Being held back is a successful answer that says when to try again, not a failed request.
 */
const limited = (error: string, retryAfterSeconds: number) => ({
  success: true,
  data: { delivery: 'rate-limited', error, retryAfterSeconds },
});
const accepted = { success: true, data: { delivery: 'accepted' } };

test.each<[field: string, given: Partial<BugReportSubmission>]>([
  ['whatHappened', { whatHappened: '   ' }],
  ['whatHappened', { whatHappened: 'x'.repeat(10_000) }],
  ['logText', { logText: 'x'.repeat(204_800) }],
  ['recentErrors', { recentErrors: Array.from({ length: 200 }, () => seen) }],
])('a report with a bad %s is refused and not counted', async (field, given) => {
  const { submit, submitBugReport } = reportDialog();
  expect(await submit(given)).toEqual({
    success: false,
    error: expect.stringContaining(`bugReport:submit: ${field} `),
  });
  expect(submitBugReport).not.toHaveBeenCalled();
  // The clock has not moved since the refusal. Had the bad report been counted, this one would be
  // told to wait.
  expect(await submit()).toEqual(accepted);
});

test('only errors that the person has seen travel along', async () => {
  const { submit, submitBugReport, clock } = reportDialog();
  await submit({ recentErrors: [seen] });
  clock.now += BUG_REPORT_LIMITS.minIntervalMs;
  await submit();
  // The second report names no errors, so its list is empty even though the diagnostics had one to
  // offer.
  expect(submitBugReport.mock.calls.map(([, { recentErrors }]) => recentErrors)).toEqual([[seen], []]);
});

test('one report is sent at a time, after a pause, and ten in an hour', async () => {
  const { submit, submitBugReport, clock } = reportDialog();
  // Not awaited, so the first report is still on its way when the second arrives.
  const first = submit();
  expect(await submit()).toEqual(limited('A bug report is already being sent.', 5));
  expect(await first).toEqual(accepted);
  // Of a pause of 30 seconds 19.5 are left, which is rounded up to 20.
  clock.now += 10_500;
  expect(await submit()).toEqual(limited('Please wait a moment before sending another report.', 20));

  clock.now += 20_000;
  // A delivery that fails starts the pause as well: the next try, at the same moment, has to wait
  // the full 30 seconds.
  submitBugReport.mockRejectedValueOnce(new Error('boom'));
  expect(await submit()).toEqual({ success: false, error: 'boom' });
  expect(await submit()).toEqual(limited('Please wait a moment before sending another report.', 30));
  // Counting starts at 2 because the first report and the failed one both count towards the hour.
  // With a limit of ten, eight more are accepted.
  for (let sent = 2; sent < BUG_REPORT_LIMITS.maxPerHour; sent += 1) {
    clock.now += BUG_REPORT_LIMITS.minIntervalMs;
    expect(await submit()).toEqual(accepted);
  }
  // The pause is over by now, so only the hourly limit can refuse this one.
  clock.now += BUG_REPORT_LIMITS.minIntervalMs;
  expect(await submit()).toMatchObject({ data: { error: 'Too many reports sent in the last hour.' } });
});

test('a repeated request gets the first answer, as long as that is remembered', async () => {
  const { submit, submitBugReport, clock } = reportDialog();
  // One key more than can be remembered, so `key-0` is forgotten by the end. An hour between the
  // reports keeps the limits out of the way.
  for (let key = 0; key <= SERVED_KEYS_MAX; key += 1) {
    await submit({ idempotencyKey: `key-${key}` });
    clock.now += HOUR_MS;
  }
  // Clears the recorded calls but not the mocked answer. A repeated key must then be accepted
  // without a new delivery, while the forgotten `key-0` is sent again.
  submitBugReport.mockClear();
  expect(await submit({ idempotencyKey: `key-${SERVED_KEYS_MAX}` })).toEqual(accepted);
  expect(submitBugReport).not.toHaveBeenCalled();
  await submit({ idempotencyKey: 'key-0' });
  expect(submitBugReport).toHaveBeenCalledOnce();
});

test('a report names its run and its session, each by its own id', async () => {
  const { ask, db } = reportDialog();
  const { session } = projectWithSession(db);
  const runId = insertRun(db, { workflow: 'sprint', session_id: session.id });
  const context = { runId, sessionId: session.id, flowName: 'sprint' };
  expect(await ask('bugReport:resolveRun', runId)).toEqual({ success: true, data: context });
  // The session does not point to a run yet, so its id gives the session alone.
  expect(await ask('bugReport:resolveRun', session.id)).toMatchObject({
    data: { runId: null, sessionId: session.id },
  });
  // Once the session carries the run's id, asking by either id leads to the same context.
  db.prepare('UPDATE sessions SET run_id = ?').run(runId);
  expect(await ask('bugReport:resolveRun', session.id)).toEqual({ success: true, data: context });
  // An id that belongs to nothing is answered with nulls and not with an error.
  expect(await ask('bugReport:resolveRun', 'gone')).toMatchObject({ data: { runId: null, sessionId: null } });
});
