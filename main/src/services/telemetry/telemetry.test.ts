import { beforeEach, expect, test, vi } from 'vitest';
import { eventually, temporaryFolder } from '../../../../test/builders';
import { type ReportingService, reportingService } from '../../../../test/stand-ins/reportingService';

import { loadSentry } from './sentry';

let service: ReportingService;

beforeEach(async () => {
  service = await reportingService();
  vi.stubEnv('SENTRY_DSN', service.dsn);
  vi.stubEnv('HALVORAN_DIR', temporaryFolder());
});

/** The state of the modules lasts as long as a process, so each test gets its own. */
async function startTelemetry(consent: boolean) {
  await loadSentry().close(0);
  vi.resetModules();
  const { setHostApplication } = await import('../../utils/hostApplication');
  setHostApplication({ isPackaged: false });
  const telemetry = await import('./telemetry');
  telemetry.initTelemetry({ errorReportingEnabled: consent, usageMetricsEnabled: consent, installId: 'me' });
  return { ...telemetry, ...(await import('./recentErrors')) };
}

test('nothing leaves without consent, but the last failures are known', async () => {
  const { captureSeamError, trackUsage, getRecentErrors, isSentryActive } = await startTelemetry(false);
  expect(isSentryActive()).toBe(false);
  trackUsage('session_resolved', { action: 'merge' });
  for (let count = 1; count <= 21; count += 1) captureSeamError('monitor-query-failed', `boom ${count}`);
  const recent = getRecentErrors();
  expect(recent).toHaveLength(20);
  expect(recent[0]).toEqual({
    at: expect.stringMatching(/Z$/),
    seam: 'monitor-query-failed',
    errorClass: 'Error',
    message: 'boom 2',
  });
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(service.requests).toEqual([]);
});

test('a secret on the edge of a long message is not cut into an unrecognisable half', async () => {
  const { captureSeamError, getRecentErrors } = await startTelemetry(false);
  captureSeamError('a-seam', new RangeError(`${'x'.repeat(480)} sk-ant-${'a1B'.repeat(20)}`));
  const [error] = getRecentErrors();
  expect(error?.errorClass).toBe('RangeError');
  expect(error?.message).toHaveLength(498);
  expect(error?.message).toMatch(/sk-ant-\[REDACTED\]$/);
});

test('with consent a failure arrives scrubbed and grouped, and a condition of the environment does not', async () => {
  const { captureSeamError, isSentryActive, getRecentErrors } = await startTelemetry(true);
  expect(isSentryActive()).toBe(true);
  captureSeamError('sdk-session-error', new Error('limit'), { errorClass: 'limit-verb-first' });
  captureSeamError('sdk-session-error', new Error('lost /Users/ada/app'), {
    errorClass: 'other',
    errorDigest: '01cebb29',
  });
  await eventually(() => service.items('event')).toHaveLength(1);
  expect(getRecentErrors()).toHaveLength(2);
  const [event] = service.items('event');
  expect(event).toMatchObject({
    environment: 'local',
    fingerprint: ['sdk-session-error', 'other', '01cebb29'],
    tags: { errorClass: 'other', seam: 'sdk-session-error', crash_source: 'handled' },
    exception: { values: [{ type: 'Error', value: 'lost ~/app' }] },
  });
  expect(event).not.toHaveProperty('server_name');
  expect(event).not.toHaveProperty('extra');
});

test('what happens while offline is reported by the next start', async () => {
  service.mood = 'broken';
  const { captureSeamError } = await startTelemetry(true);
  captureSeamError('a-seam', new Error('offline'));
  const { readQueuedEnvelopeIds } = await import('./envelopeQueue');
  const folder = `${process.env.HALVORAN_DIR}/error-report-queue`;
  await eventually(() => readQueuedEnvelopeIds(folder)).toHaveLength(1);
  service.mood = 200;
  await startTelemetry(true);
  await eventually(() => service.items('event')).toHaveLength(1);
  await eventually(() => readQueuedEnvelopeIds(folder)).toEqual([]);
});

test('usage events reach the intake without anything about the person', async () => {
  const { createAptabaseAnalytics } = await import('./usageAnalytics');
  const appKey = 'A-EU-0123456789';
  const analytics = createAptabaseAnalytics({
    appKey,
    appVersion: '1.2.3',
    isDebug: false,
    origin: service.origin,
  });
  analytics.trackEvent('session_resolved', { action: 'merge', had_conflicts: false });
  await eventually(() => service.requests).toHaveLength(1);
  const [request] = service.requests;
  expect(request).toMatchObject({ path: '/api/v0/event', headers: { 'app-key': appKey } });
  expect(JSON.parse(request?.body ?? '')).toMatchObject({
    eventName: 'session_resolved',
    props: { action: 'merge', had_conflicts: false },
    sessionId: expect.stringMatching(/^\d{18}$/),
    systemProps: { appVersion: '1.2.3' },
  });
});
