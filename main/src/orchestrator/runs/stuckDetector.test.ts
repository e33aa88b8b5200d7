/*
 * Runs a real StuckDetector against a fresh database with one run in it, whose rows are 46 minutes
 * old unless a test says otherwise. The table of cases sets up a status, some approvals or events
 * and whether the agent is alive, scans once, and then compares the stored status with what was
 * emitted. The last test scans three times over the same run to show that a failed scan does no
 * lasting harm and that a run already moved to "stuck" is not announced again.
 */
import { EventEmitter } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { insertRow, insertRun, recordingLogger } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { setSeamErrorSink } from '../telemetrySink';
import { StuckDetector } from './stuckDetector';

/**
 * One minute beyond the 45 minutes of STALE_THRESHOLD_MS, so a row with this time is stale at once
 * and no clock has to be faked.
 */
const AGO = new Date(Date.now() - 46 * 60_000).toISOString();

/**
 * Given columns win over the old created_at, which is how the run that has just begun gets a fresh
 * time.
 */
function watching(columns: Record<string, unknown>, { isAlive = false } = {}) {
  const { db } = backlog();
  const runId = insertRun(db, { created_at: AGO, ...columns });
  const emitter = new EventEmitter();
  const heard = vi.fn();
  emitter.on('runs:stuck', heard);
  const hasActiveRunForId = vi.fn(() => isAlive);
  const logger = recordingLogger();
  const detector = new StuckDetector({ db, emitter, logger, claudeManager: { hasActiveRunForId } });
  let ids = 0;
  // The counter gives a1, a2 and so on. The scan orders by created_at and then id, so among
  // approvals of equal age a1 comes first.
  const ask = (created_at = AGO) =>
    insertRow(db, 'approvals', {
      ...{ id: `a${++ids}`, run_id: runId, tool_name: 'Bash', tool_use_id: 't', tool_input_json: '{}' },
      ...{ status: 'pending', created_at },
    });
  const say = (event_type: string, created_at = AGO) =>
    insertRow(db, 'raw_events', { run_id: runId, event_type, payload_json: '{}', created_at });
  const stands = () =>
    db.prepare('SELECT status, stuck_reason AS reason FROM workflow_runs').get() as Record<string, unknown>;
  return { detector, runId, heard, hasActiveRunForId, logger, ask, say, stands };
}

type Watched = ReturnType<typeof watching>;

test.each<[string, Record<string, unknown>, (run: Watched) => void, boolean, string | null]>([
  [
    'whose agent is gone while it asks',
    { status: 'awaiting_review' },
    (run) => run.ask(),
    false,
    'orphan_pty',
  ],
  ['that only waits for its person', { status: 'awaiting_review' }, (run) => run.ask(), true, null],
  [
    'that asks twice',
    { status: 'awaiting_review' },
    (run) => {
      // Both are stale, so the scan classifies both as self_deadlock. The first moves the run to
      // "stuck"; for the second, moveRun no longer finds "awaiting_review" and answers null, which
      // keeps the event at one.
      run.ask();
      run.ask();
    },
    true,
    'self_deadlock',
  ],
  ['that waits for an answer', { status: 'awaiting_input' }, (run) => run.ask(), false, null],
  ['that somebody has canceled', { status: 'canceled' }, (run) => run.ask(), false, null],
  ['that has gone silent', {}, (run) => run.say('assistant'), false, 'parked_no_gate'],
  ['in a long tool call', {}, (run) => run.say('assistant'), true, null],
  ['whose process outlives its turn', {}, (run) => run.say('result'), true, 'parked_no_gate'],
  ['that has just begun', { created_at: new Date().toISOString() }, () => {}, false, null],
  ['on which a chat hangs', { workflow: '__quick__' }, (run) => run.say('result'), false, null],
])('a run %s', async (_, columns, prepare, isAlive, reason) => {
  const run = watching(columns, { isAlive });
  prepare(run);
  await run.detector.scan();
  expect(run.stands()).toEqual({ status: reason ? 'stuck' : (columns.status ?? 'running'), reason });
  expect(run.heard).toHaveBeenCalledTimes(reason ? 1 : 0);
});

test('each stuck run is reported once, and a scan that fails is followed by the next', async () => {
  const report = vi.fn();
  setSeamErrorSink(report);
  onTestFinished(() => setSeamErrorSink(null));
  const { detector, ask, hasActiveRunForId, heard, logger, runId } = watching({ status: 'awaiting_review' });
  ask();
  // Only the first call throws. Scan one ends in the warning, scan two finds the approval still
  // pending and moves the run, and scan three classifies it again but changes nothing, since the
  // run is "stuck" by then.
  hasActiveRunForId.mockImplementationOnce(() => {
    throw new Error('not yet');
  });
  for (const _ of [1, 2, 3]) await detector.scan();
  expect(logger.lines).toEqual(['warn: [StuckDetector] a scan was cut short']);
  expect(heard.mock.calls).toEqual([
    [{ runId, approvalId: 'a1', reason: { kind: 'orphan_pty' }, detectedAt: expect.any(Number) }],
  ]);
  expect(report.mock.calls).toEqual([
    ['run-stuck-detected', expect.any(Error), { stuckReason: 'orphan_pty', errorClass: 'orphan_pty' }],
  ]);
});
