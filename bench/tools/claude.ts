/** The real agent, with a model behind it that says what a measurement needs. */
import { createServer } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { dirname, join, resolve } from 'node:path';

const usage = { input_tokens: 10, output_tokens: 1 };

/** What the vendor's API streams around the pieces of an answer. */
const BEGINNING = [
  {
    type: 'message_start',
    message: { id: 'msg', type: 'message', role: 'assistant', model: 'm', content: [], usage },
  },
  { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
];
const END = [
  { type: 'content_block_stop', index: 0 },
  { type: 'message_delta', delta: { stop_reason: 'end_turn', stop_sequence: null }, usage },
  { type: 'message_stop' },
];

type Words = Iterable<string> | AsyncIterable<string>;

/** Answers the environment in which an agent speaks with it, and how to end it. */
export async function startModel(
  home: string,
  speak: () => Words = () => ['Done.'],
): Promise<{ env: Record<string, string>; stop: () => void }> {
  const model = createServer(async (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const send = (event: { type: string }) =>
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    BEGINNING.forEach(send);
    for await (const text of speak()) {
      if (response.destroyed) return;
      const type = 'content_block_delta';
      send({ type, index: 0, delta: { type: 'text_delta', text } } as { type: string });
    }
    END.forEach(send);
    response.end();
  });
  await new Promise<void>((listening) => model.listen(0, '127.0.0.1', listening));
  const { port } = model.address() as AddressInfo;
  const env = {
    PATH: process.env.PATH ?? '',
    HOME: home,
    ANTHROPIC_BASE_URL: `http://127.0.0.1:${port}`,
    ANTHROPIC_API_KEY: 'made-up-key-0123456789',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_AUTOUPDATER: '1',
  };
  const stop = () => {
    model.close();
    model.closeAllConnections();
  };
  return { env, stop };
}

/** The one that the tests drive. */
export function installedClaude(): string {
  const { resolve: find } = createRequire(resolve('test/agents/package.json'));
  const manifest = find(`@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}/package.json`);
  return join(dirname(manifest), process.platform === 'win32' ? 'claude.exe' : 'claude');
}
