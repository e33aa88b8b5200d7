/*
 * Checks which keys reach the page, and which digits answer, on plain records instead of real
 * keyboard events. `press` makes such a record from a short string, and the same record is judged
 * for both platforms where they differ.
 */
import { expect, test } from 'vitest';
import type { PressedKey } from '../../../shared/types/keyboardShortcuts';
import { answerNumber, bareNumber, type KeyboardFocus, reachesPage } from './keyReach';

/** "ctrl+alt+2": the keys held, then the one pressed. */
function press(keys: string): PressedKey {
  const held = keys.split('+');
  const key = held.pop() ?? '';
  const isHeld = (name: string) => held.includes(name);
  // `answerNumber` reads the code, so digits need the right one. For Escape and F6 the code comes
  // out unreal, which does no harm: `reachesPage` looks only at `key` and the modifiers.
  const code = /\d/.test(key) ? `Digit${key}` : `Key${key.toUpperCase()}`;
  return {
    key,
    code,
    metaKey: isHeld('meta'),
    ctrlKey: isHeld('ctrl'),
    altKey: isHeld('alt'),
    shiftKey: isHeld('shift'),
  };
}

test.each<[keys: string, focus: KeyboardFocus, mac: boolean, other: boolean]>([
  ['j', 'page', true, true],
  ['j', 'text', false, false],
  ['ctrl+k', 'text', true, true],
  ['Escape', 'text', true, true],
  ['Escape', 'terminal', false, false],
  ['ctrl+r', 'terminal', false, false], // the shell searches its history
  ['ctrl+shift+l', 'terminal', false, true],
  ['meta+k', 'terminal', true, false],
  ['F6', 'terminal', true, true],
])('%s with the focus on the %s acts on the page: %s on macOS, %s elsewhere', (keys, focus, mac, other) => {
  // Both platforms in one comparison, so a failure shows the two results together.
  expect([reachesPage(press(keys), focus, 'mac'), reachesPage(press(keys), focus, 'other')]).toEqual([
    mac,
    other,
  ]);
});

test('answers have keys that type nothing', () => {
  expect(answerNumber(press('ctrl+2'), 'mac')).toBe(2);
  expect(answerNumber(press('alt+2'), 'mac')).toBeUndefined(); // "€" on some keyboards
  expect(answerNumber(press('alt+2'), 'other')).toBe(2);
  expect(answerNumber(press('ctrl+alt+2'), 'other')).toBeUndefined(); // AltGr
  // Without a modifier the digit would be typed, so it answers only outside text.
  expect(bareNumber(press('2'), 'page')).toBe(2);
  expect(bareNumber(press('2'), 'text')).toBeUndefined();
});
