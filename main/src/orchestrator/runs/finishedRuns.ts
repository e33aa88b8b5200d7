import type { DatabaseLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { selectPendingBlockingItemRows } from '../reviewItemListing';
import { readRunDefinition } from '../specHash';
import { selectRun } from '../workflowStore';
import { selectRunPhaseState } from './phaseState';
import { hasWalkFinished } from './runRecovery';

/**
 * Whether a run rests because it has done all of its steps. It stays live until its work has landed or was given up, as
 * somebody may still send it back.
 */
export function hasRunFinished(db: DatabaseLike, runId: string): boolean {
  return (
    readIfThere(() => {
      const run = selectRun(db, runId);
      if (run?.status !== 'awaiting_review') return false;
      if (run.execution_model === 'programmatic') return hasWalkFinished(db, runId);
      if (!readRunDefinition(db, runId)) return false;
      const last = selectRunPhaseState(db, runId).stepStates.at(-1)?.status;
      const isThrough = last === 'done' || last === 'skipped' || last === 'rejected';
      return isThrough && selectPendingBlockingItemRows(db, runId).length === 0;
    }) ?? false
  );
}
