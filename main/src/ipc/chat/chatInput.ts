/*
 * Takes what people say to agents from the page and hands it on to chats, which delivers, queues
 * or resumes. Requests that deliver to, prepare or queue for one panel pass through withChat,
 * which admits panels of type 'claude' and refuses the rest. The two requests about a session pick
 * the chat from its panels themselves. Listing and withdrawing ask the lane of the panel directly
 * and treat an unknown panel as one with nothing waiting.
 */
import { randomUUID } from 'node:crypto';
import { agentProviderDisabledMessage } from '../../../../shared/agents';
import type { ToolPanel } from '../../../../shared/types/panels';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { PanelManager } from '../../services/panelManager';
import type { SessionManager } from '../../services/sessionManager';
import type { Messaging } from '../../shell';
import { errorMessage } from '../../utils/errorMessage';
import {
  createValidationError,
  logValidationFailure,
  type SessionValidator,
} from '../../utils/sessionValidation';
import { answering, answeringWithReason, answerRequests, type Refusal, refuse } from '../requests';
import type { Chats } from './chats';
import { readInteractiveResumeState } from './sessionConversation';

export interface ChatInputDeps {
  chats: Chats;
  panelManager: PanelManager;
  sessionManager: SessionManager;
  sessionValidator: SessionValidator;
  logger: LoggerLike;
}

const NO_QUEUE = 'Queue not supported on this CLI manager';

/** What people say to the agents of chats. */
export function registerChatInputHandlers(messaging: Pick<Messaging, 'handle'>, deps: ChatInputDeps): void {
  const { chats, panelManager, sessionManager, sessionValidator, logger } = deps;

  answerRequests(messaging, {
    'sessions:input': (sessionId, text) =>
      answeringWithReason(logger, 'Failed to send the message', async () => {
        const validation = sessionValidator.validateSessionExists(sessionId);
        if (!validation.valid) return createValidationError(validation);
        if (!isFilled(text)) return refuse('Nothing to send');
        // The type 'claude' marks a chat whichever agent answers in it. As the request names no
        // panel, the first chat of the session gets the message.
        const chat = panelManager.getPanelsForSession(sessionId).find(({ type }) => type === 'claude');
        if (!chat) return refuse('This session has no chat');
        const delivery = await chats.send(chat, { text, id: randomUUID() });
        // Written after the delivery, so a message that could not be sent leaves no line in the
        // output.
        const line = `> ${text.trim()}\n`;
        sessionManager.addSessionOutput(sessionId, { type: 'stdout', data: line, timestamp: new Date() });
        return { success: true, data: delivery };
      }),

    'sessions:resume-interactive': (sessionId, panelId, isOffAcknowledged) =>
      answeringWithReason(logger, 'Failed to resume the terminal', async () => {
        const validation = sessionValidator.validateSessionExists(sessionId);
        const session = sessionManager.getDbSession(sessionId);
        if (!validation.valid || !session) return createValidationError(validation);
        const panels = panelManager.getPanelsForSession(sessionId);
        // A panel that belongs to another session is not found here and ends in the refusal below.
        const chat = panels.find(({ id, type }) => (panelId ? id === panelId : type === 'claude'));
        const state = readInteractiveResumeState(session, panels, panelId, () => false);
        const conversationId = state.claudeSessionId ?? undefined; // none begins a new one
        if (chat && (await chats.resume(chat, { conversationId, isOffAcknowledged })))
          return { success: true };
        return refuse('This chat has no terminal');
      }),

    'panels:continue': (panelId, text, model, fastMode, pendingId = randomUUID()) =>
      answeringWithReason(logger, 'Failed to send the message', () =>
        withChat('panels:continue', panelId, async (chat) => {
          if (!isFilled(text)) return refuse('Nothing to send');
          // The page may choose the id, under which a message that has to wait can later be listed
          // and withdrawn. Otherwise it is a random one.
          return { success: true, data: await chats.send(chat, { text, id: pendingId, model, fastMode }) };
        }),
      ),

    'panels:prepare': (panelId) =>
      answeringWithReason(logger, 'Failed to start the agent ahead of its message', () =>
        withChat('panels:prepare', panelId, async (chat) => {
          await chats.prepare(chat);
          return { success: true };
        }),
      ),

    'panels:queue-input': async (panelId, id, text) => {
      try {
        // The await keeps a rejection inside this try; without it the catch below would not see
        // one.
        return await withChat('panels:queue-input', panelId, async (chat) => {
          if (!isFilled(text)) return refuse('Nothing to queue');
          if (!chats.laneOf(chat).canQueue) return refuse(NO_QUEUE);
          return { success: true, data: await chats.queue(chat, { text, id }) };
        });
      } catch (error) {
        logger.error('Failed to queue panel input:', { error: errorMessage(error) });
        // The page learns the reason when the agent's provider is switched off. Other reasons go
        // to the log alone.
        return refuse(agentProviderDisabledMessage(error) ?? 'Failed to queue panel input');
      }
    },

    'panels:list-queued-input': (panelId) =>
      answering(logger, 'Failed to list queued panel input', () => {
        const chat = panelManager.getPanel(panelId);
        return { success: true, data: chat ? chats.laneOf(chat).listQueued(panelId) : [] };
      }),

    'panels:dequeue-input': (panelId, id) =>
      answering(logger, 'Failed to dequeue panel input', () => {
        const chat = panelManager.getPanel(panelId);
        const lane = chat && chats.laneOf(chat);
        // A lane without a queue is refused, while an unknown panel has no lane and is answered
        // with dequeued: false.
        if (lane && !lane.canQueue) return refuse(NO_QUEUE);
        return { success: true, data: { dequeued: lane?.dequeue(panelId, id) ?? false } };
      }),
  });

  async function withChat<Answer>(
    channel: string,
    panelId: string,
    work: (chat: ToolPanel) => Promise<Answer>,
  ): Promise<Answer | Refusal> {
    const panel = panelManager.getPanel(panelId);
    // A known panel is checked against its own session. For an unknown one the check of existence
    // supplies the error, and work is not called after either failure.
    const validation = panel
      ? sessionValidator.validatePanelSessionOwnership(panelId, panel.sessionId)
      : sessionValidator.validatePanelExists(panelId);
    if (!validation.valid || !panel) {
      logValidationFailure(channel, validation);
      return createValidationError(validation);
    }
    return panel.type === 'claude' ? work(panel) : refuse(`Panel ${panelId} is no chat`);
  }
}

/** Unchecked until here: it comes from the page. */
function isFilled(text: unknown): text is string {
  // Asks whether there is anything but white space; the text itself goes on untrimmed.
  return typeof text === 'string' && text.trim() !== '';
}
