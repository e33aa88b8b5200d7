/*
 * Puts one-shot questions to an agent process whose model is a scripted server, so that the start,
 * the message stream and the reading of the result are tested together. `asked` turns a scenario
 * into a question with fresh folders. The tests cover answers, failures with their reasons, and
 * the refusal that comes before any process starts.
 */
import { afterEach, expect, test } from 'vitest';
import { setAgentProviderAccessResolver } from '../../../../../shared/agents';
import { agentEnvironment, claudeExecutable } from '../../../../../test/agents';
import { temporaryFolder } from '../../../../../test/builders';
import { answersToolCall, type Scenario, scriptedModel } from '../../../../../test/model/scriptedModel';
import { askClaudeOnce, type OneShotQuestion } from './oneShotQuery';

afterEach(() => setAgentProviderAccessResolver(null));

async function asked(scenario: Scenario, more: Partial<OneShotQuestion> = {}) {
  const model = await scriptedModel(scenario);
  const options = {
    cwd: temporaryFolder(),
    env: agentEnvironment(model.url, temporaryFolder()),
    pathToClaudeCodeExecutable: claudeExecutable(),
    settingSources: [],
    ...more.options,
  };
  // `options` comes after `...more`, or the caller's partial options would replace the merged ones
  // and lose the environment and executable.
  return askClaudeOnce({ prompt: 'How many?', timeoutMs: 15_000, ...more, options });
}

test('Claude answers in words, or by a schema', async () => {
  const messages: unknown[] = [];
  expect(await asked(() => 'Four.', { onMessage: (message) => messages.push(message) })).toMatchObject({
    text: 'Four.',
  });
  expect(messages.length).toBeGreaterThan(2);

  const schema = { type: 'object', properties: { count: { type: 'number' } }, required: ['count'] };
  const outputFormat = { type: 'json_schema' as const, schema };
  // The first request gets the tool call with count 4; once a request carries the tool's answer,
  // plain text lets the agent finish.
  const byTool: Scenario = (request) =>
    answersToolCall(request) ? 'done' : [{ type: 'tool', name: 'StructuredOutput', input: { count: 4 } }];
  expect(await asked(byTool, { options: { outputFormat } })).toMatchObject({ structured: { count: 4 } });
});

const slow: Scenario = () => ({ delayMs: 9_000 });
const refusing: Scenario = () => ({ error: refusal });
const refusal = { status: 400, type: 'invalid_request_error', message: 'the limit is reached' };

// The first reason is "success" because it is the result's own subtype, which can say so even when
// the result is marked as an error.
test.each([
  ['the agent gives up', refusing, {}, /the limit is reached/, 'success'],
  ['it takes too long', slow, { timeoutMs: 600 }, /within 600 ms/, 'timeout'],
  ['the caller loses interest', () => 'x', { signal: AbortSignal.abort() }, /canceled/, 'canceled'],
] as const)('when %s, the failure says so', async (_, scenario, more, message, reason) => {
  await expect(asked(scenario, more)).rejects.toMatchObject({
    message: expect.stringMatching(message),
    reason,
  });
});

test('while Claude is switched off nothing is asked, and the refusal comes at once', () => {
  setAgentProviderAccessResolver(() => false);
  // The guard throws synchronously, so a rejected promise would fail this test.
  expect(() => askClaudeOnce({ prompt: 'x', options: {}, timeoutMs: 1 })).toThrow(
    'ERR_AGENT_PROVIDER_DISABLED[claude]',
  );
});
