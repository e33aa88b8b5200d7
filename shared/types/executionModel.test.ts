/*
 * Checks which execution models a substrate allows, and that the guards recognise refusals both
 * from the error objects and from their bare messages.
 */
import { expect, test } from 'vitest';
import {
  isExecutionModelAvailable,
  isMixedProviderOrchestratedError,
  isProviderOrchestratedUnsupportedError,
  isRuntimeMixOrchestratedError,
  MixedProviderOrchestratedError,
  mixedProviderMessage,
  ProviderOrchestratedUnsupportedError,
  RuntimeMixOrchestratedError,
} from './executionModel';

test('only a terminal cannot be driven step by step', () => {
  expect(isExecutionModelAvailable('programmatic', 'interactive')).toBe(false);
  expect(isExecutionModelAvailable('programmatic', 'sdk')).toBe(true);
  expect(isExecutionModelAvailable('orchestrated', 'interactive')).toBe(true);
});

/**
 * The order is fixed: mixed provider, unsupported provider, runtime mix. The triples in the table
 * below rely on it.
 */
const kindsOf = (error: unknown) => [
  isMixedProviderOrchestratedError(error),
  isProviderOrchestratedUnsupportedError(error),
  isRuntimeMixOrchestratedError(error),
];

test.each([
  [new MixedProviderOrchestratedError(), 'one or more steps on Codex', [true, false, false]],
  [new MixedProviderOrchestratedError(mixedProviderMessage('omp')), 'steps on OMP', [true, false, false]],
  [
    new ProviderOrchestratedUnsupportedError('OMP'),
    'OMP workflow runs are programmatic-only',
    [false, true, false],
  ],
  [new RuntimeMixOrchestratedError('codex-primary'), "the 'codex-primary' runtime mix", [false, false, true]],
])(
  'a refusal is known by its code, also where only its message got through: %s',
  (error, sentence, kinds) => {
    expect(error.message).toContain(`[${error.code}] `);
    expect(error.message).toContain(sentence);
    expect(kindsOf(error)).toEqual(kinds);
    // A plain Error has no `code`, so only the bracketed text can match here. The opening bracket
    // matters: MIXED_PROVIDER_REQUIRES_PROGRAMMATIC ends in PROVIDER_REQUIRES_PROGRAMMATIC, and
    // without it a mixed refusal would give [true, true, false].
    expect(kindsOf(new Error(error.message))).toEqual(kinds);
  },
);

test.each([undefined, 'text', new Error('no such run')])('%s is no refusal', (error) => {
  // The guards take `unknown`, so `undefined` has to give false and not throw when `code` is read.
  expect(kindsOf(error)).toEqual([false, false, false]);
});
