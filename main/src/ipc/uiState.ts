/*
 * Lets the page read and save which projects are expanded. Both requests go through one
 * UIStateManager on top of the database, made once at registration, and an error in either is
 * handled by answeringWithReason under a text of its own.
 */
import type { LoggerLike } from '../../../shared/types/seams';
import type { DatabaseService } from '../database';
import { UIStateManager } from '../services/uiStateManager';
import type { Messaging } from '../shell';
import { answeringWithReason, answerRequests } from './requests';

export interface UIStateHandlerDeps {
  databaseService: DatabaseService;
  logger: LoggerLike;
}

export function registerUIStateHandlers(
  messaging: Pick<Messaging, 'handle'>,
  { databaseService, logger }: UIStateHandlerDeps,
): void {
  const uiState = new UIStateManager(databaseService);
  answerRequests(messaging, {
    'ui-state:get-expanded': () =>
      answeringWithReason(logger, 'Error getting expanded state', () => ({
        success: true,
        data: uiState.getExpandedState(),
      })),
    'ui-state:save-expanded': (projectIds) =>
      answeringWithReason(logger, 'Error saving expanded state', () => {
        // Success is answered only after the save has returned; if it throws, the line below is
        // not reached.
        uiState.saveExpandedProjects(projectIds);
        return { success: true };
      }),
  });
}
