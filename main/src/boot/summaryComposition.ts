/*
 * Sets up the scheduler that summarizes sessions and feeds it with events from the agents'
 * managers and the dispatch facade. The scheduler receives its decisions as functions: whether
 * summaries are wanted, whether a turn is in flight, whether a question is open and where the
 * transcript comes from. They are evaluated when called, so they follow the current settings and
 * state. The hooks clear old idle review items at recovery and shut the scheduler down on pause.
 */
import { resolveModelAlias } from '../../../shared/agents';
import { getBlockedRunIds } from '../ipc/chat/blockedRuns';
import { managerOfLane } from '../ipc/chat/laneManagers';
import type { AppServices } from '../ipc/services';
import { drainLegacyIdleReviewItems } from '../orchestrator/legacyIdleReviewDrain';
import { ReviewItemRouter } from '../orchestrator/reviewItemRouter';
import {
  ingestTranscript,
  makeSessionSummarizer,
  makeSessionSummaryScheduler,
  type SessionSummaryScheduler,
  wireSessionSummaryScheduler,
} from '../orchestrator/sessionSummary';
import { isDemoBootActive } from '../services/demo/demoBoot';
import { AGENT_LANES, isPtyLane } from '../services/panelLanes';
import { askClaudeWithoutTools, findClaudeExecutable } from '../services/panels/claude';
import type { BootHooks } from './bootStep';
import { askLoneCodex } from './loneCodex';

declare module '../ipc/services' {
  interface AppServices {
    sessionSummaryScheduler?: SessionSummaryScheduler;
  }
}

/** Keeps a few words about each session that has gone quiet. */
export function summarizeSessions(services: AppServices): BootHooks {
  const { databaseService, sessionManager, panelManager, configManager, dispatchFacade, logger } = services;
  // The empty array makes flatMap drop a lane without a manager: three such lanes of which one has
  // none give a list of two managers.
  const structured = AGENT_LANES.filter((lane) => !isPtyLane(lane)).flatMap(
    (lane) => managerOfLane(services, lane) ?? [],
  );
  const scheduler = makeSessionSummaryScheduler({
    db: databaseService,
    // The agents of a demonstration are scripted, and nobody's account pays for what they say.
    isEnabled: () => configManager.isSessionSummaryEnabled() && !isDemoBootActive(),
    summarize: makeSessionSummarizer({
      askCodex: (question) => askLoneCodex(services, question),
      askClaude: askClaudeWithoutTools,
      modelId: resolveModelAlias('haiku'),
      // Read from the settings at each call, so a changed path is picked up without building a new
      // summarizer.
      claudeExecutablePath: () => findClaudeExecutable(configManager.getConfig().claudeExecutablePath),
    }),
    isTurnInFlight: (sessionId) => dispatchFacade.hasTurnInFlightForSession(sessionId),
    // Looks only at the session's chat run. A session that is unknown or has no chat run counts as
    // having no open gate.
    hasOpenGate: (sessionId) => {
      const chatRunId = databaseService.getSession(sessionId)?.chat_run_id;
      return chatRunId ? getBlockedRunIds(services).has(chatRunId) : false;
    },
    ingestTranscript: (session) => {
      // The first panel of type `claude` is taken. Without one the panel id is undefined, and the
      // session is handed over all the same.
      const chat = panelManager.getPanelsForSession(session.id).find(({ type }) => type === 'claude');
      return ingestTranscript(databaseService.getDb(), { session, panelId: chat?.id });
    },
    // The session manager holds sessions of its own, so it has to reload this one from the
    // database to show what was stored.
    onSummarized: (sessionId) => sessionManager.refreshSessionFromDatabase(sessionId),
    logger,
  });
  services.sessionSummaryScheduler = scheduler;
  const stopListening = wireSessionSummaryScheduler({
    sdkManagers: structured,
    facade: dispatchFacade,
    scheduler,
  });
  // An answer that is typed into a terminal passes nobody else who would take the question off the board.
  dispatchFacade.on('turn-start', ({ sessionId }) => databaseService.clearSessionAsk(sessionId));
  return {
    recover: {
      idleReviews: () =>
        drainLegacyIdleReviewItems({
          db: databaseService.getDb(),
          applyReviewItem: (projectId, change) =>
            ReviewItemRouter.getInstance().applyReviewItem(projectId, change),
          logger,
        }),
    },
    // Listening ends first, so that no event reaches a scheduler that has been disposed of.
    pause() {
      stopListening();
      scheduler.dispose();
    },
  };
}
