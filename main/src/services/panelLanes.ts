/** Which runtime serves an agent chat. Every place that must know asks here, so that all of them agree. */
import {
  type AgentProvider,
  type AgentRuntime,
  DEFAULT_AGENT_PROVIDER,
  findRuntimeProvider,
  RUNTIME_CAPABILITIES,
  RUNTIMES_OF,
} from '../../../shared/agents';
import { type CliSubstrate, DEFAULT_SUBSTRATE, isCliSubstrate } from '../../../shared/types/executionModel';

/** One manager serves each lane. */
export type AgentLane = (typeof RUNTIMES_OF)[AgentProvider][CliSubstrate];

export const AGENT_LANES: readonly AgentLane[] = Object.values(RUNTIMES_OF).flatMap((lanes) =>
  Object.values(lanes),
);

/**
 * Sessions on these ran in a terminal before the substrate was stored. An older session on "claude-interactive"
 * is not among them: it has always been continued on the structured lane.
 */
const TERMINAL_BY_THEMSELVES: readonly unknown[] = ['codex-pty', 'omp-pty', 'pi-pty'];

/** As the rows hold them; older ones hold less. */
interface LaneSession {
  agent_runtime?: string | null;
  substrate?: string | null;
}
interface LanePanel {
  substrate?: string | null;
}

/** A panel may choose another transport than its session, never another provider. */
export function resolvePanelLane(session?: LaneSession | null, panel?: LanePanel | null): AgentLane {
  const runtime = session?.agent_runtime;
  const unstamped = TERMINAL_BY_THEMSELVES.includes(runtime) ? 'interactive' : DEFAULT_SUBSTRATE;
  const substrate = [panel?.substrate, session?.substrate].find(isCliSubstrate) ?? unstamped;
  const provider = findRuntimeProvider(runtime ?? '') ?? DEFAULT_AGENT_PROVIDER;
  return RUNTIMES_OF[provider][substrate];
}

export function isPtyLane(lane: AgentRuntime): boolean {
  return RUNTIME_CAPABILITIES[lane].isTerminal;
}
