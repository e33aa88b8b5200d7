/**
 * How people, and the supervisor of a run, steer a walk that is under way. Everybody holds the same object, and the
 * walk reads it at each step, so a change needs no message. It lives as long as the run does; after a restart only what
 * people have said about steps is still there.
 */
export interface RunDirectives {
  /** Steps to leave out when the walk, or a lane, comes to them. */
  userSkippedStepIds: Set<string>;
  /** What every agent of a step is told, by step. */
  stepGuidance: Map<string, string>;
  /** What the next agent of a step is told, by step. Whoever reads it takes it out. */
  retryGuidance: Map<string, string>;
  /** The step to which a lane is to go back, by item. The lane takes it out, also when it refuses. */
  laneRewinds: Map<string, string>;
  /** Wakes a lane that waits for the verdict on its work, by item. Call it after `laneRewinds` is set. */
  laneInterrupts: Map<string, () => void>;
}

export function createRunDirectives(): RunDirectives {
  return {
    userSkippedStepIds: new Set(),
    stepGuidance: new Map(),
    retryGuidance: new Map(),
    laneRewinds: new Map(),
    laneInterrupts: new Map(),
  };
}
