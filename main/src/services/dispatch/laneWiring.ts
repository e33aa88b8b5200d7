import type { AgentLane } from '../panelLanes';

export interface LaneEvents {
  output: boolean;
  spawned: boolean;
  turnEnd: boolean;
  /** Keeps what a terminal printed when it failed, so that a view opened later still shows why. */
  retainBacklogOnFailedExit: boolean;
}

const structured: LaneEvents = {
  output: true,
  spawned: true,
  turnEnd: false,
  retainBacklogOnFailedExit: false,
};

/** Which events of a lane's manager are told on. Every lane tells of the start of a turn. */
export const LANE_WIRING: Record<AgentLane, LaneEvents> = {
  'claude-sdk': structured,
  'claude-interactive': { ...structured, turnEnd: true },
  'codex-sdk': { ...structured, spawned: false },
  // Its terminal yields nothing but text.
  'codex-pty': { output: false, spawned: false, turnEnd: true, retainBacklogOnFailedExit: true },
  'omp-sdk': structured,
  'omp-pty': { ...structured, turnEnd: true, retainBacklogOnFailedExit: true },
  'pi-sdk': structured,
  'pi-pty': { ...structured, turnEnd: true, retainBacklogOnFailedExit: true },
};
