/*
 * A million stays in thousands, and counts under 1000 stay exact.
 */
import { expect, test } from 'vitest';
import { formatContextTokens } from './contextTokens';

test('token counts are short', () => {
  expect([76_000, 1_000_000, 950].map(formatContextTokens)).toEqual(['76k', '1000k', '950']);
});
