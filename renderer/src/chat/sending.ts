import type { MessageDelivery } from '../../../shared/types/conversation';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { requests } from '../data/requests';
import { readPanels } from '../sessions/panels';
import { keepUntilSent } from './wordsUnderWay';

/** Under which the page keeps what the person is writing there. */
export const draftKeyOf = (panelId: string): string => `chat:${panelId}`;

/** The agent gets it now or, while it is at work, when its turn is over. Rejects when nobody will read it. */
export function sendToChat(panelId: string, text: string): Promise<MessageDelivery> {
  preparedAt.delete(panelId);
  return requests.panels.continue(panelId, text, undefined, undefined, crypto.randomUUID());
}

/** The same for what a person has written. It is back in their field if the page ends before it was stored. */
export const sendTyped = (panelId: string, text: string): Promise<MessageDelivery> =>
  keepUntilSent(draftKeyOf(panelId), text, (onSend) => {
    const delivery = sendToChat(panelId, text);
    // Requests are taken up in their order: whoever answers this one has stored the message.
    requests.panels.listQueuedInput(panelId).then(onSend, () => {});
    return delivery;
  });

/** An agent that was started ahead waits longer than this for its message. */
const PREPARED_MS = 60_000;
const preparedAt = new Map<string, number>();

/** For every key that the person presses: lets the agent start meanwhile. */
export function prepareChat(panelId: string): void {
  const now = performance.now();
  if (now - (preparedAt.get(panelId) ?? -PREPARED_MS) < PREPARED_MS) return;
  preparedAt.set(panelId, now);
  requests.panels.prepare(panelId).catch(() => {}); // if something is wrong, the answer to the message says it
}

/** To an agent that did not come to the end of its turn. */
export const GO_ON = 'Go on where you stopped.';

/** Ends the turn under way, and begins the next one with this. */
export const interruptAndSend = ({ id, sessionId }: ToolPanel, text: string): Promise<MessageDelivery> =>
  keepUntilSent(draftKeyOf(id), text, async (onSend) => {
    await requests.sessions.stop(sessionId);
    const sending = sendTyped(id, text);
    onSend();
    return sending;
  });

/** Says something to the session's first chat. */
export async function sendToSession(session: Session, text: string): Promise<MessageDelivery> {
  return sendToChat(await firstChat(session.id), text);
}

/** Its id. A session in which nobody has talked yet gets a chat, and only one, whoever asks meanwhile. */
export function firstChat(sessionId: string): Promise<string> {
  const looking = lookingForChat.get(sessionId) ?? findOrOpenChat(sessionId);
  lookingForChat.set(sessionId, looking);
  return looking.finally(() => lookingForChat.delete(sessionId));
}

const lookingForChat = new Map<string, Promise<string>>();

async function findOrOpenChat(sessionId: string): Promise<string> {
  const chat = (await readPanels(sessionId)).find(({ type }) => type === 'claude');
  return (chat ?? (await openChat(sessionId, 'Chat'))).id;
}

/** A new chat remembers nothing of the others, and works in the same folder. */
export async function openChat(sessionId: string, title?: string): Promise<ToolPanel> {
  return requests.panels.create({ sessionId, type: 'claude', title });
}
