/*
 * Runs a step that works on several items at once, with one lane for each item, as dependencies,
 * files and the concurrency limit allow. `runFanOut` reads the open and the settled items, builds
 * the `FanOut` that everything shares, and lets the pool work on it. Each lane ends in an outcome,
 * which becomes a state there or goes to the parks when the environment may be to blame. The pool
 * goes round again after each pause, and only then blocks what is left.
 */
import { errorMessage } from '../../utils/errorMessage';
import { announceBuildBreaks } from './buildBreaks';
import type { StepContext } from './controllerTypes';
import { FanOut, type FanOutStep } from './fanOut';
import { isVisualVerify } from './laneVerification';
import { type LaneOutcome, LaneWalk } from './laneWalk';
import { type Walk, WalkCanceled } from './walk';

/** Null when there are no lanes, and one agent does the whole step. */
export async function runFanOut(
  walk: Walk,
  step: FanOutStep,
  ctx: StepContext,
): Promise<{ isIncomplete: boolean } | null> {
  const driver = walk.host.fanOut;
  if (!driver) return null;
  const { over } = step.fanOut;
  const items = walk.tell('reading the lanes', () => driver.resolveItems(walk.runId, over));
  const settled = readSettledItems(walk, step);
  // Settled lanes count as well. If the only lane failed before a restart, the step is incomplete
  // and must not go to a single agent.
  if (!items || items.length + settled.size === 0) return null;
  const fanOut = new FanOut(walk, driver, step, ctx, items, settled);
  if (items.length > 0) {
    if (fanOut.inner.some(isVisualVerify)) await walk.verification.ensurePosture();
    await walk.ask('preparing the environment', () => walk.host.prepareFanOutEnvironment?.());
    await new DispatchPool(fanOut).run();
  }
  return { isIncomplete: fanOut.isIncomplete() };
}

/** Whether an earlier walk of the run has left a task undone. */
export function hasFailedLane(walk: Walk, step: FanOutStep): boolean {
  return [...readSettledItems(walk, step).values()].includes('failed');
}

function readSettledItems(walk: Walk, { fanOut }: FanOutStep): Map<string, 'integrated' | 'failed'> {
  const read = () => walk.host.fanOut?.settledItems?.(walk.runId, fanOut.over);
  return walk.tell('reading the finished lanes', read) ?? new Map();
}

/** Keeps as many lanes at work as may be. There are no waves: whatever one lane frees, the next takes at once. */
class DispatchPool {
  private readonly lanes = new Map<string, Promise<void>>();
  private isCanceled = false;

  constructor(private readonly fanOut: FanOut) {}

  async run(): Promise<void> {
    const { parks, walk } = this.fanOut;
    do {
      await this.runLanes();
      await announceBuildBreaks(walk);
      // Before anything counts as blocked: a parked lane may yet integrate.
    } while (await parks.waitOut());
    this.fanOut.blockRest();
  }

  /** Until no lane is at work and none can start. */
  private async runLanes(): Promise<void> {
    for (;;) {
      this.dispatch();
      if (this.lanes.size === 0) break;
      await Promise.race(this.lanes.values());
    }
    // The loop ends only when no lane is at work, so a cancel gets here after the last agent has
    // stopped. Held lanes have no siblings left to clear them and are released first.
    if (!this.isOver()) return;
    this.fanOut.parks.releaseHeld();
    throw new WalkCanceled();
  }

  private isOver(): boolean {
    return this.isCanceled || this.fanOut.walk.signal?.aborted === true;
  }

  private dispatch(): void {
    const { fanOut } = this;
    if (this.isOver() || fanOut.parks.isHoldingBack()) return;
    fanOut.refreshItems();
    for (const itemId of fanOut.inState('waiting')) {
      if (this.lanes.size >= fanOut.maxConcurrency) return;
      // `runLane` runs up to its first await before `set` is called, so the lane has its slot and
      // claims its files before the next item is tested. Two waiting lanes with the same file
      // therefore never start together.
      if (fanOut.isReady(itemId)) this.lanes.set(itemId, this.runLane(itemId));
    }
  }

  private async runLane(itemId: string): Promise<void> {
    const slot = this.fanOut.activate(itemId);
    const outcome = await new LaneWalk(this.fanOut, itemId, slot).run().catch(outcomeOfThrow);
    this.lanes.delete(itemId);
    this.fanOut.deactivate(itemId);
    this.settle(itemId, outcome);
    this.fanOut.parks.laneEnded(itemId);
  }

  private settle(itemId: string, outcome: LaneOutcome): void {
    const { fanOut } = this;
    switch (outcome.kind) {
      case 'integrated':
        return fanOut.moveTo(itemId, 'integrated');
      case 'systemic':
        return fanOut.parks.park(itemId, outcome);
      case 'canceled':
        this.isCanceled = true;
        return;
      case 'failed':
        // `moveTo` changes only the state kept in memory. A failure that is not yet persisted is
        // held, so that siblings can still show it was not the lane's fault.
        if (outcome.persisted) return fanOut.moveTo(itemId, 'failed');
        return fanOut.parks.hold(itemId, outcome.error);
    }
  }
}

function outcomeOfThrow(error: unknown): LaneOutcome {
  if (error instanceof WalkCanceled) return { kind: 'canceled' };
  return { kind: 'failed', error: errorMessage(error), persisted: false };
}
