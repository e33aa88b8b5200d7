/*
 * Turns a key press into a binding such as `mod+shift+k`, or into a sentence that says why it
 * cannot be one. It also compares bindings and merges a new one into the person's own.
 */
import {
  type KeyboardPlatform,
  type KeyboardShortcutOverrides,
  type PressedKey,
  parseKeybinding,
  resolveShortcut,
  SHORTCUT_ACTIONS,
  type ShortcutAction,
} from '../../../../shared/types/keyboardShortcuts';
import { answerNumber } from '../../actions/keyReach';

type PressedBinding = { binding: string } | { objection: string };

const MODIFIER_KEYS = ['Control', 'Shift', 'Alt', 'Meta', 'AltGraph', 'CapsLock'];

/** The keys that a person presses as a binding; undefined while only modifiers are held. */
export function bindingOf(event: PressedKey, platform: KeyboardPlatform): PressedBinding | undefined {
  if (MODIFIER_KEYS.includes(event.key)) return undefined;
  // `mod` is Command on macOS and Control elsewhere; `other` is the one of the two that no binding
  // can hold.
  const [mod, other] = platform === 'mac' ? [event.metaKey, event.ctrlKey] : [event.ctrlKey, event.metaKey];
  if (answerNumber(event, platform)) return { objection: 'These keys answer who needs you.' };
  if (other)
    return { objection: `The ${platform === 'mac' ? 'Control' : 'Windows'} key cannot be part of it.` };
  if (!mod && !event.altKey) {
    const modifier = platform === 'mac' ? '⌘ or ⌥' : 'Ctrl or Alt';
    return { objection: `Hold ${modifier} as well, or you could no longer type with this key.` };
  }
  // Control, Shift and `K` give `mod+shift+k`. The plus key gives `mod++`, which the parser below
  // refuses.
  const binding = [mod && 'mod', event.shiftKey && 'shift', event.altKey && 'alt', event.key.toLowerCase()]
    .filter(Boolean)
    .join('+');
  return parseKeybinding(binding) ? { binding } : { objection: 'This key cannot be used.' };
}

export function isSameBinding(one: string, other: string): boolean {
  const [first, second] = [parseKeybinding(one), parseKeybinding(other)];
  // Two unreadable bindings both parse to null; the checks keep them from counting as the same.
  return first !== null && second !== null && JSON.stringify(first) === JSON.stringify(second);
}

/** The person's own keys with one changed, without what nobody can read. */
export function withShortcut(
  overrides: KeyboardShortcutOverrides,
  action: ShortcutAction,
  binding: string | undefined,
): KeyboardShortcutOverrides {
  const changed = { ...overrides, [action]: binding };
  // An entry stays only if resolving it gives back the very same text. A removed or unreadable one
  // resolves to something else and drops out.
  const readable = SHORTCUT_ACTIONS.filter((name) => changed[name] === resolveShortcut(name, changed));
  return Object.fromEntries(readable.map((name) => [name, changed[name]]));
}
