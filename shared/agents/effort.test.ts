/*
 * Holds the effort scales of the providers against the list of storable levels, in both
 * directions, and checks which providers keep a given level.
 */
import { expect, test } from 'vitest';
import { ALL_EFFORT_LEVELS, effortLevelsForProvider, normalizeEffortSelection } from './effort';
import { AGENT_PROVIDERS } from './providers';

// Equal sets also fail on a storable level that no provider offers.
test('whatever a provider offers can be stored', () => {
  const offered = AGENT_PROVIDERS.flatMap((provider) => [...effortLevelsForProvider(provider)]);
  expect(new Set(offered)).toEqual(new Set(ALL_EFFORT_LEVELS));
});

test.each([
  ['high', ['claude', 'codex', 'omp']],
  ['max', ['claude', 'omp']],
  ['none', ['codex']],
  ['off', ['omp']],
  ['auto', []],
])('the effort %s reaches %j only', (effort, providers) => {
  const reached = AGENT_PROVIDERS.filter((provider) => normalizeEffortSelection(provider, effort) === effort);
  expect(reached).toEqual(providers);
});
