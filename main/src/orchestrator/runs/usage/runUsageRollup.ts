import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { statement } from '../../../database/statement';
import { errorMessage } from '../../../utils/errorMessage';
import { type RunUsageRollup, selectRunUsageRollupsFromRawEvents } from '../../insightsQueries';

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

/** Stores what a run has used, once it settles and whenever more becomes known. Whoever calls it has done their work. */
export function rollupRunUsage(db: DatabaseLike, runId: string, logger?: LoggerLike): void {
  try {
    for (const rollup of selectRunUsageRollupsFromRawEvents(db, [runId], logger)) {
      writeRunUsageRow(db, rollup, 'replace');
    }
  } catch (error) {
    logger?.warn('[runUsage] the usage of a run could not be stored', { runId, error: errorMessage(error) });
  }
}
