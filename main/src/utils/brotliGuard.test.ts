/*
 * Checks the guard from its plain functions up to real requests. A local server sends back the
 * accept-encoding it received, as JSON in the coding its URL selects, so one exchange shows both
 * what was asked for and whether the answer got through. Installing changes the dispatcher of the
 * whole process and is remembered, so the version that needs no guard has to be tried first. The
 * last test drives the interceptor directly, with made-up handlers.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { brotliCompressSync, gzipSync } from 'node:zlib';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  BrotliRefusedError,
  declaresBrotli,
  installBrotliFetchGuard,
  isBrotliVulnerableRuntime,
  rewriteAcceptEncoding,
  stripBrotli,
  withoutBrotli,
} from './brotliGuard';

// The patch decides only at an equal minor: 22.23.3 is affected, 22.24.0 is not. Majors without a
// mended release, 20 and 23, stay affected, and so does a version that cannot be read.
test.each([
  ['22.15.1', true],
  ['22.23.3', true],
  ['22.23.4', false],
  ['22.24.0', false],
  ['24.22.0', true],
  ['24.22.1', false],
  ['26.12.0', true],
  ['26.12.1', false],
  ['20.20.2', true],
  ['23.11.0', true],
  ['27.0.0', false],
  ['garbage', true],
])('Node %s decodes brotli wrongly: %s', (version, isAffected) => {
  expect(isBrotliVulnerableRuntime(version)).toBe(isAffected);
});

test('only the coding "br" counts as brotli', () => {
  expect(['br', 'gzip, br', ['gzip', 'BR']].map(declaresBrotli)).toEqual([true, true, true]);
  expect(['gzip', 'brotli-ish', undefined].map(declaresBrotli)).toEqual([false, false, false]);
  // Taking "br" out of the third value leaves nothing, so the default pair is put in.
  expect(['gzip, deflate, br', 'br;q=1.0, gzip;q=0.8', 'br'].map(stripBrotli)).toEqual([
    'gzip, deflate',
    'gzip;q=0.8',
    'gzip, deflate',
  ]);
});

test('headers are rewritten in a copy, whichever form they have', () => {
  const list = ['Accept', 'br', 'Accept-Encoding', 'br, gzip'];
  expect(rewriteAcceptEncoding(list)).toEqual(['Accept', 'br', 'Accept-Encoding', 'gzip']);
  expect(list[3]).toBe('br, gzip');
  const record = { 'accept-encoding': 'br', accept: 'br' };
  expect(rewriteAcceptEncoding(record)).toEqual({ 'accept-encoding': 'gzip, deflate', accept: 'br' });
  expect(rewriteAcceptEncoding(null)).toBeNull();
});

test('requests stop asking for brotli, and a brotli answer fails', async () => {
  const server = createServer((request, response) => {
    const text = JSON.stringify(request.headers['accept-encoding']);
    const isBrotli = request.url === '/brotli';
    response.setHeader('content-encoding', isBrotli ? 'br' : 'gzip');
    response.end(isBrotli ? brotliCompressSync(text) : gzipSync(text));
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void server.close());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  expect(await installBrotliFetchGuard('24.22.1')).toBe(false);
  // `ok` reflects the status alone, so this holds even where Node decodes brotli wrongly.
  expect((await fetch(`${origin}/brotli`)).ok).toBe(true);

  expect(await installBrotliFetchGuard('20.20.2')).toBe(true);
  const headers = { 'accept-encoding': 'br, gzip' };
  expect(await (await fetch(origin, { headers })).json()).toBe('gzip');
  // `fetch` rejects with an error of its own and carries the guard's as `cause`.
  const refused = await fetch(`${origin}/brotli`).catch((error: Error) => error.cause);
  expect(refused).toBeInstanceOf(BrotliRefusedError);
  expect(String(refused)).toContain(origin);
});

test('newer releases hand over the response in another form, and an unknown form is left alone', () => {
  // Reading a private field throws when `this` is a proxy, so this handler works only if its
  // methods run on the handler itself.
  class Handler {
    #seen: number[] = [];
    onResponseStart(_: unknown, status: number) {
      this.#seen.push(status);
    }
    seen = () => this.#seen;
  }
  const handler = new Handler();
  const abort = vi.fn();
  const request = { origin: 'https://example.com', headers: { 'accept-encoding': 'br, gzip' } };
  const sent = vi.fn();
  withoutBrotli((options, guarded) => {
    sent(options.headers);
    guarded.onResponseStart?.({ abort }, 200, { 'content-encoding': 'gzip' });
    guarded.onResponseStart?.({ abort }, 201, { 'content-encoding': 'br' });
    return true;
  })(request, handler);
  expect(handler.seen()).toEqual([200]);
  expect(abort).toHaveBeenCalledExactlyOnceWith(expect.any(BrotliRefusedError));

  // An empty handler has neither form, so the request goes out with its headers untouched, br
  // included.
  withoutBrotli((options) => !sent(options.headers))(request, {});
  expect(sent.mock.calls).toEqual([[{ 'accept-encoding': 'gzip' }], [request.headers]]);
});
