/*
 * Sorts out, at start, the runs that were left in an active state, and queues those that can go
 * on. The leftovers are classified first, then missing outcomes are filled in, and only then are
 * runs driven again, so the backfills do not compete with resumed work.
 */
import type { DatabaseLike } from '../../../shared/types/seams';
import type { RunExecutor } from '../orchestrator/runExecutor';
import type { RunQueueRegistry } from '../orchestrator/runQueueRegistry';
import { type RedriveDeps, redrive } from '../orchestrator/runs/runQueueDiscipline';
import {
  backfillInterruptedOutcomes,
  backfillTerminalOutcomes,
  listParkedProgrammaticRuns,
  recoverActiveStateOrphans,
} from '../orchestrator/runs/runRecovery';
import { backfillArchivedSessionReviewItems } from '../orchestrator/runs/sessionReviewItems';

/** Lets the runs go on that the last process was working on, and settles the others. */
export async function recoverRuns(
  db: DatabaseLike,
  deps: RedriveDeps<RunExecutor> & { runQueues: RunQueueRegistry },
): Promise<void> {
  const { runQueues, logger } = deps;
  const { programmaticToResume, orchestratedToResume, ...settled } = recoverActiveStateOrphans(db, runQueues);
  const walks = [...programmaticToResume, ...listParkedProgrammaticRuns(db, runQueues)];
  backfillTerminalOutcomes(db);
  backfillInterruptedOutcomes(db);

  // Not awaited: recovery returns while resumed runs may still be waiting in their queues.
  const resume = (runId: string, stage: (executor: RunExecutor) => void) =>
    void redrive(runId, stage, { ...deps, failureText: '[Main] a run could not go on after the restart' });
  for (const { id, currentStepId, completedStepIds } of walks) {
    resume(id, (executor) => {
      // Without a known current step only the completed ones are handed over. Both are set inside
      // the stage callback, on the executor that will do the run.
      if (currentStepId) executor.setPendingResumeStep(id, currentStepId);
      executor.setPendingCompletedSteps(id, completedStepIds);
    });
  }
  for (const id of orchestratedToResume) resume(id, (executor) => executor.setPendingResume(id));
  logger.info('[Main] runs of the last start', {
    resumed: walks.length + orchestratedToResume.length,
    ...settled,
  });
  await backfillArchivedSessionReviewItems(db, logger);
}
