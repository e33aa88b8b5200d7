import type { AgentProvider, AgentRuntime } from '../../../../shared/agents';
import { resolveStepAgentKey } from '../../../../shared/agents/agentKeys';
import type { FanOutInnerStep } from '../../../../shared/types/workflows';
import type { SystemicPauseInfo } from './controllerTypes';
import type { FanOut } from './fanOut';

/** How a lane ended that the environment stopped. */
export interface Parking {
  error: string;
  /** "triage" when the lane failed by itself, and its supervisor was the one whom the environment stopped. */
  origin: 'step' | 'triage';
  provider?: AgentProvider;
  runtime?: AgentRuntime;
}

/** As many lanes that fail at the same time with the same words did not all make the same mistake. */
const CORROBORATING_LANES = 3;

interface HeldFailure {
  error: string;
  /** Those at work when it happened, without the ones that have ended since. */
  siblings: Set<string>;
}

/**
 * The lanes that the environment stopped. They wait for one pause together, and none of them counts as failed until
 * somebody gives up on it. A failure that nobody recognised as the environment's is held back until the lanes beside
 * it have ended, since they may have run into the same.
 */
export class SystemicParks {
  private readonly parked = new Map<string, Parking>();
  private readonly held = new Map<string, HeldFailure>();

  constructor(private readonly fanOut: FanOut) {}

  /** More agents would only run into the same condition. */
  isHoldingBack(): boolean {
    return (
      this.fanOut.walk.pauses.isAvailable() &&
      [...this.parked.values()].some(({ origin }) => origin === 'step')
    );
  }

  park(itemId: string, { error, origin, provider, runtime }: Parking): void {
    this.held.delete(itemId);
    this.parked.set(itemId, { error, origin, provider, runtime });
    this.fanOut.moveTo(itemId, 'parked');
    if (origin === 'triage') return;
    for (const sibling of this.heldBeside(itemId, error)) this.park(sibling, { error, origin });
  }

  hold(itemId: string, error = ''): void {
    const beside = this.heldBeside(itemId, error);
    const isProven = [...this.parked.values()].some(
      (parking) => parking.origin === 'step' && parking.error === error,
    );
    if (isProven || beside.length + 1 >= CORROBORATING_LANES) {
      this.park(itemId, { error, origin: 'step' });
      return;
    }
    this.fanOut.moveTo(itemId, 'held');
    this.held.set(itemId, { error, siblings: new Set(this.fanOut.activeItems()) });
  }

  private heldBeside(itemId: string, error: string): string[] {
    if (!error) return [];
    return [...this.held].flatMap(([sibling, failure]) =>
      failure.error === error && failure.siblings.has(itemId) ? [sibling] : [],
    );
  }

  /** After whatever the lane's end meant for itself. */
  laneEnded(itemId: string): void {
    for (const [failed, { siblings }] of this.held) {
      siblings.delete(itemId);
      if (siblings.size === 0) this.release(failed);
    }
  }

  releaseHeld(): void {
    for (const itemId of this.held.keys()) this.release(itemId);
  }

  private release(itemId: string): void {
    this.held.delete(itemId);
    this.fanOut.fail(itemId);
  }

  /** One pause for all that are parked. False when none is. */
  async waitOut(): Promise<boolean> {
    const { walk, step, ctx, inner, triage } = this.fanOut;
    const [first] = this.parked.values();
    if (!first) return false;
    const info = fanOutPauseInfo(inner, [...this.parked.values()]);
    const isOver = await walk.pauses.waitOut(step, ctx, first.error, info);
    for (const itemId of this.parked.keys()) {
      if (isOver) this.fanOut.moveTo(itemId, 'waiting');
      else this.fanOut.fail(itemId);
    }
    this.parked.clear();
    triage.trustAgain();
    return true;
  }
}

export function fanOutPauseInfo(
  inner: readonly FanOutInnerStep[],
  parked: readonly Parking[],
): SystemicPauseInfo {
  // All of them: each lane goes through its whole chain again.
  const agentKeys = inner.flatMap(({ id, agent }) => resolveStepAgentKey(id, agent) ?? []);
  const ofSteps = parked.filter(({ origin }) => origin === 'step');
  const providers = new Set(ofSteps.flatMap(({ provider }) => provider ?? []));
  const runtimes = new Set(ofSteps.flatMap(({ runtime }) => runtime ?? []));
  const [provider] = providers;
  const [runtime] = runtimes;
  return {
    blockedAgentKeys: [...new Set(agentKeys)],
    ...(provider && providers.size === 1 && { blockedProvider: provider }),
    ...(runtime && runtimes.size === 1 && { blockedRuntime: runtime }),
    origin: ofSteps.length > 0 ? 'step' : 'triage',
    fanOut: true,
  };
}
