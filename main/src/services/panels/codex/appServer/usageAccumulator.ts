import type { AgentTokenUsage } from '../../../../../../shared/streamParser/agentStreamEvent';
import type { TokenUsageBreakdown } from './protocol';

/** Adds up the tokens of several requests. Codex counts cached input as input, here no counter contains another. */
export class CodexUsageTotals {
  count = 0;
  private uncachedInput = 0;
  private cachedInput = 0;
  private cacheWriteInput = 0;
  private output = 0;
  private reasoning = 0;

  add(request: TokenUsageBreakdown): void {
    const { inputTokens, cachedInputTokens, cacheWriteInputTokens } = request;
    this.count += 1;
    this.uncachedInput += Math.max(0, inputTokens - cachedInputTokens - cacheWriteInputTokens);
    this.cachedInput += cachedInputTokens;
    this.cacheWriteInput += cacheWriteInputTokens;
    this.output += request.outputTokens;
    this.reasoning += request.reasoningOutputTokens;
  }

  /** Undefined while nothing has been added. */
  snapshot(): Required<AgentTokenUsage> | undefined {
    if (this.count === 0) return undefined;
    return {
      input_tokens: this.uncachedInput,
      output_tokens: this.output,
      cache_read_input_tokens: this.cachedInput,
      cache_creation_input_tokens: this.cacheWriteInput,
      reasoning_output_tokens: this.reasoning, // a part of the output
    };
  }
}

/** What a turn has used, for each of the threads that belong to it. */
export class CodexTurnUsageAccumulator {
  private readonly threads = new Map<string, CodexUsageTotals>();
  private readonly responseIds = new Set<string>();

  constructor(private readonly rootThreadId: string) {}

  observeResponse(threadId: string, responseId: string, request: TokenUsageBreakdown): void {
    if (this.responseIds.has(responseId)) return;
    this.responseIds.add(responseId);
    addTo(this.threads, threadId, request);
  }

  rootSnapshot(): Required<AgentTokenUsage> | undefined {
    return this.threadSnapshot(this.rootThreadId);
  }

  threadSnapshot(threadId: string): Required<AgentTokenUsage> | undefined {
    return this.threads.get(threadId)?.snapshot();
  }
}

/** Adds a request to the totals of its thread, and answers these. */
export function addTo(
  threads: Map<string, CodexUsageTotals>,
  threadId: string,
  request: TokenUsageBreakdown,
): CodexUsageTotals {
  const totals = threads.get(threadId) ?? new CodexUsageTotals();
  threads.set(threadId, totals);
  totals.add(request);
  return totals;
}

export function completeUsage(usage: AgentTokenUsage | undefined): Required<AgentTokenUsage> {
  return {
    input_tokens: usage?.input_tokens ?? 0,
    output_tokens: usage?.output_tokens ?? 0,
    cache_read_input_tokens: usage?.cache_read_input_tokens ?? 0,
    cache_creation_input_tokens: usage?.cache_creation_input_tokens ?? 0,
    reasoning_output_tokens: usage?.reasoning_output_tokens ?? 0,
  };
}
