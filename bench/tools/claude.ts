/** The real agent, with a model behind it that says what a measurement needs. */
import { createServer } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { dirname, join, resolve } from 'node:path';
import { text as readText } from 'node:stream/consumers';

const usage = { input_tokens: 10, output_tokens: 1 };

/** What the vendor's API streams before the pieces of an answer. */
const beginning = (id: string) => [
  {
    type: 'message_start',
    message: { id, type: 'message', role: 'assistant', model: 'm', content: [], usage },
  },
  { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
];

/** It calls a tool after what it has said, and says nothing more until it has the result. */
export interface ToolCall {
  name: string;
  input: object;
}

type Words = Iterable<string | ToolCall> | AsyncIterable<string | ToolCall>;

/** Answers the environment in which an agent speaks with it, and how to end it. */
export async function startModel(
  home: string,
  speak: (request: string) => Words = () => ['Done.'],
): Promise<{ env: Record<string, string>; stop: () => void }> {
  let answers = 0;
  const model = createServer(async (request, response) => {
    const id = `msg_${++answers}`;
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const send = (event: { type: string; [field: string]: unknown }) =>
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    beginning(id).forEach(send);
    let index = 0;
    for await (const piece of speak(await readText(request))) {
      if (response.destroyed) return;
      if (typeof piece === 'string') {
        send({ type: 'content_block_delta', index, delta: { type: 'text_delta', text: piece } });
        continue;
      }
      send({ type: 'content_block_stop', index: index++ });
      const content_block = { type: 'tool_use', id: `tool_${answers}`, name: piece.name, input: {} };
      send({ type: 'content_block_start', index, content_block });
      const delta = { type: 'input_json_delta', partial_json: JSON.stringify(piece.input) };
      send({ type: 'content_block_delta', index, delta });
      break;
    }
    send({ type: 'content_block_stop', index });
    const stop_reason = index === 0 ? 'end_turn' : 'tool_use';
    send({ type: 'message_delta', delta: { stop_reason, stop_sequence: null }, usage });
    send({ type: 'message_stop' });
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
