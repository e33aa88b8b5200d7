/*
 * Builds one workflow registry and shares that instance between the services record, the chat
 * sentinel provider and the RPC context. It returns no hooks, as nothing here is started or needs
 * an end.
 */
import type { AppServices } from '../ipc/services';
import { makeChatSentinelProvider } from '../orchestrator/chatSentinelProvider';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { WorkflowRegistry } from '../orchestrator/workflowRegistry';

/**
 * The types call both present, but until createWorkflows has run they are undefined, so earlier
 * steps must not use them directly.
 */
declare module '../ipc/services' {
  interface AppServices {
    workflowRegistry: WorkflowRegistry;
    /** Answers the run on which the next turn of a session's chat hangs. */
    chatSentinelProvider: (sessionId: string) => string;
  }
}

export function createWorkflows(services: AppServices): void {
  const { databaseService, logger, configManager, rpcContext } = services;
  const db = makeDatabaseLike(databaseService);
  const workflowRegistry = new WorkflowRegistry(db, logger, configManager);
  services.workflowRegistry = workflowRegistry;
  services.chatSentinelProvider = makeChatSentinelProvider({ db, registry: workflowRegistry });
  rpcContext.workflowRegistry = workflowRegistry;
}
