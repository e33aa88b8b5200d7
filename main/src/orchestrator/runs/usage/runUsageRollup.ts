/*
 * Takes the usage of a run from its raw events and writes it to the run_usage table. Both the
 * first roll-up and the later re-roll end in the same write, which replaces the stored row; the
 * re-roll first checks that there is one. Errors in that work end as a warning, so the caller goes
 * on without the figures.
 */
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { statement } from '../../../database/statement';
import { errorMessage } from '../../../utils/errorMessage';
import { type RunUsageRollup, selectRunUsageRollupsFromRawEvents } from '../../insightsQueries';

/**
 * Bound by position: the order here, in the column list and in the call of run must stay the same.
 * Most are numbers, so the compiler would not notice two that were swapped.
 */
type Parameters = [
  runId: string,
  input: number,
  output: number,
  cacheRead: number,
  cacheCreation: number,
  total: number,
  costUsd: number | null,
  turns: number | null,
  messages: number,
  accountingVersion: number,
  coverage: string,
];

// Without `computed_at`, which then becomes the present moment.
const insertion = (onConflict: 'REPLACE' | 'IGNORE') =>
  statement<Parameters>(`
    INSERT OR ${onConflict} INTO run_usage (
      run_id, input_tokens, output_tokens, cache_read_tokens, cache_creation_tokens, total_tokens,
      cost_usd, num_turns, assistant_message_count, accounting_version, coverage
    ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`);

/**
 * On a conflict, replace puts the new row in place of the old one, while ignore keeps the old one
 * and reports 0 changes.
 */
const insertions = { replace: insertion('REPLACE'), ignore: insertion('IGNORE') };

/** Answers how many rows have changed. */
export function writeRunUsageRow(
  db: DatabaseLike,
  rollup: RunUsageRollup,
  onConflict: keyof typeof insertions,
): number {
  return insertions[onConflict](db).run(
    rollup.runId,
    rollup.inputTokens,
    rollup.outputTokens,
    rollup.cacheReadTokens,
    rollup.cacheCreationTokens,
    rollup.totalTokens,
    rollup.costUsd,
    rollup.numTurns,
    rollup.assistantMessageCount,
    rollup.accountingVersion,
    rollup.coverage,
  ).changes;
}

const isStored = statement<[runId: string]>('SELECT 1 FROM run_usage WHERE run_id = ?');

/** Stores what a run has used, once it settles. Whoever calls it has done their work. */
export function rollupRunUsage(db: DatabaseLike, runId: string, logger?: LoggerLike): void {
  quietly(runId, logger, () => writeRollup(db, runId, logger));
}

/** For what becomes known afterwards. A run that has not settled yet stores it when it does. */
export function rerollRunUsage(db: DatabaseLike, runId: string, logger?: LoggerLike): void {
  quietly(runId, logger, () => {
    if (isStored(db).get(runId)) writeRollup(db, runId, logger);
  });
}

/**
 * Sets figures and never adds to stored ones, so a second call doubles nothing. Without a rollup
 * the loop writes nothing and a stored row stays as it is.
 */
function writeRollup(db: DatabaseLike, runId: string, logger?: LoggerLike): void {
  for (const rollup of selectRunUsageRollupsFromRawEvents(db, [runId], logger)) {
    writeRunUsageRow(db, rollup, 'replace');
  }
}

/**
 * The work must be synchronous, since a rejected promise would slip past the catch. Without a
 * logger a failure leaves no trace.
 */
function quietly(runId: string, logger: LoggerLike | undefined, work: () => void): void {
  try {
    work();
  } catch (error) {
    logger?.warn('[runUsage] the usage of a run could not be stored', { runId, error: errorMessage(error) });
  }
}
