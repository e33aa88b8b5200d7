/*
 * Checks which words of a name give its initials, and what is left when it has none.
 */
import { expect, test } from 'vitest';
import { deriveInitials } from './initials';

test.each([
  ['Ada Lovelace', 'AL'],
  ['ada', 'AD'],
  ['ada.m_lovelace', 'AM'],
  ['Ada Lovelace <ada@example.org>', 'AL'],
  ['@x', '@X'],
  ['', ''],
])('the initials of "%s" are "%s"', (name, initials) => {
  expect(deriveInitials(name)).toBe(initials);
});
