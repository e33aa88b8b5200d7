import type { AppServices } from '../ipc/services';
import { AgentOverrideRouter } from '../orchestrator/agentOverrideRouter';
import { makeDatabaseLike } from '../orchestrator/databaseLike';

/** The agents that workflows name, as the user has changed them. */
export function createAgentCatalogue({ databaseService, rpcContext }: AppServices): void {
  rpcContext.agentOverrideRouter = AgentOverrideRouter.initialize(makeDatabaseLike(databaseService));
}
