import { performShortcut } from '../actions/keyboard';
import { draftOf } from '../data/useDraft';
import { START_DRAFT } from '../frame/startDraft';

/** Opens the start of a session with this prompt. What the person had begun to write there stays in front of it. */
export function startWith(prompt: string): void {
  draftOf(START_DRAFT).update((begun) =>
    begun.includes(prompt) ? begun : [begun, prompt].filter(Boolean).join('\n\n'),
  );
  performShortcut('newSession');
}
