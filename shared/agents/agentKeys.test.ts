/*
 * Labels lose case, outer blanks and the "halvoran-" prefix before the lookup; "constructor"
 * guards against finding inherited object properties.
 */
import { expect, test } from 'vitest';
import { resolveStepAgentKey } from './agentKeys';

test.each([
  ['implement', 'implement'],
  ['halvoran-Code-Review ', 'code-review'],
  ['human', null],
  ['constructor', null],
])('the step label "%s" names the agent %s', (label, key) => {
  expect(resolveStepAgentKey('any-step', label)).toBe(key);
});
