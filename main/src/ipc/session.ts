/*
 * Connects the page's session and panel requests to the services that do the work. The handlers
 * look up or check what is asked for, call a service, and shape the stored rows for the page. Most
 * answer with an envelope in which failures are refusals, while the two that save attachments
 * return bare values and reject instead. Ending a session depends on order: its agents are stopped
 * before anything is recorded.
 */
import { projectStoredOutputs } from '../services/chats/sessionOutput';
import type { Messaging } from '../shell';
import { errorMessage } from '../utils/errorMessage';
import {
  createValidationError,
  logValidationFailure,
  type SessionValidator,
} from '../utils/sessionValidation';
import { saveImages, saveLargeText } from './chat/attachmentFiles';
import { readInteractiveResumeState, toChatMessages, toChatPrompts } from './chat/sessionConversation';
import { answering, answeringWithReason, answerRequests, refuse } from './requests';
import { openMainRepoSession } from './sessions/mainRepoSession';
import { dismissSession, type SessionArchiveDeps } from './sessions/sessionArchive';

/**
 * Builds on what archiving needs, because the whole object is passed on to `dismissSession`.
 */
export interface SessionHandlerDeps extends SessionArchiveDeps {
  sessionValidator: SessionValidator;
  /** Whether the terminal of an agent lives in the tab. */
  isTerminalRunning: (panelId: string) => boolean;
}

/** The life of a session and what was said in it. */
export function registerSessionHandlers(
  messaging: Pick<Messaging, 'handle'>,
  deps: SessionHandlerDeps,
): void {
  const { databaseService, sessionManager, panelManager, sessionValidator, logger } = deps;
  // `answeringWithReason` shows the page the error's own message, as for deleting and stopping.
  // `answering` shows only the fixed sentence and leaves the reason in the log.
  answerRequests(messaging, {
    'sessions:delete': (sessionId) =>
      answeringWithReason(logger, 'Failed to archive session', () => dismissSession(deps, sessionId)),

    'sessions:stop': (sessionId) =>
      answeringWithReason(logger, 'Failed to stop session', async () => {
        const session = databaseService.getSession(sessionId);
        if (!session) return refuse('Session not found');
        // Awaited before the stop is recorded. If it rejects, the next line is never reached, the
        // status stays as it was, and the page reads the reason.
        await deps.stopSessionAgents(session, panelManager.getPanelsForSession(sessionId));
        sessionManager.stopSession(sessionId);
        return { success: true };
      }),

    'sessions:get-or-create-main-repo': (projectId) =>
      answering(logger, 'Failed to get or create main repo session', async () => ({
        success: true,
        data: await openMainRepoSession(sessionManager, Number(projectId)),
      })),

    'sessions:get-interactive-resume-state': (sessionId, panelId) =>
      answering(logger, 'Failed to get interactive resume state', () => {
        const session = sessionManager.getDbSession(sessionId);
        // Only an unknown session is refused. One with nothing to resume is still a success, and
        // its state says so.
        if (!session) return refuse('Session not found');
        const panels = panelManager.getPanelsForSession(sessionId);
        const state = readInteractiveResumeState(session, panels, panelId, deps.isTerminalRunning);
        return { success: true, data: state };
      }),

    'sessions:save-images': (ownerId, images) =>
      logged('Failed to save images:', () => saveImages(ownerId, images)),
    'sessions:save-large-text': (ownerId, text) =>
      logged('Failed to save large text:', () => saveLargeText(ownerId, text)),

    'panels:get-conversation-messages': (panelId) =>
      answering(logger, 'Failed to get panel conversation messages', () => ({
        success: true,
        data: toChatMessages(sessionManager.getPanelConversationMessages(panelId)),
      })),

    'panels:get-json-messages': (panelId) =>
      answering(logger, 'Failed to get panel JSON messages', () => {
        // Checked first, so an unknown tab gives an error and not an empty list that would look
        // like a chat without messages.
        const validation = sessionValidator.validatePanelExists(panelId);
        if (!validation.valid) {
          logValidationFailure('panels:get-json-messages', validation);
          // Returned rather than thrown, so `answering` passes this specific error on and does not
          // put its general sentence in its place.
          return createValidationError(validation);
        }
        const outputs = sessionManager.getPanelOutputs(panelId);
        return { success: true, data: projectStoredOutputs(panelId, outputs) };
      }),

    'panels:get-prompts': (panelId) =>
      answering(logger, 'Failed to get panel prompts', () => ({
        success: true,
        data: toChatPrompts(databaseService.getPanelConversationMessages(panelId)),
      })),
  });

  /** For requests that answer a bare value, and reject. */
  async function logged<Value>(failure: string, work: () => Promise<Value>): Promise<Value> {
    try {
      // The await matters: a promise returned as it is would reject outside this try, and the
      // failure would not be logged.
      return await work();
    } catch (error) {
      logger.error(`[IPC] ${failure}`, { error: errorMessage(error) });
      // Thrown on after logging, since a bare value has no place for a refusal. The page sees a
      // rejected request.
      throw error;
    }
  }
}
