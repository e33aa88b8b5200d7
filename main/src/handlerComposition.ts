import { managerOfLane } from './ipc/laneManagers';
import { registerProjectHandlers } from './ipc/project';
import type { AppServices } from './ipc/services';
import { registerSessionHandlers } from './ipc/session';
import { createStopSessionAgents, type StopSessionAgents } from './ipc/sessionAgents';
import { createSessionOps } from './ipc/sessionOps';
import { ApprovalRouter } from './orchestrator/approvalRouter';
import { QuestionRouter } from './orchestrator/questionRouter';
import { logsManager, scriptExecutionTracker } from './services/panels/logPanel';

declare module './ipc/services' {
  interface AppServices {
    stopSessionAgents: StopSessionAgents;
    /** Ends the live agent of a chat, by the run that its turns hang on. */
    killLiveSession: (chatRunId: string) => Promise<void>;
  }
}

/** Answers the named requests of the page. Runs once every service stands, and before there is a page. */
export function registerRequestHandlers(services: AppServices): void {
  const { messaging } = services.shell;
  services.stopSessionAgents = createStopSessionAgents(services);
  services.rpcContext.sessionOps = createSessionOps({ ...services, getBlockedRunIds });

  registerSessionHandlers(messaging, {
    ...services,
    isTerminalRunning: (panelId) =>
      managerOfLane(services, 'claude-interactive')?.isPanelRunning(panelId) ?? false,
  });
  registerProjectHandlers(messaging, {
    ...services,
    logsManager,
    scriptExecutionTracker,
    askAboutTrust: (projectId) => void services.permissionTrust.prompter.maybePromptForProject(projectId),
  });
}

/** The runs whose agents wait for the user's leave or answer. */
function getBlockedRunIds(): Set<string> {
  const waiting = [
    ...ApprovalRouter.getInstance().getPending(),
    ...QuestionRouter.getInstance().getPending(),
  ];
  return new Set(waiting.map(({ runId }) => runId));
}
