/*
 * Pins how a prompt is shortened to a title, and how that title becomes a branch name.
 */
import { expect, test } from 'vitest';
import { branchNameOf, titleOf } from './sessionName';

// A comma, `and` or `without` can end a title early, but the point in `3.5` does not. A single
// long word is cut at 48 characters.
test.each([
  ['Sign webhook retries. Keep the original time.', 'Sign webhook retries', 'sign-webhook-retries'],
  [
    'Webhook retries fail after the second attempt, so sign every attempt when it is sent',
    'Webhook retries fail after the second attempt',
    'webhook-retries-fail-after-the-second-attempt',
  ],
  [
    'Grow tea in the garden and tell me how long it takes',
    'Grow tea in the garden',
    'grow-tea-in-the-garden',
  ],
  [
    'Let people export their habits as CSV, with every check-in on a line',
    'Let people export their habits as CSV',
    'let-people-export-their-habits-as-csv',
  ],
  ['Let people skip a day without losing their streak', 'Let people skip a day', 'let-people-skip-a-day'],
  ['  Über 3.5 % Rabatt?\n\nDetails', 'Über 3.5 % Rabatt?', 'uber-3-5-rabatt'],
  ['a'.repeat(60), 'a'.repeat(48), 'a'.repeat(48)],
  ['修复登录', '修复登录', ''],
])('"%s"', (prompt, title, branch) => {
  expect(titleOf(prompt)).toBe(title);
  // The branch is made from the expected title, not from the prompt.
  expect(branchNameOf(title)).toBe(branch);
});
