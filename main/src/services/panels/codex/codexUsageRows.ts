import type { AgentTokenUsage } from '../../../../../shared/streamParser/agentStreamEvent';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { statement } from '../../../database/statement';
import { errorMessage } from '../../../utils/errorMessage';
import { storeEvent } from './appServer/eventRows';
import { completeUsage } from './appServer/usageAccumulator';

/** What a thread has used for which no result of a turn speaks. */
export interface CodexUsagePayload {
  type: 'subagent_usage';
  provider: 'codex';
  thread_id: string;
  parent_thread_id: string | null;
  /** The turn of ours that it belongs to; null when that is not known. */
  invocation_id: string | null;
  model_inferred: boolean;
  message: { model: string; usage: Required<AgentTokenUsage> };
}

/** "replace": the row holds what it was given last. "additive": and what other processes have put there. */
export type CodexUsageRowMode = 'replace' | 'additive';

/** Where nobody knows the model. */
export const CODEX_DEFAULT_MODEL = 'codex-default';

export function storeUsageRow(
  db: DatabaseLike,
  runId: string,
  key: string,
  payload: CodexUsagePayload,
  createdAt: string,
): void {
  storeEvent(db).run(runId, payload.type, JSON.stringify(payload), createdAt, key);
}

const storedPayload = statement<[key: string], { payload_json: string }>(
  'SELECT payload_json FROM raw_events WHERE dedup_key = ?',
);

/** Stores the usage rows of one process. */
export class CodexUsageRowWriter {
  /** By key, what other processes have used. */
  private readonly earlier = new Map<string, Required<AgentTokenUsage>>();

  constructor(
    private readonly db: DatabaseLike,
    private readonly logger?: LoggerLike,
  ) {}

  /** Never throws. The next write of the key holds whatever this one could not store. */
  write(runId: string, key: string, payload: CodexUsagePayload, mode: CodexUsageRowMode): void {
    try {
      const { model, usage } = payload.message;
      const inAll = mode === 'additive' ? sum(this.earlierUsage(key), usage) : usage;
      const row = { ...payload, message: { model, usage: inAll } };
      storeUsageRow(this.db, runId, key, row, new Date().toISOString());
    } catch (error) {
      this.logger?.warn(`[CodexUsage] the row ${key} is not stored: ${errorMessage(error)}`);
    }
  }

  private earlierUsage(key: string): Required<AgentTokenUsage> {
    const known = this.earlier.get(key);
    if (known) return known;
    const payload = parsedJson(storedPayload(this.db).get(key)?.payload_json);
    const message = isRecord(payload) && isRecord(payload['message']) ? payload['message'] : {};
    const usage = completeUsage(isRecord(message['usage']) ? message['usage'] : undefined);
    this.earlier.set(key, usage);
    return usage;
  }
}

function sum(one: Required<AgentTokenUsage>, other: Required<AgentTokenUsage>): Required<AgentTokenUsage> {
  return {
    input_tokens: one.input_tokens + other.input_tokens,
    output_tokens: one.output_tokens + other.output_tokens,
    cache_read_input_tokens: one.cache_read_input_tokens + other.cache_read_input_tokens,
    cache_creation_input_tokens: one.cache_creation_input_tokens + other.cache_creation_input_tokens,
    reasoning_output_tokens: one.reasoning_output_tokens + other.reasoning_output_tokens,
  };
}
