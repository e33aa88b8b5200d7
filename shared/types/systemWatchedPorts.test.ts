/*
 * Checks that a stored port list is accepted or refused whole, while typed text is judged word by
 * word.
 */
import { expect, test } from 'vitest';
import { normalizeSystemWatchedPorts, parseSystemWatchedPortsText } from './systemWatchedPorts';

// The last list holds only valid ports, 1 to 33, but is one over the cap of 32.
test.each([
  [
    [8080, 3000, 8080],
    [8080, 3000],
  ],
  [[], []],
  [undefined, null],
  [{ 0: 80 }, null],
  [[0], null],
  [[80.5], null],
  [['80'], null],
  [Array.from({ length: 33 }, (_, index) => index + 1), null],
])('the stored list %j counts as %j', (stored, ports) => {
  expect(normalizeSystemWatchedPorts(stored)).toEqual(ports);
});

test('every typed word that is no port is named', () => {
  // 70000 is all digits but above 65535; the doubled comma yields no empty word.
  expect(parseSystemWatchedPortsText('3000, abc 5000,,3000, 70000 12.5')).toEqual({
    ports: [3000, 5000],
    invalid: ['abc', '70000', '12.5'],
  });
});
