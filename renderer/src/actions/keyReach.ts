import type { KeyboardPlatform, PressedKey } from '../../../shared/types/keyboardShortcuts';

/** What has the keyboard when a key goes down. */
export type KeyboardFocus = 'page' | 'text' | 'terminal' | 'web';

/**
 * Whether a key may act on the page, or belongs to what has the focus. Text fields keep what they can type;
 * terminals also keep Escape and, where shells need them, the Control keys without Shift. A web page gets all keys,
 * and the main process hands back those that are ours.
 */
export function reachesPage(event: PressedKey, focus: KeyboardFocus, platform: KeyboardPlatform): boolean {
  if (event.key === 'F6') return true;
  if (focus === 'page') return true;
  if (focus === 'web') return false;
  const hasModifier = event.metaKey || event.ctrlKey;
  if (focus === 'text') return hasModifier || event.key === 'Escape';
  return platform === 'mac' ? event.metaKey : event.ctrlKey && event.shiftKey;
}

/**
 * The number of an answer key: Control and a digit on macOS, Alt and a digit elsewhere. These types nothing
 * on any keyboard, which Option would, so they work even while the person writes.
 */
export function answerNumber(event: PressedKey, platform: KeyboardPlatform): number | undefined {
  const digit = /^(?:Digit|Numpad)([1-9])$/.exec(event.code)?.[1];
  const [wanted, unwanted] =
    platform === 'mac' ? [event.ctrlKey, event.altKey] : [event.altKey, event.ctrlKey];
  if (!digit || !wanted || unwanted || event.metaKey || event.shiftKey) return undefined;
  return Number(digit);
}

/** A digit alone answers too, while nothing else could take it. */
export function bareNumber(event: PressedKey, focus: KeyboardFocus): number | undefined {
  const hasModifier = event.metaKey || event.ctrlKey || event.altKey || event.shiftKey;
  return focus === 'page' && !hasModifier && /^[1-9]$/.test(event.key) ? Number(event.key) : undefined;
}

/**
 * Enter belongs to the page, unless it would press something. What is open already would only be opened again, and an
 * empty message has nothing to send.
 */
export const leavesEnter = (target: EventTarget | null): boolean =>
  target instanceof Element && focusOf(target) !== 'page'
    ? target.matches('[data-leaves-enter]')
    : !(
        target instanceof Element &&
        target.closest('a, summary, button:not([role="checkbox"], [aria-current]), [role="menuitem"]')
      );

/** Escape closes the innermost thing: an entry that was opened in place keeps it for itself. */
export const keepsEscape = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('[data-keeps-escape]') !== null;

export function focusOf(target: EventTarget | null): KeyboardFocus {
  if (!(target instanceof HTMLElement)) return 'page';
  if (target.closest('[data-keyboard="terminal"]')) return 'terminal';
  if (target.closest('[data-keyboard="web"]')) return 'web';
  return target.isContentEditable ||
    target.matches('textarea, select, input:not([type="checkbox"], [type="radio"])')
    ? 'text'
    : 'page';
}
