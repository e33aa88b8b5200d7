/**
 * Where the walk of a run waits for a person. Both gates wake on the changes of inbox items and never poll.
 */
import type { EventEmitter } from 'node:events';
import { HUMAN_GATE_AGENT } from '../../../../shared/agents';
import type { LoggerLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { errorMessage } from '../../utils/errorMessage';
import { gateDecisionFromResolution } from '../gateDecision';
import type { GateOptions } from '../gates/gateBody';
import type { GateItem } from '../gates/gateItems';
import type { WalkGateVerdict } from './controllerTypes';
import type { BlockingItemsGate, HumanGate, HumanGateRequest, PendingBlockingItem } from './gateTypes';

export const parseGateVerdict = gateDecisionFromResolution;

export interface SettledGate {
  runId: string;
  stepId: string;
  resolution: string | null;
  /** A person has put the gate away. That is a rejection, and has no resolution either. */
  dismissed: boolean;
  reviewItemId: string;
}

export interface HumanGateOpener {
  /** Null when the gate is open already. */
  openHumanGate(runId: string, stepId: string, title: string, options?: GateOptions): Promise<string | null>;
  findPendingGate?(runId: string, stepId: string): Promise<string | null>;
  /** Where a person has answered while the run did not listen. */
  findUnheardAnswer?(runId: string, stepId: string): string | null;
  /** The run acts on the answer now. */
  closeGateAnswers?(runId: string, stepId: string): void;
  readGateItem?(reviewItemId: string): GateItem | null;
  /** Brings about what the decision stands for, before the run goes on. */
  onGateResolved?(gate: SettledGate): Promise<unknown>;
  maybeResumeRun?(runId: string): Promise<boolean>;
}

type Settlement = Pick<SettledGate, 'resolution' | 'dismissed'>;

export class ReviewQueueHumanGate implements HumanGate {
  constructor(
    private readonly opener: HumanGateOpener,
    private readonly events: EventEmitter,
    private readonly channelFor: (projectId: number) => string,
    private readonly logger?: LoggerLike,
  ) {}

  async resolve(request: HumanGateRequest): Promise<WalkGateVerdict> {
    const { runId, projectId, step, signal, onOpened } = request;
    if (signal?.aborted) return 'abort';
    let target: string | undefined;
    let settle: (settlement: Settlement | 'abort') => void = () => {};
    const settled = new Promise<Settlement | 'abort'>((resolve) => (settle = resolve));
    const stopListening = listen(this.events, this.channelFor(projectId), signal, {
      onChange({ reviewItemId, action, item }) {
        if (reviewItemId !== target) return;
        if (action === 'dismissed') settle({ resolution: null, dismissed: true });
        if (action === 'resolved') settle({ resolution: resolutionOf(item), dismissed: false });
      },
      onAbort: () => settle('abort'),
    });
    try {
      const opened = await this.open(request);
      target = opened.reviewItemId;
      const item = this.opener.readGateItem?.(target) ?? null;
      // Somebody may have been faster than this listener.
      if (item?.status === 'dismissed') settle({ resolution: null, dismissed: true });
      else if (item?.status === 'resolved') settle({ resolution: item.resolution, dismissed: false });
      else if (!signal?.aborted) {
        const { title, body } = item ?? { title: step.name, body: '' };
        this.tell(() => onOpened?.({ ...opened, title, body }));
      }
      const settlement = await settled;
      if (settlement === 'abort') return 'abort';
      stopListening();
      await this.apply({ runId, stepId: step.id, reviewItemId: target, ...settlement });
      return settlement.dismissed ? 'reject' : parseGateVerdict(settlement.resolution);
    } finally {
      stopListening();
    }
  }

  private async open({ runId, step, reviewReportedSinceMs, failure }: HumanGateRequest) {
    const options = {
      ...(reviewReportedSinceMs !== undefined && { reviewReportedSinceMs }),
      ...(failure && { failure }),
    };
    const title = step.gateHeader || step.name;
    const given = Object.keys(options).length > 0 ? options : undefined;
    // An agent that has failed, or has done its step again since, is asked about as it is now.
    const isOfPerson = !failure && step.agent === HUMAN_GATE_AGENT;
    const unheard = isOfPerson ? this.opener.findUnheardAnswer?.(runId, step.id) : null;
    if (unheard) return { reviewItemId: unheard, resumed: true };
    // An item that was settled between the two questions is neither new nor pending. The gate then opens anew.
    for (let attempt = 0; attempt < 2; attempt++) {
      const opened = await this.opener.openHumanGate(runId, step.id, title, given);
      if (opened) return { reviewItemId: opened, resumed: false };
      const pending = await this.opener.findPendingGate?.(runId, step.id);
      if (pending) return { reviewItemId: pending, resumed: true };
    }
    throw new Error(`The gate "${title}" could not be opened: the run is in no state to wait for a person.`);
  }

  /** In this order, so that the next step finds the world as the decision has made it. Nothing keeps the walk from waking. */
  private async apply(gate: SettledGate): Promise<void> {
    const { runId, stepId } = gate;
    try {
      await this.opener.onGateResolved?.(gate);
    } catch (error) {
      const context = { runId, stepId, error: errorMessage(error) };
      this.logger?.warn('[ReviewQueueHumanGate] gate side-effects failed (fail-soft)', context);
    }
    await resume(() => this.opener.maybeResumeRun?.(runId));
    await resume(async () => this.opener.closeGateAnswers?.(runId, stepId));
  }

  private tell(hear: () => unknown): void {
    const report = (error: unknown) =>
      this.logger?.warn('[ReviewQueueHumanGate] a listener failed', { error: errorMessage(error) });
    (async () => hear())().catch(report);
  }
}

export interface BlockingItemsOpener {
  hasPendingBlockingItems(runId: string): boolean;
  /** False when nothing is open any more. */
  parkForBlockingReview(runId: string): Promise<boolean>;
  maybeResumeRun(runId: string): Promise<boolean>;
  listPendingBlockingItems?(runId: string): PendingBlockingItem[];
}

export class ReviewQueueBlockingItemsGate implements BlockingItemsGate {
  constructor(
    private readonly opener: BlockingItemsOpener,
    private readonly events: EventEmitter,
    private readonly channelFor: (projectId: number) => string,
    private readonly logger?: LoggerLike,
  ) {}

  async awaitClear({
    runId,
    projectId,
    signal,
  }: Parameters<BlockingItemsGate['awaitClear']>[0]): Promise<'proceed' | 'abort'> {
    if (!this.opener.hasPendingBlockingItems(runId)) return 'proceed';
    if (signal?.aborted) return 'abort';
    let settle: (outcome: 'proceed' | 'abort') => void = () => {};
    const settled = new Promise<'proceed' | 'abort'>((resolve) => (settle = resolve));
    const stopListening = listen(this.events, this.channelFor(projectId), signal, {
      onChange: () => {
        if (!this.opener.hasPendingBlockingItems(runId)) settle('proceed');
      },
      onAbort: () => settle('abort'),
    });
    try {
      // False also where the run cannot stand still; what is open counts, not that.
      await this.opener.parkForBlockingReview(runId);
      if (!this.opener.hasPendingBlockingItems(runId)) settle('proceed');
      const outcome = await settled;
      stopListening();
      if (outcome === 'proceed') await resume(() => this.opener.maybeResumeRun(runId));
      return outcome;
    } finally {
      stopListening();
    }
  }

  listPendingBlockingItems(runId: string): PendingBlockingItem[] {
    try {
      return this.opener.listPendingBlockingItems?.(runId) ?? [];
    } catch (error) {
      const context = { runId, error: errorMessage(error) };
      this.logger?.warn('[ReviewQueueBlockingItemsGate] the open items could not be read', context);
      return [];
    }
  }
}

interface ItemChange {
  reviewItemId: string;
  action: string;
  item?: unknown;
}

/** Answers the function that stops listening. */
export function listen(
  events: EventEmitter,
  channel: string,
  signal: AbortSignal | undefined,
  { onChange, onAbort }: { onChange: (change: ItemChange) => void; onAbort: () => void },
): () => void {
  const hear = (payload: unknown) => {
    if (!isRecord(payload)) return;
    const { reviewItemId, action, item } = payload;
    if (typeof reviewItemId === 'string' && typeof action === 'string') {
      onChange({ reviewItemId, action, item });
    }
  };
  events.on(channel, hear);
  signal?.addEventListener('abort', onAbort);
  return () => {
    events.off(channel, hear);
    signal?.removeEventListener('abort', onAbort);
  };
}

/** Whatever comes of it, the walk goes on. */
export async function resume(ask: () => Promise<unknown> | undefined): Promise<void> {
  try {
    await ask();
  } catch {
    // The next status write of the run says what is wrong with it.
  }
}

function resolutionOf(item: unknown): string | null {
  const resolution = isRecord(item) ? item['resolution'] : undefined;
  return typeof resolution === 'string' ? resolution : null;
}
