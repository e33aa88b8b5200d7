import type { Session } from '../../../../shared/types/session';
import type { SessionManager } from '../../services/sessionManager';

/** The session that works in the project's own checkout. A new one rests at once, as no agent runs in it yet. */
export async function openMainRepoSession(
  sessionManager: SessionManager,
  projectId: number,
): Promise<Session> {
  const session = await sessionManager.getOrCreateMainRepoSession(projectId);
  if (sessionManager.getDbSession(session.id)?.status !== 'pending') return session;
  sessionManager.emitSessionCreated(session);
  sessionManager.updateSession(session.id, { status: 'stopped' });
  return sessionManager.getSession(session.id) ?? session;
}
