/** What runs have used, for people to read. Nothing here writes. */
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import type { SessionTokens } from '../../../shared/types/sessionStatistics';
import { QUICK_WORKFLOW_NAME } from '../../../shared/types/workflows';
import { groupedBy } from '../../../shared/utils/groupedBy';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { statement } from '../database/statement';
import { isUsageCoverage, type UsageCoverage } from './runs/usage/coverage';
import type { Tokens } from './runs/usage/tokens';
import {
  type FoldedUsage,
  foldRunUsage,
  USAGE_FOLD_EVENT_TYPES,
  type UsageFoldMode,
  type UsageFoldRow,
  usageFoldModeForVersion,
} from './runs/usage/usageFold';

/**
 * Filled from two sources: the fold of a run's raw events gives every field but the three times,
 * and a stored row can replace the sums.
 */
export interface RunUsageRollup extends Tokens {
  runId: string;
  /** Null when there was none, or several. */
  model: string | null;
  multiModel: boolean;
  /**
   * Comes from the events even where the sums are stored ones, because the stored row is not read
   * for a split by model.
   */
  perModelUsage: ({ model: string } & Tokens)[];
  /** Input and output; what a cache served does not count. */
  totalTokens: number;
  /** Null when no agent told it. */
  costUsd: number | null;
  numTurns: number | null;
  assistantMessageCount: number;
  accountingVersion: number;
  coverage: UsageCoverage;
  startedAt: string | null;
  endedAt: string | null;
  gateReachedAt: string | null;
}

/** In the order of the ids. A run that has settled shows its stored figures, any other what it has used so far. */
export function selectRunUsageRollups(db: DatabaseLike, runIds: readonly string[]): RunUsageRollup[] {
  // Nothing asked for means no query at all.
  if (runIds.length === 0) return [];
  // The ids travel as one JSON array in a single parameter, so the SQL text is the same for one
  // run or for hundreds.
  const ids = JSON.stringify(runIds);
  const stored = new Map(
    storedUsage(db)
      .all(ids)
      .map((row) => [row.run_id, row]),
  );
  const times = new Map(
    timesOfRuns(db)
      .all(ids)
      .map((row) => [row.id, row]),
  );
  // A run with stored figures is folded in the mode that belongs to their accounting version, so
  // its split by model follows the rules of that version. Without a row, the version is null.
  const folded = foldRuns(db, runIds, (runId) =>
    usageFoldModeForVersion(stored.get(runId)?.accounting_version ?? null),
  );
  // The order of the spreads decides: stored figures cover the live ones, and the times come last
  // because the fold leaves them null. `model`, `multiModel` and `perModelUsage` are not in the
  // stored part and stay as folded.
  return runIds.map((runId) => {
    const row = stored.get(runId);
    // `foldRuns` makes an entry for each id it is given, even for one without events.
    const live = folded.get(runId)!;
    const { started_at, ended_at, gate_reached_at } = times.get(runId) ?? {};
    return {
      ...live,
      ...(row && rollupFromMaterializedRow(row)),
      startedAt: isoTime(started_at),
      endedAt: isoTime(ended_at),
      gateReachedAt: isoTime(gate_reached_at),
    };
  });
}

/** The same from the events of the agents alone, by the present rules. */
export function selectRunUsageRollupsFromRawEvents(
  db: DatabaseLike,
  runIds: readonly string[],
  logger?: LoggerLike,
): RunUsageRollup[] {
  // The times stay null here, since only `selectRunUsageRollups` looks them up.
  const folded = foldRuns(db, runIds, () => 'current', logger);
  return runIds.map((runId) => folded.get(runId)!);
}

interface UsageRow {
  run_id: string;
  input_tokens: number;
  output_tokens: number;
  cache_read_tokens: number;
  cache_creation_tokens: number;
  cost_usd: number | null;
  num_turns: number | null;
  assistant_message_count: number;
  accounting_version: number;
  coverage: string;
}

const storedUsage = statement<[runIds: string], UsageRow>(
  'SELECT * FROM run_usage WHERE run_id IN (SELECT value FROM json_each(?))',
);

/**
 * Returns just the fields that the table can answer for, since whatever is named here replaces the
 * live value. With 100 tokens of input, 20 of output and 900 read from the cache, the total is
 * 120. A coverage that is not known counts as 'legacy'.
 */
function rollupFromMaterializedRow(row: UsageRow) {
  return {
    inputTokens: row.input_tokens,
    outputTokens: row.output_tokens,
    cacheReadTokens: row.cache_read_tokens,
    cacheCreationTokens: row.cache_creation_tokens,
    totalTokens: row.input_tokens + row.output_tokens, // older releases have stored another sum
    costUsd: row.cost_usd,
    numTurns: row.num_turns,
    assistantMessageCount: row.assistant_message_count,
    accountingVersion: row.accounting_version,
    coverage: isUsageCoverage(row.coverage) ? row.coverage : 'legacy',
  };
}

type RunTimes = Record<'started_at' | 'ended_at' | 'gate_reached_at', string | null>;

const timesOfRuns = statement<[runIds: string], RunTimes & { id: string }>(`
  SELECT id, started_at, ended_at, gate_reached_at FROM workflow_runs
  WHERE id IN (SELECT value FROM json_each(?))`);

/**
 * Null, undefined and an empty text all give null.
 */
function isoTime(stored: string | null | undefined): string | null {
  return stored ? parseTimestamp(stored).toISOString() : null;
}

/**
 * Put into the SQL as quoted literals, which works because the types are constants of the program;
 * none may contain a quote.
 */
const EVENT_TYPES = USAGE_FOLD_EVENT_TYPES.map((type) => `'${type}'`).join(', ');

/**
 * Sorted by id within a run, so that the fold meets the events of a run in ascending order of
 * their ids.
 */
const foldRows = statement<[runIds: string], UsageFoldRow & { runId: string }>(`
  SELECT id, run_id AS runId, event_type AS eventType, payload_json AS payloadJson, dedup_key AS dedupKey,
    created_at AS createdAt
  FROM raw_events
  WHERE run_id IN (SELECT value FROM json_each(?)) AND event_type IN (${EVENT_TYPES})
  ORDER BY run_id, id`);

/**
 * One query fetches the events of all runs; they are then grouped and folded run by run. Both
 * selections above rely on an entry for every id.
 */
function foldRuns(
  db: DatabaseLike,
  runIds: readonly string[],
  modeOf: (runId: string) => UsageFoldMode,
  logger?: LoggerLike,
): Map<string, RunUsageRollup> {
  const rows = groupedBy(foldRows(db).all(JSON.stringify(runIds)), ({ runId }) => runId);
  return new Map(
    runIds.map((runId) => {
      // Handed over as a function, so that the run is looked up only if the fold asks for a label.
      const fallbackModelLabel = () => modelLabelOf(db, runId);
      const options = { mode: modeOf(runId), fallbackModelLabel, logger, runId };
      return [runId, rollupFromFold(runId, foldRunUsage(rows.get(runId) ?? [], options))];
    }),
  );
}

const agentOfRun = statement<[runId: string], { model: string | null; provider: string | null }>(
  'SELECT model, agent_provider AS provider FROM workflow_runs WHERE id = ?',
);

/**
 * A run without a provider and with the model 'opus' gives 'claude:opus'; without a model, or
 * without such a run, just 'claude'.
 */
function modelLabelOf(db: DatabaseLike, runId: string): string {
  const run = agentOfRun(db).get(runId);
  return [run?.provider ?? 'claude', run?.model].filter(Boolean).join(':');
}

/**
 * `contributions` is taken out under an unused name so that it does not slip into the rollup with
 * the rest.
 */
function rollupFromFold(
  runId: string,
  { perModel, contributions: _days, ...usage }: FoldedUsage,
): RunUsageRollup {
  const perModelUsage = [...perModel].map(([model, tokens]) => ({ model, ...tokens }));
  return { runId, ...usage, perModelUsage, startedAt: null, endedAt: null, gateReachedAt: null };
}

// The turns of a session's chat count with its chat. Those of Claude's terminal are known by their run alone.
const hostedRuns = statement<[sessionId: string, quick: string], { id: string }>(`
  SELECT runs.id FROM workflow_runs runs JOIN workflows ON workflows.id = runs.workflow_id
  WHERE runs.session_id = ? AND NOT (workflows.name = ? AND runs.substrate = 'sdk')`);

/** What the workflow runs of a session have used, beside its chats. */
export function selectSessionRunTokenTotals(db: DatabaseLike, sessionId: string): SessionTokens {
  const runIds = hostedRuns(db)
    .all(sessionId, QUICK_WORKFLOW_NAME)
    .map(({ id }) => id);
  // A session without such runs keeps these zeros.
  const totals = { input: 0, output: 0, cacheRead: 0, cacheCreation: 0 };
  // Settled runs add their stored sums and the others their live ones, so the totals can grow
  // while a run works.
  for (const run of selectRunUsageRollups(db, runIds)) {
    totals.input += run.inputTokens;
    totals.output += run.outputTokens;
    totals.cacheRead += run.cacheReadTokens;
    totals.cacheCreation += run.cacheCreationTokens;
  }
  return totals;
}
