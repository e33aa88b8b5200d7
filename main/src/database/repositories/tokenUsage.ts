import type { DatabaseLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { statement } from '../statement';

/** What the chats of a session have used. Its workflow runs are counted elsewhere. */
export interface TokenUsage {
  totalInputTokens: number;
  totalOutputTokens: number;
  totalCacheReadTokens: number;
  totalCacheCreationTokens: number;
  /** The finished turns that reported their usage. */
  messageCount: number;
}

const NO_USAGE: TokenUsage = {
  totalInputTokens: 0,
  totalOutputTokens: 0,
  totalCacheReadTokens: 0,
  totalCacheCreationTokens: 0,
  messageCount: 0,
};

/** A long chat holds hundreds of megabytes; this much of it is in memory at a time. */
const ROWS_AT_A_TIME = 500;

/**
 * Whoever opens a long chat would wait until all of it had been read, so these rows have an index of their own. Whoever
 * changes this gives that another name.
 */
export const TELLS_OF_USAGE = `type = 'json' AND (instr(data, '"result"') OR instr(data, '"agent_result"'))`;

const selectNewResults = statement<[sessionId: string, afterId: number], { id: number; data: string }>(`
  SELECT id, data FROM session_outputs
  WHERE session_id = ? AND id > ? AND ${TELLS_OF_USAGE} ORDER BY id LIMIT ${ROWS_AT_A_TIME}`);

/** Sums each output once, however often the total is asked for. */
export class SessionTokenUsage {
  private readonly counted = new Map<string, { lastId: number; totals: TokenUsage }>();

  read(db: DatabaseLike, sessionId: string): TokenUsage {
    let { lastId, totals } = this.counted.get(sessionId) ?? { lastId: 0, totals: NO_USAGE };
    for (;;) {
      const rows = selectNewResults(db).all(sessionId, lastId);
      const newest = rows.at(-1);
      if (!newest) return totals;
      lastId = newest.id;
      totals = add(totals, sumSessionOutputTokenUsage(rows));
      this.counted.set(sessionId, { lastId, totals });
    }
  }
}

/** Only the message that ends a turn counts: it carries the usage of the whole turn. */
export function sumSessionOutputTokenUsage(rows: readonly { data: string }[]): TokenUsage {
  return rows.reduce((totals, row) => add(totals, usageOfTurn(row.data)), NO_USAGE);
}

function usageOfTurn(json: string): TokenUsage {
  const usage = usageRecord(json);
  if (!usage) return NO_USAGE;
  return {
    totalInputTokens: count(usage.input_tokens),
    totalOutputTokens: count(usage.output_tokens),
    totalCacheReadTokens: count(usage.cache_read_input_tokens),
    totalCacheCreationTokens: count(usage.cache_creation_input_tokens),
    messageCount: 1,
  };
}

function usageRecord(json: string): Record<string, unknown> | undefined {
  const message = parsedJson(json);
  const endsTurn = isRecord(message) && (message.type === 'result' || message.type === 'agent_result');
  return endsTurn && isRecord(message.usage) ? message.usage : undefined;
}

function count(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}

function add(one: TokenUsage, other: TokenUsage): TokenUsage {
  return {
    totalInputTokens: one.totalInputTokens + other.totalInputTokens,
    totalOutputTokens: one.totalOutputTokens + other.totalOutputTokens,
    totalCacheReadTokens: one.totalCacheReadTokens + other.totalCacheReadTokens,
    totalCacheCreationTokens: one.totalCacheCreationTokens + other.totalCacheCreationTokens,
    messageCount: one.messageCount + other.messageCount,
  };
}
