import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { DynamicWorkflowTracker } from '../orchestrator/dynamicWorkflows';
import type { BootHooks } from './bootStep';

/** Before the agents, whose runtimes report to it. */
export function followDynamicWorkflows({ databaseService, logger }: AppServices): BootHooks {
  const tracker = DynamicWorkflowTracker.initialize(makeDatabaseLike(databaseService), { logger });
  return { stop: () => tracker.dispose() };
}
