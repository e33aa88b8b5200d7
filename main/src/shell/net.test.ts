/*
 * Runs a BrowserNet against small HTTP servers on the loopback address and checks whole answers,
 * named failures and aborts. The tests share one BrowserNet, which starts its browser with the
 * first request and closes after the last test. Each test brings its own servers, which end with
 * it.
 */
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { ShellHttpExecutor } from '../services/updates';
import { BrowserNet } from './net';

const net = new BrowserNet(process.env.HALVORAN_DIR as string);
afterAll(() => net.close());

/**
 * Port 0 lets the system pick a free port, known only once the server listens. Some answers here
 * never end, so their connections are cut for the server to close.
 */
async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('a request arrives as it was meant, and its answer comes back whole', async () => {
  // Each letter takes two bytes, all above 127, so a slip in the base64 transfer between page and
  // program would show.
  const large = Buffer.alloc(1_000_000, 'äöü');
  const origin = await serve(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    response.setHeader(
      'x-got',
      `${request.method} ${request.headers.authorization} ${Buffer.concat(chunks)}`,
    );
    response.writeHead(201).end(large);
  });
  const options = { method: 'POST', headers: { authorization: 'Bearer abc' }, body: '{"a":1}' };
  for (const fetch of [net.fetch, net.fetchOnFreshSession]) {
    // Taken off the object, the methods need `net` handed back as `this`.
    const response = await fetch.call(net, `${origin}/devices`, options);
    expect(response.status).toBe(201);
    expect(response.headers.get('x-got')).toBe('POST Bearer abc {"a":1}');
    expect(Buffer.from(await response.arrayBuffer()).equals(large)).toBe(true);
  }
});

test('what goes wrong has a name', async () => {
  await expect(net.fetch('http://127.0.0.1:1/')).rejects.toThrow('net::ERR_');
  const moved = await serve((_, response) => response.writeHead(302, { location: '/elsewhere' }).end());
  await expect(net.fetch(moved, { redirect: 'error' })).rejects.toThrow('net::ERR_');
  // The redirect leads to the same server under another host name, so only the answer's final
  // address shows the move.
  const astray = await serve((request, response) => {
    const location = `http://elsewhere.localhost:${request.socket.localPort}/new`;
    response.writeHead(request.url === '/' ? 302 : 200, { location }).end();
  });
  await expect(new ShellHttpExecutor(net).get(astray)).rejects.toThrow(
    'unprotected connection: http://elsewhere',
  );
  const large = await serve((_, response) => response.end('x'.repeat(2000)));
  // The head arrives normally; the limit counts while the body is read, so `text()` fails.
  const answer = await net.fetch(large, { maxBytes: 1000 });
  await expect(answer.text()).rejects.toThrow('larger than 1000 bytes');
});

test('an aborted request ends, before and within its answer', async () => {
  // Without `/begins` not even a head is sent, so `fetch` itself stays pending.
  const origin = await serve((request, response) => {
    if (request.url === '/begins') response.write('one');
  });
  const before = new AbortController();
  const silent = net.fetch(origin, { signal: before.signal });
  setTimeout(() => before.abort(new Error('enough')), 50);
  await expect(silent).rejects.toThrow('enough');

  const within = new AbortController();
  const answer = await net.fetch(`${origin}/begins`, { signal: within.signal });
  const text = answer.text();
  setTimeout(() => within.abort(new Error('enough')), 50);
  await expect(text).rejects.toThrow('enough');
});
