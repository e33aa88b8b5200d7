import { describe, expect, test } from 'vitest';
import {
  eventMatchesBinding,
  formatKeybinding,
  isShortcutAction,
  isValidKeybinding,
  KEYBOARD_SHORTCUT_DEFAULTS,
  type PressedKey,
  parseKeybinding,
  resolveShortcut,
  SHORTCUT_ACTIONS,
} from './keyboardShortcuts';
import { FIXED_CHORD_ACTIONS, matchReservedChord, resolveReservedChords } from './reservedChords';

/** "meta+shift+C": the keys held, then the key as the event names it. */
function press(keys: string, code = ''): PressedKey {
  const held = keys.split('+');
  const key = held.pop() ?? '';
  const [metaKey, ctrlKey, shiftKey, altKey] = ['meta', 'ctrl', 'shift', 'alt'].map((name) =>
    held.includes(name),
  );
  return { key, code, metaKey: !!metaKey, ctrlKey: !!ctrlKey, shiftKey: !!shiftKey, altKey: !!altKey };
}

test('a binding is read strictly, so that a slip in the settings file counts as none', () => {
  expect(parseKeybinding('shift+mod+n')).toEqual({ mod: true, shift: true, alt: false, key: 'n' });
  expect(['b', 'shift+b', ...Object.values(KEYBOARD_SHORTCUT_DEFAULTS)].every(isValidKeybinding)).toBe(true);
  const malformed = [
    '',
    'Mod+N',
    '+n',
    'mod+',
    'mod++n',
    'ctrl+n',
    'mod+mod+n',
    'mod+shift',
    undefined,
    null,
    42,
    {},
  ];
  expect(malformed.filter(isValidKeybinding)).toEqual([]);
  expect(resolveShortcut('newSession', { newSession: 'Mod+N' })).toBe('mod+n');
  expect(['newSession', 'bogusAction', 42, undefined].filter(isShortcutAction)).toEqual(['newSession']);
});

test.each([
  ['meta+t', 'mod+t', 'mac', true],
  ['meta+ctrl+t', 'mod+t', 'mac', false],
  ['ctrl+t', 'mod+t', 'mac', false],
  ['ctrl+t', 'mod+t', 'other', true],
  ['ctrl+meta+t', 'mod+t', 'other', false],
  ['ctrl+shift+t', 'mod+t', 'other', false],
  ['ctrl+shift+R', 'mod+shift+r', 'other', true],
] as const)('%s fires %s on %s: %s', (keys, binding, platform, fires) => {
  expect(eventMatchesBinding(press(keys), binding, platform)).toBe(fires);
});

test.each([
  ['mod+n', '⌘N', 'Ctrl+N'],
  ['shift+mod+r', '⌘⇧R', 'Ctrl+Shift+R'],
  ['mod+alt+r', '⌘⌥R', 'Ctrl+Alt+R'],
  ["mod+'", "⌘'", "Ctrl+'"],
  ['mod+shift', 'mod+shift', 'mod+shift'],
])('%s is shown as %s and %s', (binding, mac, other) => {
  expect([formatKeybinding(binding, 'mac'), formatKeybinding(binding, 'other')]).toEqual([mac, other]);
});

describe('while an embedded page has the focus', () => {
  const chords = resolveReservedChords({ newSession: 'mod+e', toggleChat: 'Mod+' });

  test('every shortcut of the application is reserved once', () => {
    expect(chords.map(({ action }) => action)).toEqual([...SHORTCUT_ACTIONS, ...FIXED_CHORD_ACTIONS]);
  });

  test.each([
    ['meta+shift+C', 'KeyC', { action: 'addClaudePanel', suppress: true }],
    ['ctrl+shift+C', 'KeyC', { action: 'addClaudePanel', suppress: true }],
    ['meta+c', 'KeyC', null],
    ['meta+shift+alt+C', 'KeyC', null],
    ['meta+shift+~', 'Backquote', { action: 'addTerminal', suppress: true }],
    ['meta+shift+S', 'KeyS', { action: 'addQuickSession', suppress: true }],
    ['meta+e', 'KeyE', { action: 'newSession', suppress: true }], // moved there, it takes the fixed chord
    ["meta+'", 'Quote', { action: 'toggleChat', suppress: true }],
    ['Escape', 'Escape', { action: 'dismissOverlay', suppress: false }],
    ['shift+Escape', 'Escape', null],
    ['shift+A', 'KeyA', null],
  ])('%s (%s) gives %o', (keys, code, match) => {
    expect(matchReservedChord(press(keys, code), chords, 'mac')).toEqual(match);
  });
});
