/** The real agent, with a model behind it that always says the same. */
import { createServer } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { dirname, join, resolve } from 'node:path';

/** What the vendor's API streams for a short answer. */
const usage = { input_tokens: 10, output_tokens: 1 };
const ANSWER = [
  {
    type: 'message_start',
    message: { id: 'msg', type: 'message', role: 'assistant', model: 'm', content: [], usage },
  },
  { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
  { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'Done.' } },
  { type: 'content_block_stop', index: 0 },
  { type: 'message_delta', delta: { stop_reason: 'end_turn', stop_sequence: null }, usage },
  { type: 'message_stop' },
];

/** Answers the environment in which an agent speaks with it, and how to end it. */
export async function startModel(home: string): Promise<{ env: Record<string, string>; stop: () => void }> {
  const model = createServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    for (const event of ANSWER) response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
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
