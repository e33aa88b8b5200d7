/*
 * Makes the router for feedback and sets the launcher that has a batch of comments worked into a
 * document. A launched batch asks an agent through the query built here and applies changes
 * through the TaskChangeRouter. Batches that were cut off are swept during boot recovery.
 */
import type { AppServices } from '../ipc/services';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { makeRevisionQuery, runRevisionBatch } from '../orchestrator/feedback';
import { FeedbackRouter } from '../orchestrator/feedbackRouter';
import { setRevisionLauncher } from '../orchestrator/rpc/routers/feedback';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import { isDemoBootActive } from '../services/demo/demoBoot';
import { demoRevision } from '../services/demo/demoRevision';
import { askClaudeWithoutTools, findClaudeExecutable } from '../services/panels/claude';
import type { BootHooks } from './bootStep';
import { askLoneCodex } from './loneCodex';

/** Lets people comment on what runs plan, and has the documents revised. */
export function createFeedback(services: AppServices): BootHooks {
  const { databaseService, configManager } = services;
  const db = makeDatabaseLike(databaseService);
  const feedbackRouter = FeedbackRouter.initialize(db);
  // One signal serves all revisions. An aborted signal stays aborted, so after `pause` it also
  // covers questions that are asked later.
  const quitting = new AbortController();
  const askAgent = makeRevisionQuery({
    askCodex: (question) => askLoneCodex(services, question),
    askClaude: askClaudeWithoutTools,
    // Looked up at each call, so a changed path in the settings counts without a restart.
    claudeExecutablePath: () => findClaudeExecutable(configManager.getConfig().claudeExecutablePath),
    signal: quitting.signal,
  });
  setRevisionLauncher((revision) =>
    runRevisionBatch(revision, {
      db,
      feedbackRouter,
      applyTaskChange: (projectId, change) => TaskChangeRouter.getInstance().applyChange(projectId, change),
      // Decided for each question: in a demonstration demoRevision answers, and no agent is asked.
      queryFn: async (question) => (isDemoBootActive() ? demoRevision(question) : askAgent(question)),
    }),
  );
  return {
    recover: { feedback: () => feedbackRouter.sweepInterruptedBatches() },
    pause: () => quitting.abort(),
  };
}
