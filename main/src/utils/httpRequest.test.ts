/*
 * Runs requests against small local servers that misbehave in one chosen way, and checks which
 * answer or failure code comes back. A test starts its server, whose address goes into `ask`, and
 * the server is torn down when that test finishes. The limit of 100 bytes and the five seconds
 * hold unless a test overrides them.
 */
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { type FetchLike, type HttpRequest, httpRequest } from './httpRequest';

async function server(listener: RequestListener): Promise<string> {
  const http = createServer(listener);
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    // Some tests leave a response open; closing the server alone would wait for it.
    http.closeAllConnections();
    http.close();
  });
  return `http://127.0.0.1:${(http.address() as AddressInfo).port}/`;
}

const ask = (url: string, more: Partial<HttpRequest> = {}) =>
  httpRequest(fetch, { url, timeoutMs: 5_000, maxBytes: 100, ...more });

test('sends JSON and answers whatever the server says', async () => {
  const url = await server(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    response.writeHead(503, { 'Retry-After': '30' });
    response.end(`${request.method} ${request.headers['content-type']} ${Buffer.concat(chunks)}`);
  });
  const answer = await ask(url, { method: 'POST', body: { title: 'Crème' } });
  expect(answer).toMatchObject({
    status: 503,
    text: 'POST application/json {"title":"Crème"}',
    retryAfterMs: 30_000,
  });
});

test('reads a wait that is given as a date', async () => {
  // The date drops its milliseconds and time passes meanwhile, so the wait comes out somewhat
  // below 90,000.
  const at = new Date(Date.now() + 90_000).toUTCString();
  const url = await server((_, response) => response.writeHead(429, { 'Retry-After': at }).end());
  const { retryAfterMs } = await ask(url);
  expect(retryAfterMs).toBeGreaterThan(80_000);
  expect(retryAfterMs).toBeLessThanOrEqual(90_000);
});

test('never takes credentials along to another address', async () => {
  // Stays empty unless the second server is reached, which a status alone would not reveal.
  const asked: string[] = [];
  const other = await server((_, response) => response.end(String(asked.push('other'))));
  const url = await server((_, response) => response.writeHead(302, { Location: other }).end());
  await expect(ask(url)).rejects.toMatchObject({ code: 'network' });
  const answer = await ask(url, { redirect: 'manual' });
  expect([answer.status, answer.headers.get('location')]).toEqual([302, other]);
  expect(asked).toEqual([]);
});

test.each([
  ['announces', { 'Content-Length': '5000' }],
  ['sends without saying so', {}],
])('refuses an answer whose size the server %s', async (_, headers) => {
  // The headers are fixed before `end` knows the size, so without a length the body goes out in
  // chunks and is refused while its bytes are counted.
  const url = await server((_request, response) => response.writeHead(200, headers).end('x'.repeat(5000)));
  await expect(ask(url)).rejects.toMatchObject({ code: 'response_too_large', status: 200 });
});

test('ends a request that hangs, whether it is the answer or its body', async () => {
  const silent = await server(() => {});
  await expect(ask(silent, { timeoutMs: 20 })).rejects.toMatchObject({
    code: 'timeout',
    message: 'timed out after 20ms',
  });
  // Here the headers arrive and `fetch` resolves, so the same deadline must also cover the reading
  // of the body.
  const halfway = await server((_, response) => response.writeHead(200).write('{'));
  await expect(ask(halfway, { timeoutMs: 50 })).rejects.toMatchObject({ code: 'timeout' });
});

test('ends when the caller gives up, even on a network that ignores it', async () => {
  // It neither settles nor looks at the signal, so only the race against the abort can end the
  // request.
  const deaf: FetchLike = () => new Promise(() => {});
  const caller = new AbortController();
  const asked = httpRequest(deaf, { url: 'http://x', timeoutMs: 5_000, maxBytes: 1, signal: caller.signal });
  caller.abort();
  await expect(asked).rejects.toMatchObject({ code: 'aborted' });
});

test('says why nobody answered', async () => {
  // `fetch` itself may refuse port 1 before connecting; either way the reason lies in the error's
  // cause.
  await expect(ask('http://127.0.0.1:1/')).rejects.toThrow(/bad port|ECONNREFUSED/);
});

test('does not repeat a secret that cannot be sent', async () => {
  const headers = { Authorization: 'lin_api_secret\nmore' };
  const failure = await ask('http://127.0.0.1/', { headers }).catch((error: Error) => error);
  expect(failure).toMatchObject({ message: 'the header Authorization holds characters that cannot be sent' });
  // A cause would carry the platform's message, which quotes the value.
  expect(failure).not.toHaveProperty('cause');
});
