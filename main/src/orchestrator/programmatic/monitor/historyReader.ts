/*
 * Gathers what the prompts tell about a run from the database and the lane store into one
 * snapshot. Each read queries afresh and keeps nothing between calls. The digest of deliverables
 * is loaded on request only.
 */
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { errorMessage } from '../../../utils/errorMessage';
import { readRunDigest } from '../../runs/runDigestReader';
import { selectLatestMessages } from '../../runs/runRawEventsListing';
import { StepResultStore } from '../../runs/stepResultStore';
import type { SprintLaneStore } from '../../sprintLaneStore';
import { selectRun } from '../../workflowStore';
import { type HistorySnapshot, MAX_DIGEST_TURNS } from './historyDigests';

export interface HistoryReader {
  read(runId: string, options?: { runDigest?: boolean }): HistorySnapshot;
}

/** Enough for the newest messages, however many tools stand between them. */
const LATEST_EVENTS = MAX_DIGEST_TURNS * 40;

export function createHistoryReader(
  db: DatabaseLike,
  lanes: Pick<SprintLaneStore, 'listLanes'>,
  logger: LoggerLike,
): HistoryReader {
  return {
    read(runId, { runDigest = false } = {}) {
      const history = {
        conversation: selectLatestMessages(db, runId, LATEST_EVENTS),
        steps: new StepResultStore(db).listByRun(runId),
        ...(runDigest && { runDigest: readRunDigest(db, runId, logger) }),
      };
      // Only the lanes may fail without failing the read: the error is logged and the snapshot
      // flagged. Errors from the messages, steps or digest above reach the caller. A run without a
      // batch has no lanes, which is not an error.
      try {
        const batchId = selectRun(db, runId)?.batch_id;
        return { ...history, lanes: batchId ? lanes.listLanes(batchId) : [] };
      } catch (error) {
        logger.warn('[Monitor] the lanes of the run could not be read', {
          runId,
          error: errorMessage(error),
        });
        return { ...history, lanes: [], lanesUnavailable: true };
      }
    },
  };
}
