/*
 * Follows a model selection from what is stored to what an agent is started with and what a person
 * reads. Aliases become snapshots, withdrawn models give way to fallbacks, and the suffix "[1m]"
 * is kept, dropped or turned into a flag, depending on who receives the id. Availability comes in
 * as a function, so the tests decide it themselves.
 */
import { expect, test, vi } from 'vitest';
import {
  applyModelAvailabilityFallback,
  bareModelId,
  claudeModelIdLabel,
  interactiveModelArg,
  normalizeAgentModelSelection,
  resolveModelAlias,
  runModelLabel,
  sdkModelAndBetas,
} from './models';

const allUsable = () => true;
const noneUsable = () => false;

test('a spawn gets the snapshot behind an alias, and any other id as it is', () => {
  expect(['opus', 'sonnet', 'claude-next-9', 'auto', undefined].map(resolveModelAlias)).toEqual([
    'claude-opus-5-5[1m]',
    'claude-sonnet-5-5',
    'claude-next-9',
    'auto',
    undefined,
  ]);
});

// For Sonnet 4 the suffix leaves the id and becomes a beta flag. The Opus id keeps it and needs no
// flag.
test('only Sonnet 4 asks for its large context window with a flag', () => {
  const model = 'claude-sonnet-4-6';
  expect(sdkModelAndBetas(`${model}[1m]`)).toEqual({ model, betas: ['context-1m-2025-08-07'] });
  expect(sdkModelAndBetas('claude-opus-5-5[1m]')).toEqual({ model: 'claude-opus-5-5[1m]', betas: [] });
  expect(interactiveModelArg(`${model}[1m]`)).toBe(model);
  expect(interactiveModelArg('claude-opus-5-5[1m]')).toBe('claude-opus-5-5[1m]');
});

// The mock refuses whatever it is asked about, so a model that comes back unchanged from the loop
// was never in question. The later check for exactly one call relies on that. The question is put
// with the bare id, while the fallback brings its own "[1m]".
test('a withdrawn model gives way to its fallback; no other model is asked about', () => {
  const isUsable = vi.fn(noneUsable);
  for (const model of ['claude-opus-4-8[1m]', 'claude-sonnet-5-5', 'auto', undefined]) {
    expect(applyModelAvailabilityFallback(model, isUsable)).toBe(model);
  }
  expect(isUsable).not.toHaveBeenCalled();
  expect(applyModelAvailabilityFallback('claude-fable-5-2[1m]', isUsable)).toBe('claude-opus-5-5[1m]');
  expect(isUsable).toHaveBeenCalledExactlyOnceWith('claude-fable-5-2');
  expect(applyModelAvailabilityFallback('claude-fable-5-2', allUsable)).toBe('claude-fable-5-2');
});

// With nothing usable, "fable" ends at the Opus fallback, then loses "[1m]".
test.each([
  ['opus', 'claude-opus-5-5'],
  ['fable', 'claude-opus-5-5'],
  ['claude-opus-4-8[1m]', 'claude-opus-4-8'],
  ['auto', null],
  [null, null],
])('an agent document for the pin %s names %s', (pin, id) => {
  expect(bareModelId(pin, noneUsable)).toBe(id);
});

// A trailing snapshot date is left out of the label; a Claude name without a version gets none.
test.each([
  ['claude-opus-4-8[1m]', 'Opus 4.8 · 1M'],
  ['claude-haiku-4-5-20251001', 'Haiku 4.5'],
  ['claude-sonnet-5', 'Sonnet 5'],
  ['claude-opus', null],
  ['gpt-5.5', null],
])('%s reads %s', (id, label) => {
  expect(claudeModelIdLabel(id)).toBe(label);
});

// The alias "opus" reads "Opus 5.5" without "1M", although its snapshot carries "[1m]".
test.each([
  ['claude', null, 'Auto'],
  ['claude', 'opus', 'Opus 5.5'],
  ['claude', 'claude-opus-4-8', 'Opus 4.8'],
  ['codex', 'gpt-5.2-codex', 'gpt-5.2-codex'],
] as const)('a %s run on %s shows %s', (provider, model, label) => {
  expect(runModelLabel(model, provider)).toBe(label);
});

// A provider keeps a selection when normalizing returns it unchanged. Names of no recognized form
// survive everywhere, a blank one nowhere.
test.each([
  ['opus', ['claude']],
  ['claude-haiku-4-5', ['claude']],
  ['gpt-5.2-codex', ['codex']],
  ['anthropic/claude-haiku-4-5', ['omp', 'pi']],
  ['my-own-model', ['claude', 'codex', 'omp', 'pi']],
  ['arn:aws:bedrock:eu-west-1:1:inference-profile/own', ['claude', 'codex', 'omp', 'pi']],
  [' ', []],
])('the selection %s survives a move to %j only', (model, providers) => {
  const keeping = (['claude', 'codex', 'omp', 'pi'] as const).filter(
    (provider) => normalizeAgentModelSelection(provider, model) === model,
  );
  expect(keeping).toEqual(providers);
});
