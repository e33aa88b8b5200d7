/*
 * Reports three times, before the sinks are set, while they are set and after they are taken away;
 * only the middle round may arrive.
 */
import { expect, test } from 'vitest';
import { emitSeamError, emitUsage, setSeamErrorSink, setTelemetrySink } from './telemetrySink';

test('reports reach their sink while there is one, and never fail the caller', () => {
  const reports: unknown[] = [];
  const report = () => {
    emitUsage('workflow_run_completed', { outcome: 'merged' });
    emitSeamError('run-stuck-detected', 'wedged', { errorClass: 'orphan_pty' });
  };
  report();
  expect(reports).toEqual([]);

  setTelemetrySink((...usage) => reports.push(usage));
  setSeamErrorSink((...error) => {
    reports.push(error);
    // Thrown after the push, so the entry is kept, and report() must still return normally.
    throw new Error('the service is down');
  });
  report();
  setTelemetrySink(null);
  setSeamErrorSink(null);
  report();
  expect(reports).toEqual([
    ['workflow_run_completed', { outcome: 'merged' }],
    ['run-stuck-detected', 'wedged', { errorClass: 'orphan_pty' }],
  ]);
});
