import {
  type AgentProvider,
  DEFAULT_AGENT_PROVIDER,
  providerForRuntime,
  providerForRuntimeValue,
} from '../../../../shared/agents';
import { failWhileDeveloping } from '../../../../shared/utils/failWhileDeveloping';
import { type AgentLane, isPtyLane } from '../panelLanes';
import type { AbstractCliManager } from '../panels/cli/AbstractCliManager';

/** What dispatch asks of every runtime manager. */
type CommonOperations = Pick<
  AbstractCliManager,
  | 'spawnCliProcess'
  | 'killProcess'
  | 'sendInput'
  | 'isPanelRunning'
  | 'hasTurnInFlightForSession'
  | 'listBackgroundCommands'
  | 'on'
  | 'off'
>;

/** A runtime manager as dispatch knows it. What it can do beyond the common is looked for at each call. */
export interface LaneManager extends CommonOperations {
  resizePanel?(panelId: string, cols: number, rows: number): void;
  /** True when the text has reached the running turn. */
  injectSteering?(spawnKey: string, text: string): boolean;
  /** The spawns of a run whose turns can be spoken to now. */
  listLiveSpawnKeys?(runId: string): string[];
  /** Asks a terminal agent to finish and leave. */
  endSession?(panelId: string): unknown;
}

/** Where everything goes that nothing else resolves. */
export const FALLBACK_LANE: AgentLane = 'claude-sdk';

/** Of the row of a run; older rows hold less. */
export interface RunRuntime {
  agent_runtime?: string | null;
  agent_provider?: AgentProvider | null;
  substrate?: string | null;
}

/**
 * The manager of a lane. A lane without one is a fault of the wiring: it throws while we develop, and a shipped
 * program logs it and goes on with `defaultManager`.
 */
export function resolveLaneManager<Manager>(
  lane: AgentLane | null,
  managersByLane: ReadonlyMap<AgentLane, Manager>,
  defaultManager: Manager,
  context: string,
): Manager {
  const manager = lane && managersByLane.get(lane);
  if (manager) return manager;
  failWhileDeveloping(new Error(`${context}: no manager serves the lane '${lane ?? 'none'}'`));
  return defaultManager;
}

/** Which manager serves which lane, in the order in which they were registered. */
export class LaneTable {
  readonly managersByLane = new Map<AgentLane, LaneManager>();
  /** One manager may serve several lanes; it counts as a manager of the first. */
  readonly lanesByManager = new Map<LaneManager, AgentLane>();

  register(lane: AgentLane, manager: LaneManager): void {
    this.managersByLane.set(lane, manager);
    if (!this.lanesByManager.has(manager)) this.lanesByManager.set(manager, lane);
  }

  isPtyManager(manager: LaneManager): boolean {
    const lane = this.lanesByManager.get(manager);
    return lane !== undefined && isPtyLane(lane);
  }

  /** The provider's other transport rather than another provider; null when it has no lane at all. */
  laneFor(provider: AgentProvider, substrate?: string | null): AgentLane | null {
    const own = [...this.managersByLane.keys()].filter((lane) => providerForRuntime(lane) === provider);
    const isTerminalWanted = substrate === 'interactive';
    return own.find((lane) => isPtyLane(lane) === isTerminalWanted) ?? own[0] ?? null;
  }

  /** The runtime of a run outranks its substrate. */
  laneForRun(run: RunRuntime, context: string): { lane: AgentLane | null; provider: AgentProvider } {
    const named = this.laneNamed(run.agent_runtime);
    if (named) return { lane: named, provider: providerForRuntime(named) };
    const provider = run.agent_runtime
      ? providerForRuntimeValue(run.agent_runtime, context)
      : (run.agent_provider ?? DEFAULT_AGENT_PROVIDER);
    return { lane: this.laneFor(provider, run.substrate), provider };
  }

  laneNamed(runtime: string | null | undefined): AgentLane | undefined {
    return [...this.managersByLane.keys()].find((lane) => lane === runtime);
  }

  managerForLane(lane: AgentLane | null, context: string): LaneManager {
    const fallback = this.managersByLane.get(FALLBACK_LANE);
    if (!fallback) throw new Error(`${context}: no manager serves the fallback lane '${FALLBACK_LANE}'`);
    return resolveLaneManager(lane, this.managersByLane, fallback, context);
  }
}
