/*
 * Checks which parts of a warning reach the log text, with plain objects in place of real Node
 * warnings.
 */
import { expect, test } from 'vitest';
import { formatProcessWarning } from './processWarnings';

test('a deprecation names its callers, other warnings stay on one line', () => {
  // Ten frames against a limit of six; the headline of the stack is no frame and must not use up a
  // place.
  const frames = Array.from({ length: 10 }, (_, index) => `    at caller${index} (file.js:${index})`);
  const stack = ['DeprecationWarning: old', ...frames].join('\n');
  const deprecation = { name: 'DeprecationWarning', message: 'old', code: 'DEP0180', stack };
  expect(formatProcessWarning(deprecation, 1500)).toBe(
    ['(node:1500) [DEP0180] DeprecationWarning: old', ...frames.slice(0, 6)].join('\n'),
  );
  expect(formatProcessWarning({ name: 'DeprecationWarning', message: 'old' }, 7)).toBe(
    '(node:7) DeprecationWarning: old',
  );
  // Carries the same stack, which is ignored because of the name. Only the detail adds a line.
  const leak = { name: 'MaxListenersExceededWarning', message: 'leak', detail: 'see docs', stack };
  expect(formatProcessWarning(leak, 42)).toBe('(node:42) MaxListenersExceededWarning: leak\nsee docs');
});
