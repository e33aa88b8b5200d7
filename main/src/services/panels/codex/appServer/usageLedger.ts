import type { ThreadTokenUsageUpdated, TokenUsageBreakdown } from './protocol';
import type { RawResponseCompleted } from './usageNotifications';

export function sameUsage(one: TokenUsageBreakdown, other: TokenUsageBreakdown): boolean {
  return usageKey(one) === usageKey(other);
}

function usageKey(usage: TokenUsageBreakdown): string {
  return [
    usage.totalTokens,
    usage.inputTokens,
    usage.cachedInputTokens,
    usage.cacheWriteInputTokens,
    usage.outputTokens,
    usage.reasoningOutputTokens,
  ].join(':');
}

/** Usages of which several may be equal, in the order in which each came first. */
export class UsageMultiset {
  size = 0;
  private readonly entries = new Map<string, { usage: TokenUsageBreakdown; count: number }>();

  add(usage: TokenUsageBreakdown): void {
    const key = usageKey(usage);
    const entry = this.entries.get(key) ?? { usage, count: 0 };
    this.entries.set(key, entry);
    entry.count += 1;
    this.size += 1;
  }

  /** False when there is none like it. */
  take(usage: TokenUsageBreakdown): boolean {
    const key = usageKey(usage);
    const entry = this.entries.get(key);
    if (!entry) return false;
    entry.count -= 1;
    this.size -= 1;
    if (entry.count === 0) this.entries.delete(key);
    return true;
  }

  drain(): TokenUsageBreakdown[] {
    const usages = [...this.entries.values()].flatMap(({ usage, count }) =>
      Array.from({ length: count }, () => usage),
    );
    this.entries.clear();
    this.size = 0;
    return usages;
  }
}

/** An agent that another agent has sent off. */
export interface CodexDescendant<Owner> {
  readonly threadId: string;
  readonly parentThreadId: string;
  /** The turn in which it was sent off. */
  readonly turnId: string;
  readonly owner: Owner;
  /** The one that it was sent off with; null when nobody has named one. */
  readonly model: string | null;
  isRunning: boolean;
}

/** Who has sent off whom, and to which owner each one belongs: that of the agent with which the chain began. */
export class CodexDescendantRegistry<Owner> {
  private readonly records = new Map<string, CodexDescendant<Owner>>();
  /** Codex tells of an agent's work before it tells who has sent it off. */
  private readonly endedEarly = new Set<string>();

  /** `ownerOfRoot` knows whose turn it is in which a thread sends somebody off that was sent off by nobody. */
  constructor(private readonly ownerOfRoot: (threadId: string, turnId: string) => Owner | null) {}

  /** Answers those that are new. */
  register(
    parentThreadId: string,
    turnId: string,
    children: readonly { threadId: string; model: string | null }[],
  ): CodexDescendant<Owner>[] {
    const owner = this.records.get(parentThreadId)?.owner ?? this.ownerOfRoot(parentThreadId, turnId);
    if (owner === null) return [];
    const added: CodexDescendant<Owner>[] = [];
    for (const { threadId, model } of children) {
      if (this.records.has(threadId)) continue;
      const isRunning = !this.endedEarly.delete(threadId);
      const record = { threadId, parentThreadId, turnId, owner, model, isRunning };
      this.records.set(threadId, record);
      added.push(record);
    }
    return added;
  }

  get(threadId: string): CodexDescendant<Owner> | undefined {
    return this.records.get(threadId);
  }

  of(owner: Owner): CodexDescendant<Owner>[] {
    return [...this.records.values()].filter((record) => record.owner === owner);
  }

  markRunning(threadId: string): void {
    const record = this.records.get(threadId);
    if (record) record.isRunning = true;
    else this.endedEarly.delete(threadId);
  }

  markTerminal(threadId: string): void {
    const record = this.records.get(threadId);
    if (record) record.isRunning = false;
    else this.endedEarly.add(threadId);
  }

  /** An agent works with the model of the one that has sent it off, unless another one was named. */
  resolveModel(threadId: string, fallback: string): { model: string; inferred: boolean } {
    const record = this.records.get(threadId);
    if (record?.model) return { model: record.model, inferred: false };
    const { model } = record ? this.resolveModel(record.parentThreadId, fallback) : { model: fallback };
    return { model, inferred: true };
  }
}

/** What one thread has told so far. */
interface ThreadLedger {
  lastTotal: TokenUsageBreakdown | null;
  responseIds: Set<string>;
  /** Responses whose update has not come yet. */
  early: UsageMultiset;
  /** Updates whose response has not come yet. */
  unanswered: UsageMultiset;
  /** The same, of those that have been counted already. */
  unansweredCounted: UsageMultiset;
  isCompacted: boolean;
}

/**
 * Codex tells of each request twice: with the response, and as what its thread has used. This finds the two together,
 * so that none is counted twice or lost.
 *
 * `isToCount` is false for a request that has been counted by what its thread has used.
 */
export class CodexResponsePairingLedger {
  private readonly threads = new Map<string, ThreadLedger>();

  /** False for an update that has come before. */
  observeTokenUsage({ threadId, tokenUsage }: ThreadTokenUsageUpdated, isToCount = true): boolean {
    const thread = this.thread(threadId);
    const { total, last } = tokenUsage;
    if (thread.lastTotal && sameUsage(thread.lastTotal, total)) return false;
    thread.lastTotal = total;
    const { isCompacted } = thread;
    thread.isCompacted = false;
    const isRequest = last.inputTokens > 0 || last.outputTokens > 0 || (last.totalTokens > 0 && !isCompacted);
    if (!isRequest || thread.early.take(last)) return true;
    (isToCount ? thread.unanswered : thread.unansweredCounted).add(last);
    return true;
  }

  /** False for a response that has come before. */
  observeResponse({ threadId, responseId, usage }: RawResponseCompleted, isToCount = true): boolean {
    const thread = this.thread(threadId);
    if (thread.responseIds.has(responseId)) return false;
    thread.responseIds.add(responseId);
    if (!usage) return true;
    const [first, second] = isToCount
      ? [thread.unanswered, thread.unansweredCounted]
      : [thread.unansweredCounted, thread.unanswered];
    if (!first.take(usage) && !second.take(usage)) thread.early.add(usage);
    return true;
  }

  /** The next update may only tell how long the shortened conversation is. */
  observeCompaction(threadId: string): void {
    this.thread(threadId).isCompacted = true;
  }

  isResponsePending(threadId: string): boolean {
    const thread = this.threads.get(threadId);
    return thread !== undefined && thread.unanswered.size + thread.unansweredCounted.size > 0;
  }

  /** Requests that no response has told the usage of, by their thread. Each is handed out once. */
  takeUnanswered(): [threadId: string, requests: TokenUsageBreakdown[]][] {
    return [...this.threads]
      .map(([threadId, { unanswered }]): [string, TokenUsageBreakdown[]] => [threadId, unanswered.drain()])
      .filter(([, requests]) => requests.length > 0);
  }

  private thread(threadId: string): ThreadLedger {
    const known = this.threads.get(threadId);
    if (known) return known;
    const thread: ThreadLedger = {
      lastTotal: null,
      responseIds: new Set(),
      early: new UsageMultiset(),
      unanswered: new UsageMultiset(),
      unansweredCounted: new UsageMultiset(),
      isCompacted: false,
    };
    this.threads.set(threadId, thread);
    return thread;
  }
}
