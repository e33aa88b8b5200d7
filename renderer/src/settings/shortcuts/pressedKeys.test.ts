/*
 * Checks how key presses become bindings or objections on both kinds of platform, and how a
 * changed shortcut is merged into the person's own keys.
 */
import { expect, test } from 'vitest';
import type { KeyboardPlatform, PressedKey } from '../../../../shared/types/keyboardShortcuts';
import { bindingOf, withShortcut } from './pressedKeys';

const NOTHING_HELD = { metaKey: false, ctrlKey: false, shiftKey: false, altKey: false };

// In the expected column, `undefined` means to keep waiting, `binding` is an accepted result and
// `objection` a refused one.
test.each<[string, KeyboardPlatform, Partial<PressedKey>, unknown]>([
  ['Control and a letter', 'other', { key: 'K', ctrlKey: true, shiftKey: true }, { binding: 'mod+shift+k' }],
  ['Command and a letter', 'mac', { key: 'k', metaKey: true }, { binding: 'mod+k' }],
  ['a modifier alone', 'other', { key: 'Control', ctrlKey: true }, undefined],
  [
    'a letter alone',
    'other',
    { key: 'k', shiftKey: true },
    { objection: expect.stringContaining('Ctrl or Alt') },
  ],
  ['Control on macOS', 'mac', { key: 'k', ctrlKey: true }, { objection: expect.stringContaining('Control') }],
  ['an answer key', 'other', { key: '1', code: 'Digit1', altKey: true }, { objection: expect.any(String) }],
  ['the plus key', 'other', { key: '+', ctrlKey: true }, { objection: expect.any(String) }],
])('%s on %s', (_, platform, pressed, binding) => {
  // Later spreads win, so each row names just the fields that matter to it.
  expect(bindingOf({ key: '', code: '', ...NOTHING_HELD, ...pressed }, platform)).toEqual(binding);
});

test('one change keeps the other own keys, and drops what nobody can read', () => {
  const own = { newSession: 'mod+k', openSettings: 'Ctrl K', toggleChat: 'mod+j' };
  // `Ctrl K` cannot be read as a binding, so it goes although the change concerned another action.
  // Without a binding, `toggleChat` loses its entry too.
  expect(withShortcut(own, 'toggleChat', undefined)).toEqual({ newSession: 'mod+k' });
  expect(withShortcut(own, 'toggleChat', 'alt+c')).toEqual({ newSession: 'mod+k', toggleChat: 'alt+c' });
});
