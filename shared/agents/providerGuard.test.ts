/*
 * Follows a refusal from the resolver's answer through the thrown error to the text and the name
 * by which it is recognised again. The resolver is state of the guard module, shared by these
 * tests, so those that need one install it themselves and the hook below clears it.
 */
import { afterEach, expect, test } from 'vitest';
import {
  AgentProviderDisabledError,
  agentProviderDisabledMessage,
  assertAgentProviderAllowed,
  formatAgentProviderDisabled,
  isAgentProviderDisabled,
  parseAgentProviderDisabled,
  setAgentProviderAccessResolver,
} from './providerGuard';

afterEach(() => setAgentProviderAccessResolver(null));

test('a switched-off provider is refused until it is switched on again', () => {
  const access = { claude: false };
  // The resolver reads the object at each call, so changing its field below is enough to switch
  // Claude on again.
  setAgentProviderAccessResolver((provider) => provider !== 'claude' || access.claude);
  const startTurn = () => assertAgentProviderAllowed('claude', 'this chat turn');
  expect(startTurn).toThrow(AgentProviderDisabledError);
  expect(() => assertAgentProviderAllowed('codex', 'this chat turn')).not.toThrow();
  access.claude = true;
  expect(startTurn).not.toThrow();
});

test('settings that cannot be read refuse nothing', () => {
  // The throw ends in the catch of isAgentProviderAllowed, which answers true.
  setAgentProviderAccessResolver(() => {
    throw new Error('config.json is broken');
  });
  expect(() => assertAgentProviderAllowed('claude', 'this chat turn')).not.toThrow();
});

test.each([
  [
    'codex',
    'Codex is turned off, so an eval juror cannot run. Turn Codex back on in Settings → Integrations to continue.',
  ],
  [
    'pi',
    'Pi is turned off, so an eval juror cannot run. Pi is not available on this install. ' +
      'Turn on Vesk mode in Settings → General to use it, or switch this session to another provider.',
  ],
] as const)('the page reads the reason why %s was refused', (provider, message) => {
  // The template turns the error into "AgentProviderDisabledError: " plus its message, so the code
  // stands in mid-text and the parser has to search for it.
  const flattened = `Error invoking remote method: ${new AgentProviderDisabledError(provider, 'an eval juror')}`;
  expect(parseAgentProviderDisabled(flattened)).toEqual({ provider, message });
});

// In order: not a string, no code, a code with an unknown provider id, and a code without the
// bracketed id.
test.each([
  null,
  'Failed to continue panel conversation',
  'ERR_AGENT_PROVIDER_DISABLED[gemini]: nope',
  'ERR_AGENT_PROVIDER_DISABLED: nope',
])('%j is no refusal', (text) => {
  expect(parseAgentProviderDisabled(text)).toBeNull();
});

test('a refusal is known by its class and, past a process boundary, by its name', () => {
  const refusal = new AgentProviderDisabledError('codex', 'the Codex app server');
  const message = formatAgentProviderDisabled('codex', 'Codex is turned off.');
  // Only name and message survive here; there is no class and no provider field to compare.
  const flattened = Object.assign(new Error(message), { name: 'AgentProviderDisabledError' });
  expect(agentProviderDisabledMessage(refusal)).toBe(refusal.message);
  expect(agentProviderDisabledMessage(flattened)).toBe(message);

  expect(isAgentProviderDisabled(refusal)).toBe(true);
  expect(isAgentProviderDisabled(refusal, 'codex')).toBe(true);
  expect(isAgentProviderDisabled(refusal, 'claude')).toBe(false);
  expect(isAgentProviderDisabled(flattened, 'claude')).toBe(true); // it no longer says whose it is

  for (const other of [new Error('worktree locked'), 'AgentProviderDisabledError', undefined]) {
    expect(agentProviderDisabledMessage(other)).toBeNull();
    expect(isAgentProviderDisabled(other)).toBe(false);
  }
});
