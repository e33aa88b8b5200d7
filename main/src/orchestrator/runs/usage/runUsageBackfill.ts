/*
 * Brings the stored usage of runs in line with their raw events when the program starts. A first
 * pass recomputes runs under the current accounting version and remembers its progress twice: a
 * mark for each run, so a later start skips it, and one for the whole version, so later starts
 * skip the search. A second pass then stores a row for ended runs that still have none. The order
 * matters, because the second pass reads what the first may have added from Codex.
 */
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { isTerminalStatus, type RunStatus } from '../../../../../shared/workflows/runStateMachine';
import { statement } from '../../../database/statement';
import { errorMessage } from '../../../utils/errorMessage';
import { selectRunUsageRollupsFromRawEvents } from '../../insightsQueries';
import { mostSevereCoverage, type UsageCoverage } from './coverage';
import { writeRunUsageRow } from './runUsageRollup';
import { ACCOUNTING_VERSION, USAGE_FOLD_EVENT_TYPES } from './usageFold';

export interface UsageBackfillDeps {
  /** Stores what Codex has told of its sub-agents, as rows of usage. Asking again changes nothing. */
  replayCodexRun?: (runId: string) => { hasResponses: boolean; rowsWritten: number };
}

/**
 * Candidates are the sum of backfilled and failed. When the version was already done, all counts
 * are 0 and markerWritten is false, since this call wrote nothing.
 */
export interface UsageBackfillResult {
  candidates: number;
  backfilled: number;
  failed: number;
  markerWritten: boolean;
}

interface Candidate {
  runId: string;
  status: RunStatus;
  /**
   * SQLite answers EXISTS with 0 or 1, not with a boolean.
   */
  hasCodex: 0 | 1;
  hasUsage: 0 | 1;
}

const CODEX_EVENT = 'codex_app_server_notification';
/**
 * Put into the SQL text as a quoted list, since a single placeholder cannot stand for several
 * values. The Codex event is added so that a run with no other usage events is found too.
 */
const EVENT_TYPES = [...USAGE_FOLD_EVENT_TYPES, CODEX_EVENT].map((type) => `'${type}'`).join(', ');

const isDone = statement('SELECT 1 FROM usage_backfill_marker WHERE accounting_version = ?');
const markDone = statement('INSERT OR IGNORE INTO usage_backfill_marker (accounting_version) VALUES (?)');
const markRun = statement(
  'INSERT OR IGNORE INTO usage_backfill_runs (run_id, accounting_version) VALUES (?, ?)',
);

/**
 * Takes runs of any status, newest first, that have events bearing on usage and no mark for this
 * version. Raising ACCOUNTING_VERSION therefore makes all of them candidates again.
 */
const findCandidates = statement<[version: number], Candidate>(`
  SELECT runs.id AS runId, runs.status,
    EXISTS (SELECT 1 FROM raw_events WHERE run_id = runs.id AND event_type = '${CODEX_EVENT}') AS hasCodex,
    EXISTS (SELECT 1 FROM run_usage WHERE run_id = runs.id) AS hasUsage
  FROM workflow_runs runs
  WHERE EXISTS (SELECT 1 FROM raw_events WHERE run_id = runs.id AND event_type IN (${EVENT_TYPES}))
    AND NOT EXISTS (SELECT 1 FROM usage_backfill_runs WHERE run_id = runs.id AND accounting_version = ?)
  ORDER BY runs.created_at DESC`);

/** Computes the stored figures anew, once for each version of the rules. What fails is tried again at the next start. */
export async function backfillUsageAccounting(
  db: DatabaseLike,
  deps: UsageBackfillDeps,
  logger?: LoggerLike,
): Promise<UsageBackfillResult> {
  const result = { candidates: 0, backfilled: 0, failed: 0, markerWritten: false };
  if (isDone(db).get(ACCOUNTING_VERSION)) return result;
  const candidates = findCandidates(db).all(ACCOUNTING_VERSION);
  result.candidates = candidates.length;
  for (const candidate of candidates) {
    await new Promise(setImmediate); // the program has just started, and somebody is using it
    // One run that fails is counted and logged, and the loop goes on with the next.
    try {
      backfillRun(db, deps, candidate);
      result.backfilled += 1;
    } catch (error) {
      result.failed += 1;
      const context = { runId: candidate.runId, error: errorMessage(error) };
      logger?.warn('[runUsageBackfill] run backfill failed', context);
    }
  }
  // A single failure withholds the mark for the version, so the next start searches again and
  // finds just the runs without a mark of their own. With no candidates at all the mark is written
  // too.
  if (result.failed === 0) {
    markDone(db).run(ACCOUNTING_VERSION);
    result.markerWritten = true;
  }
  return result;
}

function backfillRun(db: DatabaseLike, { replayCodexRun }: UsageBackfillDeps, run: Candidate): void {
  const { runId, status, hasCodex, hasUsage } = run;
  // The figures and the mark of the run are committed together. If anything throws, neither stays,
  // and the run remains a candidate.
  db.transaction(() => {
    let known: UsageCoverage = 'complete';
    if (hasCodex && replayCodexRun) {
      const { hasResponses, rowsWritten } = replayCodexRun(runId);
      if (rowsWritten > 0) known = 'codex-run-level';
      // Comes second so that it wins: with rows written but no responses the run counts as
      // "codex-root-only", the less exact of the two.
      if (!hasResponses) known = 'codex-root-only';
    }
    // A run still at work without a stored row gets only its mark, because figures stored now
    // would soon be out of date.
    if (hasUsage || isTerminalStatus(status)) {
      const [rollup] = selectRunUsageRollupsFromRawEvents(db, [runId]);
      if (!rollup) throw new Error('run_usage fold returned no row');
      // The fold and the replay each have their own view of exactness, and the worse one is kept:
      // "legacy" from the fold stays "legacy" even if the replay says "complete".
      const coverage = mostSevereCoverage(rollup.coverage, known);
      writeRunUsageRow(db, { ...rollup, coverage }, 'replace');
    }
    markRun(db).run(runId, ACCOUNTING_VERSION);
  })();
}

/**
 * Any raw event is enough here, even one that tells nothing of usage. Runs at work are left out by
 * their status.
 */
const runsWithoutUsage = statement<[], { id: string }>(`
  SELECT id FROM workflow_runs runs
  WHERE status IN ('completed', 'failed', 'canceled')
    AND EXISTS (SELECT 1 FROM raw_events WHERE run_id = runs.id)
    AND NOT EXISTS (SELECT 1 FROM run_usage WHERE run_id = runs.id)`);

/** For runs that ended without anybody storing what they had used, as in a crash. */
export function backfillRunUsageRollups(db: DatabaseLike): { materialized: number; candidates: number } {
  const runs = runsWithoutUsage(db).all();
  let materialized = 0;
  for (const { id } of runs) {
    const [rollup] = selectRunUsageRollupsFromRawEvents(db, [id]);
    // Writes with "ignore" where the recomputation uses "replace": this pass fills gaps and is not
    // meant to change figures that exist. The sum counts what was written, so it can be lower than
    // the number of candidates.
    if (rollup) materialized += writeRunUsageRow(db, rollup, 'ignore');
  }
  return { materialized, candidates: runs.length };
}

/** Runs in the background of each start, and never fails it. */
export async function runBootUsageBackfills(
  db: DatabaseLike,
  deps: UsageBackfillDeps,
  logger?: LoggerLike,
): Promise<void> {
  // Covers both passes. A run that fails is already dealt with inside the first, but an error in
  // its own queries ends up here and skips the sweep until the next start.
  try {
    const { candidates, backfilled, failed } = await backfillUsageAccounting(db, deps, logger);
    // Stays quiet on an ordinary start, when the version is done and there are no candidates.
    if (candidates > 0) {
      const retried = failed > 0 ? `, ${failed} failed (retried next boot)` : '';
      logger?.info(
        `[runUsageBackfill] usage accounting backfill: ${backfilled} of ${candidates} run(s) recomputed${retried}`,
      );
    }
    // Afterwards, since it relies on what Codex has told of its sub-agents.
    const swept = backfillRunUsageRollups(db);
    if (swept.materialized > 0) {
      logger?.info(
        `[runUsageBackfill] materialized ${swept.materialized} missing run_usage rollup(s) of ${swept.candidates} candidate(s)`,
      );
    }
  } catch (error) {
    const context = { error: errorMessage(error) };
    logger?.warn('[runUsageBackfill] boot usage backfill chain failed (continuing)', context);
  }
}
