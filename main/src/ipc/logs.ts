/*
 * Answers the page's request for a session's logs with what getSessionLogs holds under that id.
 */
import { getSessionLogs } from '../services/sessionLogs';
import type { Messaging } from '../shell';
import { answerRequests } from './requests';

export function setupLogHandlers(messaging: Pick<Messaging, 'handle'>): void {
  answerRequests(messaging, {
    'sessions:get-logs': async (sessionId) => ({ success: true, data: getSessionLogs(sessionId) }),
  });
}
