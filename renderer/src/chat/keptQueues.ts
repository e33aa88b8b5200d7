/**
 * Messages wait in the program, and end with it. The page keeps a copy, so that after a restart they stand in the
 * composers of their chats again, for the person to send.
 */
import { z } from 'zod';
import type { QueuedInput } from '../../../shared/types/conversation';
import { remembered } from '../data/remembered';
import { draftOf } from '../data/useDraft';
import { draftKeyOf } from './sending';

const kept = remembered('queues', z.record(z.string(), z.array(z.string())), {});

export function keepQueue(panelId: string, messages: readonly QueuedInput[]): void {
  const texts = messages.map(({ text }) => text);
  if (String(texts) === String(kept.get()[panelId] ?? [])) return;
  const others = Object.entries(kept.get()).filter(([id]) => id !== panelId);
  kept.set(Object.fromEntries(texts.length > 0 ? [...others, [panelId, texts]] : others));
}

/** This mark lasts as long as the window, which goes on when the page is only loaded again. */
const IS_OPEN = 'isOpen';

if (!sessionStorage.getItem(IS_OPEN)) {
  for (const [panelId, texts] of Object.entries(kept.get())) {
    draftOf(draftKeyOf(panelId)).update((draft) => [...texts, draft].filter(Boolean).join('\n\n'));
  }
  kept.set({});
  sessionStorage.setItem(IS_OPEN, 'yes');
}
