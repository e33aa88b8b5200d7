/*
 * Checks that a runtime's prefix decides its provider, and what follows from that for access,
 * consistency and stored records. An unknown prefix throws or is logged depending on the DEV
 * variable.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  AGENT_RUNTIMES,
  assertProviderRuntimeConsistent,
  isRuntimeProviderEnabled,
  providerForRuntime,
  providerForRuntimeValue,
  runtimesWithCapability,
} from './runtimes';

test('every runtime has the provider whose name it begins with', () => {
  for (const runtime of AGENT_RUNTIMES)
    expect(runtime).toMatch(new RegExp(`^${providerForRuntime(runtime)}-`));
});

test('a stored runtime of no known provider fails loudly while developing', () => {
  // Null means the default provider and never reaches the prefix search.
  expect(providerForRuntimeValue(null, 'run 7')).toBe('claude');
  expect(() => providerForRuntimeValue('gemini-sdk', 'run 7')).toThrow(
    'run 7: agent runtime "gemini-sdk" matches no registered provider prefix (claude-, codex-, omp-, pi-).',
  );
});

test('the shipped program logs such a runtime and takes it for Claude', () => {
  vi.stubEnv('DEV', false);
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Registered before the assertions, so that a failing one cannot leave the changed environment
  // or the silenced console to later tests.
  onTestFinished(() => {
    vi.unstubAllEnvs();
    logged.mockRestore();
  });
  expect(providerForRuntimeValue('gemini-sdk', 'run 7')).toBe('claude');
  expect(logged).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('"gemini-sdk"'));
});

test('a runtime follows the switch of its provider', () => {
  const access = { claude: true, codex: false, omp: false, pi: false };
  expect(isRuntimeProviderEnabled(access, 'claude-interactive')).toBe(true);
  expect(isRuntimeProviderEnabled(access, 'codex-pty')).toBe(false);
});

test('a provider does not run on the runtime of another', () => {
  // "codex-pty" begins with "codex-", so its owner equals the provider given.
  expect(() => assertProviderRuntimeConsistent('codex', 'codex-pty')).not.toThrow();
  expect(() => assertProviderRuntimeConsistent('codex', 'omp-sdk', 'createRun')).toThrow(
    /^createRun: .*omp-sdk.*codex/,
  );
});

test('an effort is offered only where it reaches the agent', () => {
  // The order counts too: it is the key order of RUNTIME_CAPABILITIES.
  expect(runtimesWithCapability('supportsEffort')).toEqual([
    'claude-sdk',
    'claude-interactive',
    'codex-sdk',
    'omp-sdk',
  ]);
});
