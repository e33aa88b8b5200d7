import { performShortcut } from '../actions/keyboard';
import { draftOf } from '../data/useDraft';
import { START_DRAFT } from '../frame/startDraft';

/** What the person had begun to write for a new session stays in front of it. */
export const addToStart = (prompt: string): void =>
  draftOf(START_DRAFT).update((begun) =>
    begun.includes(prompt) ? begun : [begun, prompt].filter(Boolean).join('\n\n'),
  );

/** Opens the start of a session with this prompt. */
export function startWith(prompt: string): void {
  addToStart(prompt);
  performShortcut('newSession');
}
