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
