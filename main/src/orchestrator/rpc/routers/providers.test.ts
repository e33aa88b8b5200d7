/*
 * Exercises the routers for sign-in, model availability, usage meters and agent terminals
 * together, as one tree called directly. Most of what they need comes in through the context, so
 * each test builds its own; the terminals take theirs from `setRelayDeps`, which is state of the
 * module. The tests cover what is answered before anything is connected, and then what passes
 * through once it is.
 */
import { EventEmitter } from 'node:events';
import { afterEach, expect, test, vi } from 'vitest';
import type { ProviderUsageState } from '../../../../../shared/types/providerUsage';
import { createContext } from '../context';
import type { ClaudeAuthOps, LiveState } from '../contracts/providerOps';
import { router } from '../procedures';
import { claudeAuthRouter } from './claudeAuth';
import { modelAvailabilityRouter } from './modelAvailability';
import { providerUsageRouter } from './providerUsage';
import { type RelayDeps, runsRouter, setRelayDeps } from './runs';

const tree = router({
  claudeAuth: claudeAuthRouter,
  modelAvailability: modelAvailabilityRouter,
  providerUsage: providerUsageRouter,
  runs: runsRouter,
});
// The terminal functions outlive a test, so they are taken away again. Otherwise the check that
// input is refused before they exist would depend on the order of the tests.
afterEach(() => setRelayDeps(undefined));

test('before the providers are known, nothing is: no meters, and every model is tried', async () => {
  const page = tree.createCaller(createContext());
  expect(await page.providerUsage.refresh()).toEqual({});
  expect(Object.values(await page.modelAvailability.get())).toEqual([
    expect.objectContaining({ concreteId: 'claude-fable-5-2', status: 'unknown' }),
  ]);
  // Unlike the meters and the models, sign-in has no harmless default and throws.
  await expect(page.claudeAuth.getState()).rejects.toMatchObject({ code: 'PRECONDITION_FAILED' });
});

test('the page follows the meters, and asks for new ones', async () => {
  const events: LiveState<ProviderUsageState>['events'] = new EventEmitter();
  let state: ProviderUsageState = {};
  // Replaces the state before it emits, so that `get` and the event agree on the same object.
  const refresh = async () => {
    state = { claude: { provider: 'claude', windows: [], planType: 'max', spend: null, observedAtMs: 1 } };
    events.emit('changed', state);
  };
  const page = tree.createCaller(createContext({ providerUsage: { get: () => state, refresh, events } }));
  const changes = (await page.providerUsage.onChanged())[Symbol.asyncIterator]();
  // The read is left pending before the refresh, because the event goes out while the refresh
  // runs.
  const next = changes.next();
  // Compared by identity: the refresh has to answer the state from after the change, not the empty
  // one it started from.
  expect(await page.providerUsage.refresh()).toBe(state);
  expect((await next).value).toBe(state);
  await changes.return?.();
});

test('a sign-in code goes in and never comes back, not even in a refusal', async () => {
  const submitCode = vi.fn<ClaudeAuthOps['submitCode']>();
  const page = tree.createCaller(
    createContext({ claudeAuthOps: { submitCode } as unknown as ClaudeAuthOps }),
  );
  await page.claudeAuth.submitCode({ code: 'abc#def' });
  expect(submitCode).toHaveBeenCalledWith('abc#def');
  // An object in place of the string makes the input check fail, with the code inside the refused
  // value.
  const wrong = { code: { secret: 'abc#def' } } as never;
  // The pattern matches only a message that has no `abc` anywhere. The `s` flag lets the dot cross
  // line breaks, so a message of several lines is searched to its end.
  await expect(page.claudeAuth.submitCode(wrong)).rejects.toThrow(/^(?!.*abc)/s);
});

test('the page types into the terminals of agents once they can be reached', async () => {
  const { runs } = tree.createCaller(createContext());
  const keystroke = { runId: 'run', data: '\x1b[A' };
  // With no functions set, a keystroke is refused with a code and not silently lost.
  await expect(runs.relayInput(keystroke)).rejects.toMatchObject({ code: 'METHOD_NOT_SUPPORTED' });
  const relayInput = vi.fn<RelayDeps['relayInput']>();
  setRelayDeps({
    relayInput,
    relayResize: () => {},
    endSession: async () => {},
    // Rejects on purpose, to show that a failed kill reaches the caller with its own message.
    killSession: () => Promise.reject(new Error('It does not end.')),
    getPtyBacklog: () => 'so far',
  });
  await runs.relayInput(keystroke);
  // The control characters must arrive exactly as they were typed.
  expect(relayInput).toHaveBeenCalledWith('run', '\x1b[A');
  expect(await runs.getPtyBacklog({ runId: 'run' })).toBe('so far');
  await expect(runs.killSession({ runId: 'run' })).rejects.toThrow('It does not end.');
  // Zero columns fail the input check, so this is a bad request although the terminals can be
  // reached.
  await expect(runs.relayResize({ runId: 'run', cols: 0, rows: 24 })).rejects.toMatchObject({
    code: 'BAD_REQUEST',
  });
});
