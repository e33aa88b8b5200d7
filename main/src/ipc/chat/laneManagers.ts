import type { AgentLane } from '../../services/panelLanes';
import type { AbstractCliManager } from '../../services/panels/cli/AbstractCliManager';

/** Under which name the services hold the runtime manager of a lane. */
const MANAGER_NAMES = {
  'claude-sdk': 'claudeCodeManager',
  'claude-interactive': 'interactiveCliManager',
  'codex-sdk': 'codexSdkManager',
  'codex-pty': 'codexPtyManager',
  'omp-sdk': 'ompSdkManager',
  'omp-pty': 'ompPtyManager',
  'pi-sdk': 'piSdkManager',
  'pi-pty': 'piPtyManager',
} as const satisfies Record<AgentLane, string>;

export type LaneManagers<Manager = AbstractCliManager> = {
  readonly [Name in (typeof MANAGER_NAMES)[AgentLane]]?: Manager;
};

export function managerNameOf(lane: AgentLane): keyof LaneManagers {
  return MANAGER_NAMES[lane];
}

/** Undefined for a lane that this run of the program does not have. */
export function managerOfLane<Manager>(
  services: LaneManagers<Manager>,
  lane: AgentLane,
): Manager | undefined {
  return services[managerNameOf(lane)];
}
