/**
 * Reads a run's usage out of the stored events of its agents. Pure: the same rows always give the same figures, and
 * bad ones are passed over.
 *
 * Agents tell the same tokens more than once. Claude stores a message as several rows that each repeat its usage, sums
 * up each query in a result, and tells with it the counters of the whole process, its sub-agents included.
 */
import type { LoggerLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { type Contribution, ContributionLedger } from './contributionLedger';
import { CostLadder } from './costLadder';
import { mostSevereCoverage, type UsageCoverage } from './coverage';
import {
  apportionTokens,
  filled,
  type ModelTokens,
  noTokens,
  parseModelUsage,
  plus,
  readUsage,
  sumOfAll,
  sumOfModels,
  TOKEN_KINDS,
  type Tokens,
  tokensOf,
  UNKNOWN_MODEL,
} from './tokens';

export interface UsageFoldRow {
  id: number;
  eventType: string;
  payloadJson: string;
  dedupKey: string | null;
  createdAt: string;
  inWindow?: boolean;
}

export const USAGE_FOLD_EVENT_TYPES = [
  'assistant',
  'agent_assistant',
  'subagent_usage',
  'result',
  'agent_result',
] as const;

/** Of the present rules. Figures of version 0 were computed by earlier ones, which counted each row of a message. */
export const ACCOUNTING_VERSION = 1;

export type UsageFoldMode = 'current' | 'legacy';

/** Null for a run without stored figures. */
export function usageFoldModeForVersion(version: number | null): UsageFoldMode {
  return version === 0 ? 'legacy' : 'current';
}

export interface UsageFoldOptions {
  mode: UsageFoldMode;
  /** What to call the model of a result that names none. */
  fallbackModelLabel?: (provider: string | null) => string;
  logger?: LoggerLike;
  runId?: string;
}

export interface FoldedUsage extends Tokens {
  totalTokens: number;
  /** Null when no agent told it. */
  costUsd: number | null;
  numTurns: number | null;
  assistantMessageCount: number;
  /** Null when there was none, or several. */
  model: string | null;
  multiModel: boolean;
  perModel: ModelTokens;
  contributions: Contribution[];
  accountingVersion: number;
  coverage: UsageCoverage;
}

export function foldRunUsage(rows: readonly UsageFoldRow[], options: UsageFoldOptions): FoldedUsage {
  const fold = new UsageFold(options);
  for (const row of rows) {
    const payload = parsedJson(row.payloadJson);
    if (!isRecord(payload)) continue;
    if (options.mode === 'legacy') fold.readByLegacyRules(row, payload);
    else fold.read(row, payload);
  }
  return options.mode === 'legacy' ? fold.finishByLegacyRules() : fold.finish();
}

type Payload = Record<string, unknown>;

interface OuterMessage {
  row: UsageFoldRow;
  model: string;
  tokens: Tokens;
}

/** The counters of one agent process when it last told them, and what its queries have used since. */
interface ProcessReading {
  reading: ModelTokens;
  cost: number | null;
  outer: Tokens;
  outerByModel: ModelTokens;
}

interface Booking {
  row: UsageFoldRow;
  model: string;
  tokens: Tokens;
}

class UsageFold {
  private readonly ledger = new ContributionLedger();
  private readonly cost = new CostLadder();
  private readonly models = new RunModel();
  private turns: number | null = null;
  private coverage: UsageCoverage = 'complete';
  /** By session: lanes work at the same time, and the result of one closes no other's query. */
  private readonly openQueries = new Map<string, Map<string, OuterMessage>>();
  private readonly processes = new Map<string, ProcessReading>();
  private readonly segments = new Map<string, ProcessReading>();
  /** What sub-agents have used, as the counters of their process tell it, and as their own rows do. */
  private readonly ofCounters: Booking[] = [];
  private readonly ofOwnRows: Booking[] = [];
  private latestProviderModel: string | undefined;
  private readonly legacyResults: Booking[] = [];

  constructor(private readonly options: UsageFoldOptions) {}

  read(row: UsageFoldRow, payload: Payload): void {
    switch (row.eventType) {
      case 'assistant':
        return this.readMessage(row, payload);
      case 'agent_assistant':
        this.models.record(payload['model']);
        this.latestProviderModel = filled(payload['model']) ?? this.latestProviderModel;
        return;
      case 'subagent_usage':
        return this.readSubagent(row, payload);
      case 'result':
        return this.readResult(row, payload);
      case 'agent_result':
        return this.readProviderResult(row, payload);
    }
  }

  finish(): FoldedUsage {
    // Nobody has summed these up. They belong to queries that were cut off, or are under way.
    for (const query of this.openQueries.values()) {
      for (const { row, model, tokens } of query.values()) this.ledger.add(row, model, tokens, 0);
    }
    this.bookSubagents();
    return this.finishAs(ACCOUNTING_VERSION, this.coverage);
  }

  private readMessage(row: UsageFoldRow, payload: Payload): void {
    const message = isRecord(payload['message']) ? payload['message'] : {};
    this.models.record(message['model']);
    // A sub-agent's messages pass through here too. Its usage comes with the counters.
    if (payload['parent_tool_use_id'] != null || !isRecord(message['usage'])) return;
    const query = entryOf(this.openQueries, sessionOf(payload), () => new Map<string, OuterMessage>());
    const id = filled(message['id']) ?? `row ${row.id}`;
    if (query.has(id)) return;
    const model = filled(message['model']) ?? UNKNOWN_MODEL;
    query.set(id, { row, model, tokens: readUsage(message['usage']) });
    this.ledger.add(row, model, noTokens(), 1);
  }

  private readSubagent(row: UsageFoldRow, payload: Payload): void {
    const message = isRecord(payload['message']) ? payload['message'] : {};
    this.models.record(message['model']);
    if (!isRecord(message['usage'])) return;
    const booking = {
      row,
      model: filled(message['model']) ?? UNKNOWN_MODEL,
      tokens: readUsage(message['usage']),
    };
    if (!row.dedupKey?.startsWith('codex-')) {
      this.ofOwnRows.push(booking);
      return;
    }
    if (payload['model_inferred'] === true) this.raise('codex-model-inferred');
    if (CODEX_RUN_LEVEL_KEYS.some((prefix) => row.dedupKey?.startsWith(prefix)))
      this.raise('codex-run-level');
    this.ledger.add(row, booking.model, booking.tokens, 0);
  }

  private readResult(row: UsageFoldRow, payload: Payload): void {
    this.readTotals(payload);
    const outer = isRecord(payload['usage']) ? readUsage(payload['usage']) : noTokens();
    const outerByModel = apportionTokens(outer, this.closeQuery(sessionOf(payload)));
    for (const [model, tokens] of outerByModel) this.ledger.add(row, model, tokens, 0);

    const reading = parseModelUsage(payload);
    const before = this.processOf(payload, reading, outer);
    before.outer = plus(before.outer, outer);
    for (const [model, tokens] of outerByModel) {
      before.outerByModel.set(model, plus(before.outerByModel.get(model) ?? noTokens(), tokens));
    }
    if (!reading) return;
    this.readCounters(row, reading, before);
    Object.assign(before, { reading, outer: noTokens(), outerByModel: new Map() });
  }

  /** What the counters have grown by, beyond the queries themselves, was used by sub-agents and side jobs. */
  private readCounters(row: UsageFoldRow, reading: ModelTokens, before: ProcessReading): void {
    const growth = new Map(
      [...reading].map(([model, tokens]) => {
        const earlier = before.reading.get(model) ?? noTokens();
        return [model, tokensOf((kind) => tokens[kind] - earlier[kind])];
      }),
    );
    const grown = sumOfModels(growth);
    const delta = tokensOf((kind) => grown[kind] - before.outer[kind]);
    if (TOKEN_KINDS.some((kind) => delta[kind] < 0)) {
      const context = { runId: this.options.runId, rawEventId: row.id };
      this.options.logger?.debug('[usageFold] the counters of an agent have grown by too little', context);
    }
    const weights = new Map(
      [...growth].map(([model, tokens]) => {
        const own = sumOfAll(before.outerByModel.get(model) ?? noTokens());
        return [model, Math.max(0, sumOfAll(tokens) - own)];
      }),
    );
    const isAnyPositive = [...weights.values()].some((weight) => weight > 0);
    const shares = isAnyPositive ? weights : new Map([...growth.keys()].map((model) => [model, 1]));
    const positive = tokensOf((kind) => Math.max(0, delta[kind]));
    for (const [model, tokens] of apportionTokens(positive, shares)) {
      this.ofCounters.push({ row, model, tokens });
    }
  }

  /** Both tell of the same sub-agents, each of some that the other leaves out. The larger sum of each kind counts. */
  private bookSubagents(): void {
    const sums = [this.ofCounters, this.ofOwnRows].map((bookings) =>
      bookings.reduce((sum, { tokens }) => plus(sum, tokens), noTokens()),
    );
    const [counters, ownRows] = sums as [Tokens, Tokens];
    for (const { row, model, tokens } of this.ofCounters) {
      const counted = tokensOf((kind) => (counters[kind] >= ownRows[kind] ? tokens[kind] : 0));
      this.ledger.add(row, model, counted, 0);
    }
    for (const { row, model, tokens } of this.ofOwnRows) {
      const counted = tokensOf((kind) => (counters[kind] < ownRows[kind] ? tokens[kind] : 0));
      this.ledger.add(row, model, counted, 0);
    }
  }

  /** The result stands for its messages. Answers how much each model took part. */
  private closeQuery(session: string): Map<string, number> {
    const messages = [session, ''].flatMap((id) => [...(this.openQueries.get(id)?.values() ?? [])]);
    this.openQueries.delete(session);
    this.openQueries.delete('');
    const weights = (weightOf: (message: OuterMessage) => number) => {
      const byModel = new Map<string, number>();
      for (const message of messages) {
        byModel.set(message.model, (byModel.get(message.model) ?? 0) + weightOf(message));
      }
      return byModel;
    };
    if (messages.length === 0) return new Map([[UNKNOWN_MODEL, 1]]);
    const byTokens = weights(({ tokens }) => tokens.inputTokens + tokens.outputTokens);
    return [...byTokens.values()].some((weight) => weight > 0) ? byTokens : weights(() => 1);
  }

  private processOf(payload: Payload, reading: ModelTokens | null, outer: Tokens): ProcessReading {
    const begin = (): ProcessReading => ({
      reading: new Map(),
      cost: null,
      outer: noTokens(),
      outerByModel: new Map(),
    });
    const processId = processOfRow(payload);
    if (processId) return entryOf(this.processes, processId, begin);
    this.raise('claude-segments-inferred');
    const cost = typeof payload['total_cost_usd'] === 'number' ? payload['total_cost_usd'] : null;
    const session = sessionOf(payload);
    let segment = entryOf(this.segments, session, begin);
    if (isInferredSegmentBoundary(segment, cost, reading, plus(segment.outer, outer))) {
      segment = begin();
      this.segments.set(session, segment);
    }
    segment.cost = cost ?? segment.cost;
    return segment;
  }

  private readProviderResult(row: UsageFoldRow, payload: Payload): void {
    this.readTotals(payload);
    if (!isRecord(payload['usage'])) return;
    const provider = filled(payload['provider']) ?? null;
    const model =
      filled(payload['model']) ??
      this.latestProviderModel ??
      this.options.fallbackModelLabel?.(provider) ??
      UNKNOWN_MODEL;
    this.ledger.add(row, model, readUsage(payload['usage']), 1);
  }

  private readTotals(payload: Payload): void {
    const { num_turns: turns } = payload;
    if (typeof turns === 'number' && Number.isFinite(turns)) this.turns = (this.turns ?? 0) + turns;
    this.cost.add(payload, processOfRow(payload));
  }

  private raise(coverage: UsageCoverage): void {
    this.coverage = mostSevereCoverage(this.coverage, coverage);
  }

  // The earlier rules. Stored figures that they gave are split by them too, or the parts would not add up.

  readByLegacyRules(row: UsageFoldRow, payload: Payload): void {
    if (row.eventType === 'result' || row.eventType === 'agent_result') {
      this.readTotals(payload);
      if (!isRecord(payload['usage'])) return;
      this.legacyResults.push({ row, model: '', tokens: readUsage(payload['usage']) });
      return;
    }
    const message = isRecord(payload['message']) ? payload['message'] : {};
    const reported = row.eventType === 'agent_assistant' ? payload['model'] : message['model'];
    this.models.record(reported);
    if (!isRecord(message['usage'])) return;
    const messages = row.eventType === 'subagent_usage' ? 0 : 1;
    this.ledger.add(row, filled(reported) ?? UNKNOWN_MODEL, readUsage(message['usage']), messages);
  }

  finishByLegacyRules(): FoldedUsage {
    if (this.ledger.assistantMessageCount === 0) {
      const model = this.options.fallbackModelLabel?.(null) ?? UNKNOWN_MODEL;
      for (const { row, tokens } of this.legacyResults) this.ledger.add(row, model, tokens, 1, false);
    }
    return this.finishAs(0, 'legacy');
  }

  private finishAs(accountingVersion: number, coverage: UsageCoverage): FoldedUsage {
    const { total, assistantMessageCount, perModel } = this.ledger;
    return {
      ...total,
      totalTokens: total.inputTokens + total.outputTokens,
      costUsd: this.cost.finish(),
      numTurns: this.turns,
      assistantMessageCount,
      ...this.models.resolution,
      perModel,
      contributions: this.ledger.contributions(),
      accountingVersion,
      coverage,
    };
  }
}

/** Usage of Codex that is known to belong to the run, but not to which of its agents. */
const CODEX_RUN_LEVEL_KEYS = ['codex-unattributed:', 'codex-usage-topup:', 'codex-subagent-run:'];

/** One model, or the knowledge that there were several. */
class RunModel {
  resolution: { model: string | null; multiModel: boolean } = { model: null, multiModel: false };

  record(value: unknown): void {
    const model = filled(value);
    if (this.resolution.multiModel || !model || model === UNKNOWN_MODEL) return;
    const isOther = this.resolution.model !== null && this.resolution.model !== model;
    this.resolution = isOther ? { model: null, multiModel: true } : { model, multiModel: false };
  }
}

/** Whether a result that names no process belongs to a new one: the counters of the old one only grow. */
export function isInferredSegmentBoundary(
  last: Pick<ProcessReading, 'cost' | 'reading'>,
  cost: number | null,
  reading: ModelTokens | null,
  outerSinceReading: Tokens,
): boolean {
  if (cost !== null && last.cost !== null && cost < last.cost) return true;
  if (!reading || last.reading.size === 0) return false;
  for (const [model, before] of last.reading) {
    const now = reading.get(model) ?? noTokens();
    if (TOKEN_KINDS.some((kind) => now[kind] < before[kind])) return true;
  }
  const expected = sumOfAll(sumOfModels(last.reading)) + sumOfAll(outerSinceReading);
  return sumOfAll(sumOfModels(reading)) < expected;
}

function sessionOf(payload: Payload): string {
  return filled(payload['session_id']) ?? '';
}

function processOfRow(payload: Payload): string | null {
  return filled(payload['halvoran_process_instance_id']) ?? null;
}

function entryOf<Key, Value>(map: Map<Key, Value>, key: Key, make: () => Value): Value {
  const value = map.get(key) ?? make();
  map.set(key, value);
  return value;
}
