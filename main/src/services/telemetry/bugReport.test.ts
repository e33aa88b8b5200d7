import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { BUG_REPORT_LIMITS, type BugReportInput } from '../../../../shared/types/bugReport';
import { eventually, temporaryFolder } from '../../../../test/builders';
import { type ReportingService, reportingService } from '../../../../test/stand-ins/reportingService';
import { setHostApplication } from '../../utils/hostApplication';
import { readLogTail } from './diagnostics';
import { readQueuedEnvelopeIds } from './envelopeQueue';
import { loadSentry } from './sentry';

let service: ReportingService;
let dataFolder: string;

beforeEach(async () => {
  service = await reportingService();
  dataFolder = temporaryFolder();
  vi.stubEnv('SENTRY_DSN', service.dsn);
  vi.stubEnv('HALVORAN_DIR', dataFolder);
});

/** As after a start of the program: no client has been made yet. */
async function started() {
  // The sender keeps its client in a module variable, so only a fresh import builds a new one,
  // with this test's address and queue folder.
  vi.resetModules();
  return import('./bugReport');
}

/**
 * The blanks matter: the text is trimmed, and steps of nothing but blanks become "(not provided)".
 */
const report: BugReportInput = {
  whatHappened: ' It broke. ',
  stepsToReproduce: ' ',
  expectedBehavior: 'Not that',
};
const diagnostics = {
  appVersion: '1.2.3',
  platform: 'linux',
  arch: 'x64',
  shellVersion: '9',
  environment: 'local',
  installId: 'install-1',
  recentErrors: [{ at: '2025-01-01T00:00:00Z', seam: 'a-seam', errorClass: 'Error', message: 'boom' }],
} as const;
const seen = { ...diagnostics, recentErrors: [...diagnostics.recentErrors] };

test('a report arrives with what its writer has seen, and nothing else', async () => {
  const { submitBugReport } = await started();
  const everywhere = loadSentry().getGlobalScope();
  everywhere.setTags({ project: '/private/path', report_source: 'forged' }).setUser({ email: 'x@y.z' });
  everywhere.addBreadcrumb({ message: 'a prompt' }).setExtra('prompt', 'a plan');
  const full = { ...report, email: 'ada@example.com', logText: 'line 1\nline 2', sessionId: 'session-1' };
  expect(await submitBugReport(full, seen)).toEqual({ delivery: 'accepted' });

  const [feedback] = service.items('feedback') as Record<string, unknown>[];
  expect(feedback).toMatchObject({
    contexts: {
      feedback: {
        contact_email: 'ada@example.com',
        message:
          '## What happened\nIt broke.\n\n## Steps to reproduce\n(not provided)\n\n## Expected\nNot that',
      },
    },
  });
  // An exact match, so the forged tags must be gone, and `run_id` and `flow` must be absent
  // because the report names neither.
  expect(feedback?.tags).toEqual({
    report_source: 'sidebar',
    environment: 'local',
    app_version: '1.2.3',
    platform: 'linux',
    arch: 'x64',
    install_id: 'install-1',
    has_logs: 'yes',
    has_contact: 'yes',
    session_id: 'session-1',
  });
  for (const ambient of ['server_name', 'user', 'breadcrumbs', 'extra']) {
    expect(feedback).not.toHaveProperty(ambient);
  }
  const [errors, log] = service.items('attachment');
  expect(JSON.parse(String(errors))).toEqual(diagnostics.recentErrors);
  expect(log).toBe('line 1\nline 2');
});

test('a report that is refused has failed', async () => {
  service.mood = 403;
  const error = 'The reporting service rejected the report (HTTP 403).';
  expect(await (await started()).submitBugReport(report, seen)).toEqual({ delivery: 'failed', error });
});

test('nobody waits long for a service that hangs, and the report is kept', async () => {
  service.mood = 'silent';
  // The wait ends after 300 ms. An unknown outcome is answered as queued, while the sending goes
  // on and stores the report once the connection drops.
  expect(await (await started()).submitBugReport(report, seen, 300)).toEqual({ delivery: 'queued' });
  service.hangUp();
  await eventually(() => readQueuedEnvelopeIds(join(dataFolder, 'bug-report-queue'))).toHaveLength(1);
});

test('a report written offline arrives after the next start', async () => {
  service.mood = 'broken';
  expect(await (await started()).submitBugReport(report, seen)).toEqual({ delivery: 'queued' });
  service.mood = 200;
  // The second start has no client yet. Finding a stored report makes it build one, whose
  // transport sends what is waiting.
  await (await started()).drainQueuedBugReports();
  await eventually(() => service.items('feedback')).toHaveLength(1);
  const queue = join(dataFolder, 'bug-report-queue');
  // Sending removes the report's own file but only rewrites the index, so the index stays behind.
  await eventually(() => readdirSync(queue)).toEqual(['queue-v2.json']);
});

test('a report that can neither be sent nor stored is not claimed to be on its way', async () => {
  service.mood = 'broken';
  // With a plain file in the folder's place nothing can be written beneath it, so storing fails as
  // well as sending.
  writeFileSync(join(dataFolder, 'bug-report-queue'), 'a file where the folder should be');
  expect(await (await started()).submitBugReport(report, seen)).toMatchObject({ delivery: 'failed' });
});

test('a build without an address says so', async () => {
  vi.stubEnv('SENTRY_DSN', '');
  expect(await (await started()).submitBugReport(report, seen)).toMatchObject({ delivery: 'failed' });
});

test('the end of the newest log is shown from a whole line on', async () => {
  setHostApplication({ isPackaged: true });
  expect(await readLogTail(true)).toEqual({ kind: 'app-log', filePath: '', text: '', unavailable: true });
  const logs = join(dataFolder, 'logs');
  mkdirSync(logs);
  // Each "ä" takes two bytes, so the tail, limited in bytes, begins within the first line. That
  // cut line is dropped and the last one remains.
  const long = `${'ä'.repeat(BUG_REPORT_LIMITS.logTextMax)}\nthe last line`;
  const files = { 'halvoran-old.log': 'old', 'halvoran-current.log': long, 'dev-backend.log': 'newer' };
  for (const [index, [name, text]] of Object.entries(files).entries()) {
    writeFileSync(join(logs, name), text);
    // Explicit times of 1000, 1001 and 1002 seconds settle which file is newest. The dev log is
    // newest of all, yet its name keeps it out of the app logs.
    utimesSync(join(logs, name), 1000 + index, 1000 + index);
  }
  expect(await readLogTail(true)).toEqual({
    kind: 'app-log',
    filePath: join(logs, 'halvoran-current.log'),
    text: 'the last line',
    unavailable: false,
  });
  expect(await readLogTail(false)).toMatchObject({ kind: 'dev-debug', text: 'newer' });
});
