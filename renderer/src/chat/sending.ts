import type { Session } from '../../../shared/types/session';
import { openEnvelope } from '../data/answers';
import { readPanels } from '../sessions/panels';

/** The agent gets it now or, while it is at work, when its turn is over. Rejects when nobody will read it. */
export async function sendToChat(panelId: string, text: string, pendingId: string = crypto.randomUUID()) {
  const { panels } = window.desktopApi;
  return openEnvelope(await panels.continue(panelId, text, undefined, undefined, pendingId));
}

/** Says something to the session's first chat. */
export async function sendToSession(session: Session, text: string) {
  return sendToChat(await firstChat(session.id), text);
}

/** Its id. A session in which nobody has talked yet gets a chat. */
export async function firstChat(sessionId: string): Promise<string> {
  const chat = (await readPanels(sessionId)).find(({ type }) => type === 'claude');
  if (chat) return chat.id;
  return openEnvelope(await window.desktopApi.panels.create({ sessionId, type: 'claude', title: 'Chat' })).id;
}
