/*
 * Checks which values pass as an assistant thread's spawn id.
 */
import { expect, test } from 'vitest';
import { isAgentThreadSpawnId } from './agentThread';

// The bare prefix fails on length, "Agent:x" on case.
test.each([
  ['agent:x', true],
  ['agent:', false],
  ['Agent:x', false],
  [null, false],
])('%j belongs to a thread of the assistant: %s', (id, belongs) => {
  expect(isAgentThreadSpawnId(id)).toBe(belongs);
});
