import { TERMINAL_RUN_STATUSES_SQL_IN } from '../../../shared/workflows/runStateMachine';
import { statement } from '../database/statement';
import type { AppServices } from '../ipc/services';
import { errorMessage } from '../utils/errorMessage';

declare module '../ipc/services' {
  interface AppServices {
    /** Comes with the operations on live runs. */
    cancelRun?: (runId: string) => Promise<unknown>;
    /** For a session that goes. Resolves when every run in it was tried. */
    cancelHostedRuns: (sessionId: string) => Promise<void>;
  }
}

const hostedRuns = statement<[sessionId: string], { id: string }>(
  `SELECT id FROM workflow_runs WHERE session_id = ? AND status NOT IN ${TERMINAL_RUN_STATUSES_SQL_IN}`,
);

export function composeRunControl(services: AppServices): void {
  const { databaseService, logger } = services;
  services.cancelHostedRuns = async (sessionId) => {
    const { cancelRun } = services;
    if (!cancelRun) {
      logger.warn(
        `[Main] cancelHostedRuns called before orchestrator boot — skipped for session ${sessionId}`,
      );
      return;
    }
    for (const { id: runId } of hostedRuns(databaseService.getDb()).all(sessionId)) {
      try {
        await cancelRun(runId);
      } catch (error) {
        const context = { sessionId, runId, error: errorMessage(error) };
        logger.error('[Main] session dismiss: cancel of hosted run failed', context);
      }
    }
  };
}
