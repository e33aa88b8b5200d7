/*
 * Tests how usage gets from raw events into stored figures and back out through the queries. Each
 * test writes agent results through one helper, so the expected sums can be added up by hand. The
 * first sets a stored rollup beside runs that have none; the second starts the backfill twice over
 * the same database, with a replay that fails the first time.
 */
import { expect, test } from 'vitest';
import { insertRow, insertRun, recordingLogger } from '../../../../../test/builders';
import { backlog } from '../../../../../test/builders/backlog';
import { selectRunUsageRollups, selectSessionRunTokenTotals } from '../../insightsQueries';
import { runBootUsageBackfills } from './runUsageBackfill';
import { rollupRunUsage } from './runUsageRollup';

function history() {
  const { db } = backlog();
  const used = (run_id: string, input_tokens: number, output_tokens: number) =>
    insertRow(db, 'raw_events', {
      run_id,
      event_type: 'agent_result',
      payload_json: JSON.stringify({
        model: 'gpt',
        usage: { input_tokens, output_tokens },
        total_cost_usd: 0.5,
      }),
    });
  return { db, used };
}

test('a settled run shows its stored figures, and one at work what it has used so far', () => {
  const { db, used } = history();
  const [settled, live] = [insertRun(db, { session_id: 's' }), insertRun(db, { session_id: 's' })];
  const chat = insertRun(db, { session_id: 's', workflow: '__quick__', substrate: 'sdk' });
  used(settled, 10, 5);
  rollupRunUsage(db, settled);
  // The settled run was rolled up before this, so its stored 10 + 5 = 15 stays, while the live one
  // is summed from its events: 100 + 50 = 150. The answers come in the order of the ids asked for,
  // and an unknown id counts 0.
  for (const run of [settled, live, chat]) used(run, 100, 50);
  const usage = selectRunUsageRollups(db, [live, settled, 'unknown']);
  expect(usage.map(({ totalTokens }) => totalTokens)).toEqual([150, 15, 0]);
  expect(usage[1]).toMatchObject({ costUsd: 0.5, perModelUsage: [{ model: 'gpt' }] });
  // Input is 10 + 100 and output 5 + 50, from the settled and the live run. The chat in the same
  // session adds nothing.
  const totals = { input: 110, output: 55, cacheRead: 0, cacheCreation: 0 };
  expect(selectSessionRunTokenTotals(db, 's')).toEqual(totals);
});

test('a start computes older figures anew, adds those that are missing, and tries again what failed', async () => {
  const { db, used } = history();
  const older = insertRun(db, { status: 'completed' });
  const broken = insertRun(db, { status: 'completed' });
  const atWork = insertRun(db);
  for (const run of [older, broken, atWork]) used(run, 10, 5);
  // A wrong figure on purpose: it has to give way to the 10 that the events add up to.
  insertRow(db, 'run_usage', { run_id: older, input_tokens: 999 });
  // This event marks the run as one of Codex, so the replay is called for it and not for the
  // others.
  const codex = { run_id: broken, event_type: 'codex_app_server_notification', payload_json: '{}' };
  insertRow(db, 'raw_events', codex);
  const logger = recordingLogger();
  let isBroken = true;
  const replayCodexRun = () => {
    if (isBroken) throw new Error('no thread');
    return { hasResponses: false, rowsWritten: 0 };
  };
  const stored = () =>
    db.prepare('SELECT run_id, input_tokens, coverage FROM run_usage ORDER BY coverage').all();

  // The first start replaces the older figure and fails on the broken run. The sweep that follows
  // still stores a row for that run, which makes two; the run at work gets none.
  await runBootUsageBackfills(db, { replayCodexRun }, logger);
  expect(logger.lines).toContain('warn: [runUsageBackfill] run backfill failed');
  expect(stored()).toHaveLength(2);
  isBroken = false;
  // Now the broken run alone is left to do. Its replay finds no responses, so its row is replaced
  // with the coverage "codex-root-only", and with no failure left the version is marked as done.
  await runBootUsageBackfills(db, { replayCodexRun }, logger);
  expect(stored()).toEqual(
    [
      { run_id: broken, input_tokens: 10, coverage: 'codex-root-only' },
      { run_id: older, input_tokens: 10, coverage: 'complete' },
    ].sort((one, other) => one.coverage.localeCompare(other.coverage)),
  );
  expect(db.prepare('SELECT accounting_version FROM usage_backfill_marker').pluck().all()).toEqual([1]);
});
