/*
 * Pins down which model name a spawn gets for a provider and a picked model, and that the
 * displayed text stays the unresolved pick.
 */
import { expect, test } from 'vitest';
import { displayAgentModelSelection, resolveAgentModelAlias } from './agentModelContext';

// "AUTO" and "Auto" show that case is ignored; a full Claude name passes through alias resolution
// unchanged.
test.each([
  ['claude', 'opus', 'claude-opus-5-5[1m]'],
  ['claude', 'AUTO', undefined],
  ['claude', 'claude-opus-4-8[1m]', 'claude-opus-4-8[1m]'],
  ['claude', 'gpt-5.2-codex', undefined],
  ['codex', 'opus', undefined],
  ['codex', 'Auto', undefined],
  ['codex', 'gpt-5.2-codex', 'gpt-5.2-codex'],
  ['omp', '', undefined],
  ['pi', 'anthropic/claude-haiku-4-5', 'anthropic/claude-haiku-4-5'],
] as const)('a %s agent with the selection "%s" starts on %s', (provider, selection, model) => {
  expect(resolveAgentModelAlias(provider, selection)).toBe(model);
});

test('people read the selection as they made it', () => {
  expect(displayAgentModelSelection('claude', 'opus', 'default')).toBe('opus');
  expect(displayAgentModelSelection('claude', null, 'default')).toBe('default');
});
