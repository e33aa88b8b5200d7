/*
 * Listens for runs that reach their end, stores their usage and has the board recompute the tasks
 * they worked on. It also offers a recovery step that fills in usage at a start, and a stop hook
 * that ends the listening.
 */
import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { selectSessionRunTokenTotals } from '../orchestrator/insightsQueries';
import { onRunTerminal } from '../orchestrator/runs/transitions';
import { runBootUsageBackfills } from '../orchestrator/runs/usage/runUsageBackfill';
import { rollupRunUsage } from '../orchestrator/runs/usage/runUsageRollup';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import { replayCodexRunUsage } from '../services/panels/codex';
import type { BootHooks } from './bootStep';

/** When a run ends, what it has used is stored, and its tasks stand where its end has brought them. */
export function settleEndedRuns(services: AppServices): BootHooks {
  const { databaseService, workflowRegistry, logger } = services;
  const db = makeDatabaseLike(databaseService);
  services.getRunTokens = (sessionId) => selectSessionRunTokenTotals(db, sessionId);
  // Taken once, so every replay gets the moment of this start as its bound, however late the
  // recovery runs.
  const startedAt = new Date().toISOString();
  const replayCodexRun = (runId: string) => replayCodexRunUsage(db, runId, startedAt);
  const stopListening = onRunTerminal(async (runId) => {
    rollupRunUsage(db, runId, logger);
    // A run may carry a task, a batch, both or neither; each is recomputed on its own, and with
    // neither only the usage is stored.
    const run = workflowRegistry.getRunById(runId);
    const board = TaskChangeRouter.getInstance();
    if (run?.task_id) await board.recomputeTaskExecutionStage(run.task_id);
    if (run?.batch_id) await board.recomputeTasksForBatch(run.batch_id);
  });
  return {
    recover: { usage: () => runBootUsageBackfills(db, { replayCodexRun }, logger) },
    stop: stopListening,
  };
}
