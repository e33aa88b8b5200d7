/*
 * Runs the availability service against a local HTTP server in the vendor's place and checks how
 * each kind of answer changes a model's status. `modelsApi` points the environment at that server
 * and collects the requests it gets. `initialize` replaces the shared instance, so a test that
 * calls it starts with nothing known, and `isModelUsable` reads that same instance.
 */
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { recordingLogger } from '../../../test/builders';
import { isModelUnavailableError, isModelUsable, ModelAvailabilityService } from './modelAvailabilityService';

const FABLE = 'claude-fable-5-2';

/** The vendor's list of models, answering every question with one status, or with none at all. */
async function modelsApi(status: number | 'never') {
  const asked: { url?: string; headers: IncomingHttpHeaders }[] = [];
  const server = createServer(({ url, headers }, answer) => {
    asked.push({ url, headers });
    // Closes the connection without an answer, so that `fetch` rejects and the probe ends in its
    // catch branch.
    if (status === 'never') answer.destroy();
    else answer.writeHead(status).end('{}');
  });
  // Port 0 lets the system pick a free port, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  onTestFinished(() => void vi.unstubAllEnvs());
  // The service has to strip the slash at the end, or the path asked for would begin with two.
  vi.stubEnv('ANTHROPIC_BASE_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  vi.stubEnv('ANTHROPIC_API_KEY', '');
  vi.stubEnv('ANTHROPIC_AUTH_TOKEN', '');
  return asked;
}

test.each([
  [200, 'available', null],
  [404, 'unavailable', '404'],
  [403, 'unknown', null],
  ['never', 'unknown', null],
] as const)('after the answer %s a model is %s', async (answer, status, reason) => {
  const asked = await modelsApi(answer);
  vi.stubEnv('ANTHROPIC_AUTH_TOKEN', 'made-up');
  const service = ModelAvailabilityService.initialize({ logger: recordingLogger() });
  await service.refresh();
  expect(service.snapshot()[FABLE]).toMatchObject({ status, reason });
  expect(asked[0]).toMatchObject({
    url: `/v1/models/${FABLE}`,
    headers: { authorization: 'Bearer made-up', 'anthropic-version': '2023-06-01' },
  });
});

test('without a key nobody is asked', async () => {
  const asked = await modelsApi(404);
  await ModelAvailabilityService.initialize({ logger: recordingLogger() }).refresh();
  expect(asked).toEqual([]);
});

test('a withdrawn model is told of once and no longer used, whatever its context window', () => {
  const service = ModelAvailabilityService.initialize({ logger: recordingLogger() });
  const heard: string[] = [];
  service.on('changed', (snapshot) => void heard.push(snapshot[FABLE]!.status));
  expect(isModelUsable(FABLE)).toBe(true);
  // The second call replaces the reason but finds the same status, so it emits nothing. The third
  // names a model that is not guarded and returns before anything is stored.
  service.markUnavailable(FABLE, 'first');
  service.markUnavailable(FABLE, 'second');
  service.markUnavailable('claude-opus-4-8', 'not guarded');
  expect([isModelUsable(`${FABLE}[1m]`), isModelUsable('claude-opus-4-8')]).toEqual([false, true]);
  service.markAvailable(FABLE);
  expect(heard).toEqual(['unavailable', 'available']);
});

// A message needs both the word "model" and a sign that the model is gone. "4040" is no such sign,
// since the pattern takes 403 and 404 only as whole numbers.
test.each([
  ['model claude-fable-5-2 not found', true],
  ['404 not_found_error: model unavailable', true],
  ['invalid model id', true],
  ['You do not have access to model claude-fable-5-2', true],
  ['this model has been retired', true],
  ['Claude Code 2.1.24 does not support this model; version 2.1.51 or newer is required.', true],
  ['rate limit exceeded', false],
  ['tool execution failed: ENOENT', false],
  ['the model responded slowly', false],
  ['the model took 4040 ms', false],
])('"%s" blames the model: %s', (message, isBlaming) => {
  expect(isModelUnavailableError(message)).toBe(isBlaming);
});
