import { isRecord } from './isRecord';

/** One model's counters in the `modelUsage` of a result, which names every model the agent tool called. */
export interface ModelUsageEntry {
  contextWindow: number;
  [counter: string]: unknown;
}

/**
 * The main model's entry: the one with the largest context window, since an agent tool leaves its side jobs
 * to smaller models. Null when none reports a window.
 */
export function primaryModelUsageEntry(modelUsage: unknown): ModelUsageEntry | null {
  if (!isRecord(modelUsage)) return null;
  let primary: ModelUsageEntry | null = null;
  for (const entry of Object.values(modelUsage)) {
    if (hasWindow(entry) && entry.contextWindow > (primary?.contextWindow ?? 0)) primary = entry;
  }
  return primary;
}

export function primaryModelContextWindow(modelUsage: unknown): number | null {
  return primaryModelUsageEntry(modelUsage)?.contextWindow ?? null;
}

function hasWindow(entry: unknown): entry is ModelUsageEntry {
  return isRecord(entry) && typeof entry['contextWindow'] === 'number';
}
