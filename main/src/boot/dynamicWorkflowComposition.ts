/*
 * Sets up the tracker of dynamic workflows on the shared database, gives it the function that
 * rolls up a run's usage, and answers with a hook that disposes of it at the stop.
 */
import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { DynamicWorkflowTracker } from '../orchestrator/dynamicWorkflows';
import { rollupRunUsage } from '../orchestrator/runs/usage/runUsageRollup';
import type { BootHooks } from './bootStep';

/** Before the agents, whose runtimes report to it. */
export function followDynamicWorkflows({ databaseService, logger }: AppServices): BootHooks {
  const tracker = DynamicWorkflowTracker.initialize(makeDatabaseLike(databaseService), {
    rollupUsage: rollupRunUsage,
    logger,
  });
  return { stop: () => tracker.dispose() };
}
