import type { AgentTokenUsage } from '../../../../../shared/streamParser/agentStreamEvent';
import type { LoggerLike } from '../../../../../shared/types/seams';
import type { ServerNotification } from './appServer/frames';
import type { ThreadTokenUsageUpdated, TokenUsageBreakdown } from './appServer/protocol';
import {
  addTo,
  CodexTurnUsageAccumulator,
  CodexUsageTotals,
  completeUsage,
} from './appServer/usageAccumulator';
import {
  type CodexDescendant,
  CodexDescendantRegistry,
  CodexResponsePairingLedger,
  sameUsage,
} from './appServer/usageLedger';
import {
  type CodexUsageSignal,
  parseCodexUsageSignals,
  type RawResponseCompleted,
} from './appServer/usageNotifications';
import { CODEX_DEFAULT_MODEL, type CodexUsagePayload, type CodexUsageRowWriter } from './codexUsageRows';

const DRAIN_TIMEOUT_MS = 60_000;

/** A turn of ours, which pays for everybody who is sent off in it. */
export interface CodexUsageOwner {
  readonly invocationId: string;
  readonly runId: string;
  readonly model: string;
  /** "draining" once its turn is over, and agents that it has sent off may still work. */
  state: 'active' | 'draining' | 'sealed';
  /** Null until Codex has named it. */
  codexTurnId: string | null;
  readonly accumulator: CodexTurnUsageAccumulator;
}

export function createCodexUsageOwner({
  rootThreadId,
  ...owner
}: {
  invocationId: string;
  runId: string;
  model: string;
  rootThreadId: string;
}): CodexUsageOwner {
  const accumulator = new CodexTurnUsageAccumulator(rootThreadId);
  return { ...owner, state: 'active', codexTurnId: null, accumulator };
}

export interface CodexUsageTrackerOptions {
  runId: string;
  /** Absent for a process behind which no run stands. */
  writer?: Pick<CodexUsageRowWriter, 'write'>;
  logger?: LoggerLike;
  /** How long agents may go on after their turn and still count for it. */
  drainTimeoutMs?: number;
  /** By role, the model that it is bound to; null for a role with any model. */
  roleModels?: Readonly<Record<string, string | null>>;
  /** At the end, when something became known after a turn was over. */
  onLateRows?: () => void;
}

/**
 * How the requests of a thread are counted. Codex tells of each response only in a conversation that this process has
 * begun; in one that it goes on with, it tells no more than what its threads have used.
 */
type UsageSource = 'responses' | 'updates';

interface CountedRequest {
  threadId: string;
  turnId: string;
  responseId: string;
  usage: TokenUsageBreakdown;
}

interface Drain {
  timer: NodeJS.Timeout;
  waiters: (() => void)[];
}

/**
 * Counts the tokens of one Codex process, each request once. What its own thread uses in a turn stands in the result
 * of that turn; what other agents use is stored in rows of their own.
 */
export class CodexProcessUsageTracker {
  private rootThreadId: string | null = null;
  private source: UsageSource = 'responses';
  private rootModel: string | null = null;
  private activeOwner: CodexUsageOwner | null = null;
  private readonly owners = new Set<CodexUsageOwner>();
  private readonly drains = new Map<CodexUsageOwner, Drain>();
  private readonly descendants = new CodexDescendantRegistry<CodexUsageOwner>((threadId) =>
    threadId === this.rootThreadId ? this.activeOwner : null,
  );
  private readonly ledger = new CodexResponsePairingLedger();
  private readonly spawnCalls = new Map<string, { agentType: string | null; model: string | null }>();
  /** Requests of threads of which nobody has said yet who has sent them off. */
  private readonly buffered = new Map<string, CountedRequest[]>();
  private readonly unattributed = new Map<string, CodexUsageTotals>();
  private readonly sources = new Map<string, UsageSource>();
  /** By thread, the last update that was counted. */
  private readonly lastCounted = new Map<string, TokenUsageBreakdown>();
  private readonly begunTurns = new Set<string>();
  private countedUpdates = 0;
  private isSettled = false;
  private hasSealedRoot = false;
  private hasLateRows = false;

  constructor(private readonly options: CodexUsageTrackerOptions) {}

  /** `isResumed` when the conversation was begun by an earlier process. */
  setRootThread(threadId: string, isResumed = false): void {
    this.rootThreadId = threadId;
    this.source = isResumed ? 'updates' : 'responses';
  }

  /** The turn that begins now. */
  bindOwner(owner: CodexUsageOwner): void {
    this.activeOwner = owner;
    this.owners.add(owner);
    this.rootModel = owner.model;
  }

  observe(notification: ServerNotification): void {
    if (this.isSettled) return;
    const signals = parseCodexUsageSignals(notification);
    if (signals.length === 0) return;
    for (const signal of signals) this.handle(signal);
    for (const owner of [...this.drains.keys()]) {
      if (this.isDrained(owner)) this.seal(owner);
    }
  }

  /** The turn is over, and its result holds what its own thread has used. */
  sealRoot(owner: CodexUsageOwner): void {
    if (owner.state === 'active') owner.state = 'draining';
    this.hasSealedRoot = true;
  }

  /** The turn was stopped, so that no result speaks for it. */
  recordInterruptedRoot(owner: CodexUsageOwner): void {
    const usage = owner.accumulator.rootSnapshot();
    if (owner.state === 'active' && usage && this.rootThreadId !== null) {
      const { invocationId, model } = owner;
      const key = `codex-root-interrupted:${invocationId}:${this.rootThreadId}`;
      const payload = payloadOf(this.rootThreadId, usage, { model, inferred: false }, { invocationId });
      this.options.writer?.write(this.options.runId, key, payload, 'replace');
    }
    this.sealRoot(owner);
  }

  /** Resolves once all agents that were sent off in this turn are done, or have taken too long. */
  drain(owner: CodexUsageOwner): Promise<void> {
    this.sealRoot(owner);
    if (owner.state === 'sealed') return Promise.resolve();
    return new Promise((resolve) => {
      const pending = this.drains.get(owner);
      if (pending) {
        pending.waiters.push(resolve);
        return;
      }
      const { drainTimeoutMs = DRAIN_TIMEOUT_MS } = this.options;
      const timer = setTimeout(() => {
        this.warn(
          `drain timed out after ${drainTimeoutMs}ms for invocation ${owner.invocationId}; late descendant usage goes unattributed`,
        );
        this.seal(owner);
      }, drainTimeoutMs).unref();
      this.drains.set(owner, { timer, waiters: [resolve] });
      if (this.isDrained(owner)) this.seal(owner);
    });
  }

  isDraining(owner: CodexUsageOwner): boolean {
    return this.drains.has(owner);
  }

  cancelDrains(): void {
    for (const owner of [...this.drains.keys()]) this.seal(owner);
  }

  /** Once the process can say nothing more. */
  settle(): void {
    if (this.isSettled) return;
    for (const owner of [...this.owners]) this.seal(owner);
    for (const [threadId, requests] of this.ledger.takeUnanswered()) {
      const totals = new CodexUsageTotals();
      for (const request of requests) totals.add(request);
      this.warn(
        `response_usage_missing: ${requests.length} request(s) of thread ${threadId} are counted run-level`,
      );
      this.writeOfRun('codex-usage-topup', threadId, totals);
    }
    this.giveUpBuffered();
    this.isSettled = true;
    if (this.hasLateRows) this.options.onLateRows?.();
  }

  private handle(signal: CodexUsageSignal): void {
    switch (signal.kind) {
      case 'response':
        return this.countResponse(signal.notification);
      case 'tokenUsage':
        return this.countUpdate(signal.notification);
      case 'spawn': {
        const model = signal.model || null; // empty as long as Codex has not chosen one
        const children = signal.receiverThreadIds.map((threadId) => ({ threadId, model }));
        return this.register(signal.senderThreadId, signal.turnId, children);
      }
      case 'spawnCall':
        this.spawnCalls.set(signal.callId, signal);
        return;
      case 'subAgentStarted': {
        const model = this.modelOfCall(signal.callId, signal.threadId);
        return this.register(signal.threadId, signal.turnId, [{ threadId: signal.agentThreadId, model }]);
      }
      case 'agentStates':
        for (const { threadId, terminal } of signal.states) {
          if (terminal) this.descendants.markTerminal(threadId);
        }
        return;
      case 'turnStarted':
        this.begunTurns.add(signal.turnId);
        return this.descendants.markRunning(signal.threadId);
      case 'threadActive':
        return this.descendants.markRunning(signal.threadId);
      case 'turnCompleted':
        return this.descendants.markTerminal(signal.threadId);
      case 'threadIdle':
        // A new thread is idle before it begins, and only then does Codex say who has sent it off.
        if (this.descendants.get(signal.threadId)) this.descendants.markTerminal(signal.threadId);
        return;
      case 'compaction':
        return this.ledger.observeCompaction(signal.threadId);
    }
  }

  private countUpdate(update: ThreadTokenUsageUpdated): void {
    const { threadId, turnId, tokenUsage } = update;
    if (this.sourceOf(threadId) === 'responses') {
      this.ledger.observeTokenUsage(update);
      return;
    }
    // Before it goes on with a conversation, Codex tells again what the last turn has used.
    if (!this.begunTurns.has(turnId)) return;
    if (!this.ledger.observeTokenUsage(update, false)) return;
    const { last } = tokenUsage;
    if (last.totalTokens === 0 && last.inputTokens === 0 && last.outputTokens === 0) return;
    this.lastCounted.set(threadId, last);
    this.countedUpdates += 1;
    const responseId = `token-usage:${threadId}:${this.countedUpdates}`;
    this.route({ threadId, turnId, responseId, usage: last });
  }

  private countResponse(response: RawResponseCompleted): void {
    const { threadId, usage } = response;
    if (this.sourceOf(threadId) === 'updates') {
      this.sources.set(threadId, 'responses');
      const counted = this.lastCounted.get(threadId);
      this.lastCounted.delete(threadId);
      if (counted && usage && sameUsage(counted, usage)) {
        this.ledger.observeResponse(response, false);
        return;
      }
    }
    if (this.ledger.observeResponse(response) && usage) this.route({ ...response, usage });
  }

  private sourceOf(threadId: string): UsageSource {
    return this.sources.get(threadId) ?? this.source;
  }

  private route(request: CountedRequest): void {
    const { threadId, turnId, responseId, usage } = request;
    if (threadId === this.rootThreadId) {
      const owner = this.activeOwner;
      const isOfTurn = owner?.state === 'active' && (owner.codexTurnId ?? turnId) === turnId;
      if (isOfTurn) owner.accumulator.observeResponse(threadId, responseId, usage);
      else this.countForRun(request);
      return;
    }
    const descendant = this.descendants.get(threadId);
    if (this.unattributed.has(threadId)) this.countForRun(request);
    else if (descendant) this.countForOwner(descendant, request);
    else this.buffered.set(threadId, [...(this.buffered.get(threadId) ?? []), request]);
  }

  private countForOwner(descendant: CodexDescendant<CodexUsageOwner>, request: CountedRequest): void {
    const { threadId, parentThreadId, owner } = descendant;
    if (owner.state === 'sealed' || this.unattributed.has(threadId)) {
      this.countForRun(request);
      return;
    }
    owner.accumulator.observeResponse(threadId, request.responseId, request.usage);
    const usage = owner.accumulator.threadSnapshot(threadId);
    if (!usage || !this.options.writer) return;
    this.hasLateRows ||= this.hasSealedRoot;
    const { invocationId, runId } = owner;
    const model = this.descendants.resolveModel(threadId, owner.model);
    const payload = payloadOf(threadId, usage, model, { invocationId, parentThreadId });
    this.options.writer.write(runId, `codex-subagent:${invocationId}:${threadId}`, payload, 'replace');
  }

  private countForRun({ threadId, usage }: CountedRequest): void {
    if (!this.unattributed.has(threadId)) {
      this.warn(
        `descendant_usage_unattributed: thread ${threadId} (run ${this.options.runId}) has no live owning invocation; its usage is counted run-level`,
      );
    }
    this.writeOfRun('codex-unattributed', threadId, addTo(this.unattributed, threadId, usage));
  }

  private writeOfRun(prefix: string, threadId: string, totals: CodexUsageTotals): void {
    const usage = totals.snapshot();
    const { writer, runId } = this.options;
    if (!usage || !writer) return;
    this.hasLateRows ||= this.hasSealedRoot;
    const descendant = this.descendants.get(threadId);
    const rootModel = this.rootModel ?? CODEX_DEFAULT_MODEL;
    const model =
      threadId === this.rootThreadId
        ? { model: rootModel, inferred: false }
        : this.descendants.resolveModel(threadId, descendant?.owner.model ?? rootModel);
    const payload = payloadOf(threadId, usage, model, { parentThreadId: descendant?.parentThreadId });
    writer.write(runId, `${prefix}:${runId}:${threadId}`, payload, 'additive');
  }

  private register(
    parentThreadId: string,
    turnId: string,
    children: { threadId: string; model: string | null }[],
  ): void {
    for (const descendant of this.descendants.register(parentThreadId, turnId, children)) {
      const requests = this.buffered.get(descendant.threadId) ?? [];
      this.buffered.delete(descendant.threadId);
      for (const request of requests) this.countForOwner(descendant, request);
    }
  }

  /** Null when the agent's model can only be guessed. */
  private modelOfCall(callId: string, spawnerThreadId: string): string | null {
    const call = this.spawnCalls.get(callId);
    if (!call) return null;
    if (call.model) return call.model;
    if (call.agentType) {
      const ofRole = this.options.roleModels?.[call.agentType];
      if (ofRole !== null) return ofRole ?? null;
    }
    if (spawnerThreadId === this.rootThreadId) return this.activeOwner?.model ?? this.rootModel;
    const spawner = this.descendants.resolveModel(spawnerThreadId, '');
    return spawner.inferred ? null : spawner.model;
  }

  private isDrained(owner: CodexUsageOwner): boolean {
    // Where usage is counted by updates, no response ever follows.
    return this.descendants
      .of(owner)
      .every(
        ({ threadId, isRunning }) =>
          !isRunning && (this.source === 'updates' || !this.ledger.isResponsePending(threadId)),
      );
  }

  private seal(owner: CodexUsageOwner): void {
    const drain = this.drains.get(owner);
    this.drains.delete(owner);
    clearTimeout(drain?.timer);
    owner.state = 'sealed';
    this.owners.delete(owner);
    if (this.activeOwner === owner) this.activeOwner = null;
    if (this.owners.size === 0) this.giveUpBuffered();
    for (const resolve of drain?.waiters ?? []) resolve();
  }

  /** Nobody is left to whom these could belong. */
  private giveUpBuffered(): void {
    const requests = [...this.buffered.values()].flat();
    this.buffered.clear();
    for (const request of requests) this.countForRun(request);
  }

  private warn(message: string): void {
    this.options.logger?.warn(`[CodexUsage] ${message}`);
  }
}

function payloadOf(
  threadId: string,
  usage: AgentTokenUsage,
  { model, inferred }: { model: string; inferred: boolean },
  { invocationId, parentThreadId }: { invocationId?: string; parentThreadId?: string },
): CodexUsagePayload {
  return {
    type: 'subagent_usage',
    provider: 'codex',
    thread_id: threadId,
    parent_thread_id: parentThreadId ?? null,
    invocation_id: invocationId ?? null,
    model_inferred: inferred,
    message: { model, usage: completeUsage(usage) },
  };
}
