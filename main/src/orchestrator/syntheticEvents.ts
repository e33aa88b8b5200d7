/** Messages in a run's transcript that no agent wrote: what the system itself has to say, and what a person told it. */
import { randomUUID } from 'node:crypto';
import type { AssistantEvent, UserEvent } from '../../../shared/streamParser';

export function buildUserTextEvent(text: string): UserEvent {
  return { type: 'user', message: { role: 'user', content: [{ type: 'text', text }] } };
}

/** `model` is whom the transcript names as the speaker. */
export function buildAssistantTextEvent(text: string, model = 'monitor'): AssistantEvent {
  // Readers join messages that share an id.
  const id = `synthetic-${randomUUID()}`;
  return { type: 'assistant', message: { id, model, role: 'assistant', content: [{ type: 'text', text }] } };
}

/** The page adds a way to sign in. */
export function buildLoginRequiredEvent(text: string): AssistantEvent & { halvoran_login_required: true } {
  return { ...buildAssistantTextEvent(text), halvoran_login_required: true };
}
