import {
  effectiveMaxConcurrency,
  type FanOutInnerStep,
  type FanOutSpec,
  type WorkflowStep,
} from '../../../../shared/types/workflows';
import { errorMessage } from '../../utils/errorMessage';
import type { CutOffLane, FanOutDriver, LaneWrite, StepContext } from './controllerTypes';
import { LaneTriage } from './laneTriage';
import { SystemicParks } from './systemicParks';
import type { Walk } from './walk';

/**
 * Where an item stands. "held": its lane failed, and its siblings may yet show that the environment did it; "parked":
 * the environment did, and the lane begins anew once that is over; "blocked": what it waits for will never be there.
 */
export type LaneState = 'waiting' | 'active' | 'held' | 'parked' | 'integrated' | 'failed' | 'blocked';

export type FanOutStep = WorkflowStep & { fanOut: FanOutSpec };

/** A step that works on several items at once: what its pool, its lanes, their supervisor and their pauses share. */
export class FanOut {
  /** In the order in which the items are taken up. */
  private readonly states = new Map<string, LaneState>();
  private readonly slots = new Map<string, number>();
  /** Lanes that were ever at work beside another one. */
  private readonly overlapped = new Set<string>();
  private readonly cutOff: Map<string, CutOffLane>;
  /** Failed, but nobody needs to wait for them. */
  private readonly released = new Set<string>();
  private prerequisites = new Map<string, string[]>();
  private expectedFiles = new Map<string, string[]>();

  readonly inner: readonly FanOutInnerStep[];
  readonly innerStepIds: string[];
  readonly maxConcurrency: number;
  readonly triage: LaneTriage;
  readonly parks = new SystemicParks(this);

  constructor(
    readonly walk: Walk,
    readonly driver: FanOutDriver,
    readonly step: FanOutStep,
    /** Of the step as a whole. */
    readonly ctx: StepContext,
    items: readonly string[],
    settled: ReadonlyMap<string, 'integrated' | 'failed'>,
  ) {
    this.inner = step.fanOut.inner;
    this.innerStepIds = this.inner.map(({ id }) => id);
    this.maxConcurrency = effectiveMaxConcurrency(step.fanOut);
    this.triage = new LaneTriage(this, items.length);
    for (const [itemId, state] of settled) this.states.set(itemId, state);
    const readCutOff = () => driver.cutOffItems?.(walk.runId, step.fanOut.over);
    this.cutOff = new Map(walk.tell('reading the lanes that were cut off', readCutOff));
    this.take(items);
  }

  // What the items are

  /** People add tasks to a sprint that is under way, and remove those that nobody has begun. */
  refreshItems(): void {
    const { walk, driver, step } = this;
    const items = walk.tell('reading the lanes', () => driver.resolveItems(walk.runId, step.fanOut.over));
    if (!items) return;
    const current = new Set(items);
    for (const itemId of this.inState('waiting')) if (!current.has(itemId)) this.states.delete(itemId);
    this.take(items.filter((itemId) => !this.states.has(itemId)));
  }

  private take(items: readonly string[]): void {
    if (items.length === 0) return;
    for (const itemId of items) if (!this.states.has(itemId)) this.states.set(itemId, 'waiting');
    const { walk, driver, step } = this;
    const { over } = step.fanOut;
    this.prerequisites =
      walk.tell('reading the dependencies', () => driver.dependencies?.(walk.runId, over)) ?? new Map();
    this.expectedFiles = this.readExpectedFiles(over);
  }

  private readExpectedFiles(over: string): Map<string, string[]> {
    try {
      return this.driver.expectedFiles?.(this.walk.runId, over) ?? new Map();
    } catch (error) {
      const consequence = 'running without file-conflict serialization';
      this.walk.log('warn', `fan-out expectedFiles('${over}') threw; ${consequence}: ${errorMessage(error)}`);
      return new Map();
    }
  }

  inState(state: LaneState): string[] {
    return [...this.states].flatMap(([itemId, current]) => (current === state ? [itemId] : []));
  }

  isIncomplete(): boolean {
    return this.inState('failed').length + this.inState('blocked').length > 0;
  }

  /** Whether nothing that the item waits for, and no file that it will change, holds it back. */
  isReady(itemId: string): boolean {
    const isThere = (prerequisite: string) => {
      const state = this.states.get(prerequisite);
      return state === undefined || state === 'integrated' || this.released.has(prerequisite);
    };
    return (this.prerequisites.get(itemId) ?? []).every(isThere) && !this.hasClaimedFile(itemId);
  }

  private hasClaimedFile(itemId: string): boolean {
    const files = this.expectedFiles.get(itemId);
    if (!files?.length) return false;
    const claimed = new Set([...this.slots.keys()].flatMap((active) => this.expectedFiles.get(active) ?? []));
    return files.some((file) => claimed.has(file));
  }

  dependentsOf(itemId: string): string[] {
    return [...this.states.keys()].filter((other) => this.prerequisites.get(other)?.includes(itemId));
  }

  releaseDependents(itemId: string): void {
    this.released.add(itemId);
  }

  // Where they stand

  /** The number of the lane's private build folder: the lowest that is free. */
  activate(itemId: string): number {
    const taken = new Set(this.slots.values());
    let slot = 0;
    while (taken.has(slot)) slot += 1;
    this.slots.set(itemId, slot);
    if (this.slots.size > 1) for (const active of this.slots.keys()) this.overlapped.add(active);
    this.states.set(itemId, 'active');
    return slot;
  }

  /** Where the lane goes on. Only once: one that this walk itself puts back begins anew. */
  takeCutOff(itemId: string): CutOffLane | undefined {
    const lane = this.cutOff.get(itemId);
    this.cutOff.delete(itemId);
    return lane;
  }

  deactivate(itemId: string): void {
    this.slots.delete(itemId);
  }

  activeItems(): string[] {
    return [...this.slots.keys()];
  }

  /** Whether files that lie about may be another lane's. */
  hasSharedWorktree(itemId: string): boolean {
    return this.overlapped.has(itemId);
  }

  moveTo(itemId: string, state: LaneState): void {
    this.states.set(itemId, state);
  }

  fail(itemId: string): void {
    this.moveTo(itemId, 'failed');
    this.drive(itemId, { status: 'failed' });
  }

  /** Nothing is at work and nothing can start, so whatever still waits does so in vain. */
  blockRest(): void {
    for (const itemId of this.inState('waiting')) {
      const failure = this.failureBefore(itemId);
      const reason = failure ? `it waits for '${failure}', which failed` : 'its dependencies form a cycle';
      this.walk.log('warn', `fan-out item '${itemId}' is blocked: ${reason}`);
    }
    for (const itemId of this.inState('waiting')) {
      this.moveTo(itemId, 'blocked');
      this.drive(itemId, { status: 'blocked' });
    }
  }

  private failureBefore(itemId: string, seen = new Set<string>()): string | undefined {
    for (const prerequisite of this.prerequisites.get(itemId) ?? []) {
      if (seen.has(prerequisite)) continue;
      seen.add(prerequisite);
      if (this.states.get(prerequisite) === 'failed') return prerequisite;
      const further = this.failureBefore(prerequisite, seen);
      if (further) return further;
    }
    return undefined;
  }

  drive(itemId: string, fields: Pick<LaneWrite, 'status' | 'currentStepId' | 'attempt'>): void {
    const { runId } = this.walk;
    this.driver.driveLane({ runId, itemId, ...fields, allowedStepIds: this.innerStepIds });
  }

  /** Work that begins anew must not get the verdict on what was there before. */
  async retireRequests(itemId: string): Promise<void> {
    const { walk } = this;
    await walk.ask('retiring requests', () => walk.host.retireLaneRequests?.(walk.runId, [itemId]));
  }
}
