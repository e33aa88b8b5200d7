import type { AppServices } from '../ipc/services';
import { GateSideEffects } from '../orchestrator/gateSideEffects';
import { setReviewItemsDeps } from '../orchestrator/rpc/routers/reviewItems';
import { setRunControlDeps, setStartRunDeps } from '../orchestrator/rpc/routers/runs';
import { checkAgentTools } from './agentToolsComposition';
import { isExecuting } from './runComposition';

/** Lets the page start and steer runs. Each setter replaces its whole record, so each is called here and only once. */
export function connectRunRouters(services: AppServices): void {
  const { runLauncher, sessionManager } = services;
  if (runLauncher) setStartRunDeps({ runLauncher, sessionManager });
  setRunControlDeps(services.runControl);
  const { runControl } = services;
  setReviewItemsDeps({
    nudgeRun: runControl && ((...told) => runControl.nudge(...told)),
    hasActiveExecution: (runId) => isExecuting(services, runId),
    applyGateSideEffects: async (gate) => GateSideEffects.tryGetInstance()?.apply(gate),
  });
  checkAgentTools();
}
