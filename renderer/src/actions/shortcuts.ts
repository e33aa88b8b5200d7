import {
  eventMatchesBinding,
  formatKeybinding,
  type KeyboardPlatform,
  type KeyboardShortcutOverrides,
  type PressedKey,
  parseKeybinding,
} from '../../../shared/types/keyboardShortcuts';
import { resolveReservedChords } from '../../../shared/types/reservedChords';
import { Value } from '../data/store';

export const platform: KeyboardPlatform = navigator.userAgent.includes('Macintosh') ? 'mac' : 'other';

/** The keys that the person chose instead of ours. */
export const shortcutOverrides = new Value<KeyboardShortcutOverrides>({});

/** `keys` is the name of a shortcut that the whole application knows, or a binding of the page's own. */
function chordOf(keys: string, overrides: KeyboardShortcutOverrides): { binding: string; code?: string } {
  return resolveReservedChords(overrides).find(({ action }) => action === keys) ?? { binding: keys };
}

export function firesKeys(event: PressedKey, keys: string): boolean {
  const { binding, code } = chordOf(keys, shortcutOverrides.get());
  if (code !== event.code) return code === undefined && eventMatchesBinding(event, binding, platform);
  // With Shift the key produces another character than the one on its cap.
  const { metaKey, ctrlKey, shiftKey, altKey } = event;
  const key = parseKeybinding(binding)?.key ?? event.key;
  return eventMatchesBinding({ key, code, metaKey, ctrlKey, shiftKey, altKey }, binding, platform);
}

/** How a key is written for people: "⌘N", "Ctrl+N", "⏎". */
export const keysInWords = (keys: string, overrides: KeyboardShortcutOverrides): string =>
  formatKeybinding(chordOf(keys, overrides).binding, platform);
