/*
 * Checks how partial stored answers become a full access map and how the Vesk gate then narrows
 * it. In both steps a map with nothing on is replaced, never returned.
 */
import { expect, test } from 'vitest';
import { applyVeskProviderGate, resolveAgentProviderAccess, resolveProviderAccessIn } from './providers';

/**
 * Repeats the defaultEnabled flags of the registry, so a change there has to be made here too.
 */
const defaults = { claude: true, codex: true, omp: false, pi: false };
const onlyPi = { claude: false, codex: false, omp: false, pi: true };

test.each([
  ['nothing', undefined, defaults],
  ['one provider off', { codex: false }, { ...defaults, codex: false }],
  ['everything off that is on by default', { claude: false, codex: false }, defaults],
  ['a provider on that is off by default', { omp: true }, { ...defaults, omp: true }],
  [
    'only such a provider on',
    { claude: false, codex: false, omp: true },
    { ...onlyPi, omp: true, pi: false },
  ],
  ['a value that is no answer', { codex: 'no' }, defaults],
])('the user said %s', (_, stored, access) => {
  expect(resolveAgentProviderAccess(stored)).toEqual(access);
});

test('a table with nothing on by default falls back to one provider', () => {
  // The real table has providers on by default and so cannot reach the last fallback.
  const table = {
    providers: ['first', 'second'] as const,
    definitions: { first: { defaultEnabled: false }, second: { defaultEnabled: false } },
    fallbackProvider: 'first' as const,
  };
  expect(resolveProviderAccessIn(table, { first: false, second: false })).toEqual({
    first: true,
    second: false,
  });
});

test.each([
  ['keeps pi in Vesk mode', onlyPi, true, onlyPi],
  ['switches pi off otherwise', { ...onlyPi, claude: true }, false, { ...onlyPi, claude: true, pi: false }],
  ['never leaves the user without a provider', onlyPi, false, defaults],
])('the Vesk gate %s', (_, access, veskMode, gated) => {
  // The gate takes a resolved map. In the last case switching pi off leaves four times false, so
  // the defaults come back.
  expect(applyVeskProviderGate(resolveAgentProviderAccess(access), veskMode)).toEqual(gated);
});
