/*
 * Checks the writes and announcements of transitions.ts against a fresh database in each test that
 * needs one. The first two follow a single run through its statuses and read the row back, since a
 * refused move must leave it as it was. The third announces finished moves and listens on the
 * status emitter, the terminal listeners and the telemetry sink at once. The last reads the source
 * text of the program instead of running it.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { insertRun } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { runStatusEvents } from '../rpc/events';
import { setTelemetrySink } from '../telemetrySink';
import {
  announceRun,
  markRunStarting,
  moveRun,
  onRunTerminal,
  transitionToCanceled,
  transitionToFailed,
  transitionToRunning,
} from './transitions';

const rowOf = (db: ReturnType<typeof backlog>['db'], runId: string) =>
  db.prepare('SELECT * FROM workflow_runs WHERE id = ?').get(runId) as Record<string, unknown>;

test('a run starts once, and whoever comes too late changes nothing', () => {
  const { db } = backlog();
  // Without a start time, so that the move to "running" has to fill it. COALESCE in that write
  // would keep an existing one.
  const runId = insertRun(db, { status: 'queued', started_at: null });
  expect(markRunStarting(db, runId)).toEqual({ runId, from: 'queued', to: 'starting' });
  transitionToRunning(db, { runId });
  const { started_at } = rowOf(db, runId);
  // The form of SQLite's CURRENT_TIMESTAMP, with a space and no "T" or "Z", unlike toISOString.
  expect(started_at).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/);

  // The run is already "running", so the expected "starting" is not found and nothing is written.
  expect(() => transitionToRunning(db, { runId })).toThrow("not in 'starting' state");
  expect(transitionToCanceled(db, { runId })).toMatchObject({ to: 'canceled' });
  expect(transitionToCanceled(db, { runId })).toBeNull();
  // This one fails earlier than the others: the table of transitions has no way from "completed"
  // to "failed", and that is checked before the row is read. That the run is really "canceled"
  // plays no part.
  expect(() => transitionToFailed(db, { runId, fromStatus: 'completed', errorMessage: 'no' })).toThrow(
    'Illegal workflow_run status transition: completed -> failed',
  );
  expect(rowOf(db, runId)).toMatchObject({ status: 'canceled', started_at, error_message: null });
});

test('a run that is brought back no longer claims to be over', () => {
  const { db } = backlog();
  const runId = insertRun(db, { status: 'running' });
  transitionToFailed(db, { runId, fromStatus: 'running', errorMessage: 'no credit' });
  expect(rowOf(db, runId)).toMatchObject({ error_message: 'no credit', ended_at: expect.any(String) });
  const columns = { current_step_id: 'plan' };
  // isRevival skips the table of transitions and clears ended_at, error_message and outcome in the
  // same write. Given columns are assigned along with them, so the step arrives too.
  moveRun(db, runId, { from: 'failed', to: 'starting', isRevival: true, columns });
  expect(rowOf(db, runId)).toMatchObject({
    status: 'starting',
    error_message: null,
    ended_at: null,
    outcome: null,
    current_step_id: 'plan',
  });
});

test('the end of a run is told once to each who waits for it, though one of them fails', () => {
  const { db } = backlog();
  const [statuses, ends, usage] = [vi.fn(), vi.fn(), vi.fn()];
  runStatusEvents.on('changed', statuses);
  setTelemetrySink(usage);
  // The failing listener is registered first, so that the second is reached only if the rejection
  // of the first does not stop the loop.
  const undo = [onRunTerminal(() => Promise.reject(new Error('busy'))), onRunTerminal(ends)];
  // Emitter, listeners and sink belong to their modules and outlive the test, so they are taken
  // off even when an assertion fails.
  onTestFinished(() => {
    for (const stop of undo) stop();
    runStatusEvents.off('changed', statuses);
    setTelemetrySink(null);
  });
  const runId = insertRun(db, { status: 'running', workflow: 'my own' });
  // Not an end, so it reaches the status emitter alone; the move to "completed" reaches all three.
  announceRun(db, moveRun(db, runId, { from: 'running', to: 'awaiting_review' }));
  announceRun(db, moveRun(db, runId, { from: 'awaiting_review', to: 'completed' }));
  announceRun(db, null);
  expect(statuses.mock.calls.map(([{ status }]) => status)).toEqual(['awaiting_review', 'completed']);
  expect(ends.mock.calls).toEqual([[runId, 'completed' satisfies RunStatus]]);
  // "my own" is none of the built-in workflow names, so it is reported as "custom" and the user's
  // own name stays out of the report.
  expect(usage.mock.calls).toEqual([
    ['workflow_run_completed', expect.objectContaining({ outcome: 'completed', flow: 'custom' })],
  ]);
});

test('no other module writes the status of a run', () => {
  const sources = readdirSync('main/src', { recursive: true, encoding: 'utf8' }).filter(
    (path) => path.endsWith('.ts') && !path.endsWith('.test.ts') && !path.includes('migrations'),
  );
  // Looks between SET and WHERE within one template string, so a status in the condition is
  // allowed: "SET outcome = ? WHERE status = ?" passes, "SET outcome = ?, status = ?" does not. A
  // column such as status_since does not match either.
  const writesStatus = /UPDATE workflow_runs\s+SET((?!WHERE)[^`])*\bstatus\s*=/;
  const writers = sources.filter((path) => writesStatus.test(readFileSync(join('main/src', path), 'utf8')));
  expect(writers).toEqual([]); // transitions.ts itself puts its statements together
});
