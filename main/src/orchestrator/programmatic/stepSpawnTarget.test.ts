/*
 * Checks which provider, runtime, model and source come out when an agent's settings meet the
 * provider and model of the run. The three constants hold the provider and runtime pairs that the
 * rows expect.
 */
import { expect, test } from 'vitest';
import { resolveStepSpawnTarget } from './stepSpawnTarget';

const onClaude = { provider: 'claude', runtime: 'claude-sdk' };
const onCodex = { provider: 'codex', runtime: 'codex-sdk' };
const onOmp = { provider: 'omp', runtime: 'omp-sdk' };

test.each([
  ['no pin', undefined, 'claude', 'opus', { ...onClaude, model: 'opus', source: 'run' }],
  ['a run without a model', null, 'codex', null, { ...onCodex, source: 'run' }],
  [
    'a move to Codex with a model',
    { runtime: 'codex-sdk', codexModel: 'gpt-x' },
    'claude',
    'opus',
    { ...onCodex, model: 'gpt-x', source: 'pin' },
  ],
  ['a move without one', { runtime: 'claude-sdk' }, 'codex', 'gpt-x', { ...onClaude, source: 'default' }],
  [
    'a Claude model on Codex',
    { model: 'haiku' },
    'codex',
    'gpt-x',
    { ...onCodex, model: 'gpt-x', source: 'run' },
  ],
  [
    'a model of Codex on Claude',
    { providerModel: 'gpt-x' },
    'claude',
    'opus',
    { ...onClaude, model: 'opus', source: 'run' },
  ],
  ['a provider model', { providerModel: 'y' }, 'omp', 'x', { ...onOmp, model: 'y', source: 'pin' }],
  ['a pinned "auto"', { providerModel: 'auto' }, 'omp', 'x', { ...onOmp, source: 'pin' }],
] as const)('%s', (_, target, provider, model, expected) => {
  // A model of the wrong provider is passed over: "haiku" on a Codex run leaves no pin, so the
  // run's "gpt-x" stays. toEqual ignores undefined keys, so an absent model matches either way.
  expect(resolveStepSpawnTarget(target, provider, model)).toEqual(expected);
});
