import type { AppServices } from '../ipc/services';
import { setProjectPermissionTrustResolver } from '../orchestrator/permissionRules';
import { selectRun } from '../orchestrator/workflowStore';
import {
  isInTrustedProject,
  PermissionTrustPrompter,
  withRunStartedTrustPrompt,
} from '../services/projectTrust';

export interface PermissionTrust {
  prompter: PermissionTrustPrompter;
  /** For the publisher through which a launch announces its run. */
  wrapRunPublisher: <RunEvent extends { type: string }>(publisher: {
    publish(runId: string, event: RunEvent): unknown;
  }) => { publish(runId: string, event: RunEvent): unknown };
}

declare module '../ipc/services' {
  interface AppServices {
    permissionTrust: PermissionTrust;
  }
}

/** From here on, the rules of a repository count once the user has said so. */
export function honourProjectTrust({ databaseService }: AppServices): void {
  setProjectPermissionTrustResolver((folder) => isInTrustedProject(databaseService, folder));
}

/** Asks on every new session and, through the wrapped publisher, on every run. */
export function composePermissionTrust(services: AppServices): void {
  const { databaseService, sessionManager, shell, logger, getMainWindow } = services;
  const prompter = new PermissionTrustPrompter({
    getProject: (projectId) => databaseService.getProject(projectId),
    updateProject: (projectId, changes) => databaseService.updateProject(projectId, changes),
    getMainWindow,
    showMessageBox: (window, options) => shell.desktop.showMessageBox(window, options),
    logger,
  });
  sessionManager.on('session-created', ({ projectId }) => void prompter.maybePromptForProject(projectId));
  services.permissionTrust = {
    prompter,
    wrapRunPublisher: (publisher) =>
      withRunStartedTrustPrompt(
        publisher,
        prompter,
        (runId) => selectRun(databaseService.getDb(), runId)?.project_id,
      ),
  };
}
