import type { AppServices } from '../ipc/services';
import { setReviewItemsDeps } from '../orchestrator/rpc/routers/reviewItems';
import { setStartRunDeps } from '../orchestrator/rpc/routers/runs';
import { checkAgentTools } from './agentToolsComposition';
import { isExecuting } from './runComposition';

/** Lets the page start and steer runs. Each setter replaces its whole record, so each is called here and only once. */
export function connectRunRouters(services: AppServices): void {
  const { runLauncher, sessionManager } = services;
  if (runLauncher) setStartRunDeps({ runLauncher, sessionManager });
  setReviewItemsDeps({ hasActiveExecution: (runId) => isExecuting(services, runId) });
  checkAgentTools();
}
