import { isRecord } from '../../../../../shared/utils/isRecord';
import { readUsage } from './tokens';

/** Of one agent process, whose costs are told as one growing sum. */
interface Series {
  cost: number;
  outputTokens: number | null;
}

/**
 * Adds up what a run has cost. Claude tells the sum of a whole process with each result, so that only the last one of
 * each process counts; other agents tell the cost of one turn.
 */
export class CostLadder {
  private single: number | undefined;
  private readonly seriesByProcess = new Map<string, Series>();
  /** Where results name no process: how many there have been in a session. */
  private readonly inferred = new Map<string, number>();

  add(payload: Record<string, unknown>, processId: string | null): void {
    const { total_cost_usd: cost, session_id: sessionId } = payload;
    if (typeof cost !== 'number' || !Number.isFinite(cost)) return;
    if (typeof sessionId !== 'string' || !sessionId) {
      this.single = (this.single ?? 0) + cost;
      return;
    }
    const outputTokens = resultModelUsageOutputTokens(payload);
    const key = processId ?? this.inferredProcess(sessionId, payload, cost, outputTokens);
    this.seriesByProcess.set(`${sessionId} ${key}`, { cost, outputTokens });
  }

  /** Null when nobody told a cost. */
  finish(): number | null {
    const costs = [...this.seriesByProcess.values()].map(({ cost }) => cost);
    if (this.single !== undefined) costs.push(this.single);
    return costs.length > 0 ? costs.reduce((sum, cost) => sum + cost) : null;
  }

  private inferredProcess(
    sessionId: string,
    payload: Record<string, unknown>,
    cost: number,
    outputTokens: number | null,
  ): string {
    const number = this.inferred.get(sessionId) ?? 0;
    const last = this.seriesByProcess.get(`${sessionId} #${number}`);
    const usage = isRecord(payload['usage']) ? readUsage(payload['usage']) : undefined;
    const hasTooLittleGrown =
      last?.outputTokens != null &&
      outputTokens !== null &&
      outputTokens - last.outputTokens < (usage?.outputTokens ?? 0);
    const isNew = last !== undefined && (cost < last.cost || hasTooLittleGrown);
    this.inferred.set(sessionId, isNew ? number + 1 : number);
    return `#${isNew ? number + 1 : number}`;
  }
}

/** Null when the counters cannot be compared. Nothing at all is no 0: each result would then begin anew. */
export function resultModelUsageOutputTokens({ modelUsage }: Record<string, unknown>): number | null {
  if (!isRecord(modelUsage)) return null;
  const counts = Object.values(modelUsage).map((entry) => isRecord(entry) && entry['outputTokens']);
  if (counts.length === 0 || !counts.every((tokens) => Number.isFinite(tokens))) return null;
  return counts.reduce<number>((sum, tokens) => sum + Number(tokens), 0);
}
