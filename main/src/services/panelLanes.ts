/** Which runtime serves an agent chat. Every place that must know asks here, so that all of them agree. */
import {
  type AgentProvider,
  type AgentRuntime,
  DEFAULT_AGENT_PROVIDER,
  findRuntimeProvider,
} from '../../../shared/agents';
import { type CliSubstrate, DEFAULT_SUBSTRATE, isCliSubstrate } from '../../../shared/types/executionModel';

/** A provider's structured interface and its terminal. One manager serves each lane. */
const LANES_OF = {
  claude: { sdk: 'claude-sdk', interactive: 'claude-interactive' },
  codex: { sdk: 'codex-sdk', interactive: 'codex-pty' },
  omp: { sdk: 'omp-sdk', interactive: 'omp-pty' },
  pi: { sdk: 'pi-sdk', interactive: 'pi-pty' },
} as const satisfies Record<AgentProvider, Record<CliSubstrate, AgentRuntime>>;

export type AgentLane = (typeof LANES_OF)[AgentProvider][CliSubstrate];

export const AGENT_LANES: readonly AgentLane[] = Object.values(LANES_OF).flatMap((lanes) =>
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
  return LANES_OF[provider][substrate];
}

export function isPtyLane(lane: AgentRuntime): boolean {
  return Object.values(LANES_OF).some(({ interactive }) => interactive === lane);
}
