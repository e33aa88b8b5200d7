import type { HalvoranWorkflowName } from '../../../../shared/types/workflows';
import { Value } from '../../data/store';

/** What the person had in hand when they asked for a run. */
export interface RunRequest {
  flow?: HalvoranWorkflowName;
  workflowId?: string;
  ideaIds?: readonly string[];
  taskIds?: readonly string[];
  findingIds?: readonly string[];
  /** What they had begun to write. */
  words?: string;
  /** The words are part of a run now. */
  onStarted?: () => void;
}

/** Undefined while nobody is about to start one. */
export const requestedRun = new Value<RunRequest | undefined>(undefined);

/** Asks how the run should be, with everything chosen already that follows from `request`. */
export const openRunStart = (request: RunRequest = {}): void => requestedRun.set(request);
