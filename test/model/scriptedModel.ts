/*
 * Runs an HTTP server on the loopback interface that answers as a language model would, in the
 * Messages or the Responses format depending on the path. A request is parsed, recorded and handed
 * to the scenario, whose answer is brought into one shape and then refused or played as events.
 * Its place in the list of requests numbers the ids in the answer. The server lives as long as the
 * test that started it, so it must be started inside a test.
 */
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import { LIKE_SERVICES } from '../stand-ins/likeServices';

export type ScriptedBlock =
  /** One that breaks off is followed by nothing, as when the model hangs. */
  | { type: 'text'; text: string; breaksOff?: boolean }
  | { type: 'tool'; id?: string; name: string; namespace?: string; input: Record<string, unknown> };

export interface ScriptedAnswer {
  /**
   * Without blocks the agent gets a complete turn that has no content.
   */
  blocks?: ScriptedBlock[];
  /** Waits this long before the first byte, or between the blocks of a streamed answer. */
  delayMs?: number;
  /**
   * What is left out counts as 10 tokens in, none from the cache, and 5 out for Messages or 3 out
   * for Responses.
   */
  usage?: { input?: number; output?: number; cacheRead?: number };
  /** Refuses instead, as the vendor's API does: 429 with "rate_limit_error" and so on. */
  error?: { status: number; type: string; message: string; headers?: Record<string, string> };
}

/** The parts of a request that scenarios look at. Everything else is there too. */
export interface ModelRequest {
  path: string;
  body: {
    model?: string;
    stream?: boolean;
    system?: unknown;
    messages?: { role: string; content: unknown }[];
    input?: unknown;
    tools?: { name?: string }[];
    [field: string]: unknown;
  };
}

export type Scenario = (
  request: ModelRequest,
) => ScriptedAnswer | ScriptedBlock[] | string | Promise<ScriptedAnswer | ScriptedBlock[] | string>;

export interface ScriptedModel {
  url: string;
  /** Every request so far, for tests that look at what an agent was given. */
  requests: ModelRequest[];
}

/**
 * Plays the model's side of the vendors' APIs on this machine, so that the real agents do whole turns
 * offline. The scenario answers each request with a text, with blocks, or with a fault.
 */
export async function scriptedModel(scenario: Scenario): Promise<ScriptedModel> {
  const requests: ModelRequest[] = [];
  const server = createServer(LIKE_SERVICES, async (incoming, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of incoming) chunks.push(chunk as Buffer);
    const text = Buffer.concat(chunks).toString();
    // The query is cut off, so "/v1/messages?beta=true" still matches the exact comparison below.
    const request: ModelRequest = {
      path: (incoming.url ?? '/').split('?')[0] ?? '/',
      body: text ? JSON.parse(text) : {},
    };
    // Responses are recognized by the end of the path, whatever base comes before it; Messages
    // need the whole path.
    const play = request.path.endsWith('/responses')
      ? playResponses
      : request.path === '/v1/messages'
        ? playMessages
        : undefined;
    // Side requests end here: they are neither recorded nor shown to the scenario, so they can't
    // disturb a test that counts the model's turns.
    if (!play) {
      const account = request.path.endsWith('/accounts/check') ? CHATGPT_ACCOUNTS : undefined;
      response.writeHead(account ? 200 : 404, { 'content-type': 'application/json' });
      response.end(JSON.stringify(account ?? {}));
      return;
    }
    // Recorded before the scenario runs, so a test can already see a request while its scenario
    // still holds the answer back.
    requests.push(request);
    const said = await scenario(request);
    const answer: ScriptedAnswer =
      typeof said === 'string'
        ? { blocks: [{ type: 'text', text: said }] }
        : Array.isArray(said)
          ? { blocks: said }
          : said;
    // This comes on top of the waits between streamed blocks: three blocks with a delay of 100
    // take about 300 ms, 100 before each.
    if (answer.delayMs) await wait(answer.delayMs);
    // An error wins over blocks that were given along with it.
    if (answer.error) refuse(response, answer.error);
    else await play(response, request, answer, requests.length);
  });
  // Port 0 lets the system pick a free one, so test files can run side by side. The address is
  // known only once the server listens, hence the wait.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // An answer that broke off never ends its response, and close alone would leave that connection
  // open.
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests };
}

/** What Codex asks about the account of whoever is signed in. */
const CHATGPT_ACCOUNTS = {
  accounts: [
    {
      id: 'made-up-account',
      workspace_backend_origin: 'https://127.0.0.1:9',
      account_routing_override: 'NO_CONSTRAINT',
    },
  ],
};

/** True when the last thing the agent sent is the result of a tool call. */
export function answersToolCall({ body }: ModelRequest): boolean {
  // Messages requests keep the conversation in `messages`, Responses requests in `input`, which
  // may also be a plain string and then holds no tool result. The search runs over the serialized
  // JSON, where quotes inside a text are escaped, so a text that merely mentions "tool_result" in
  // quotes doesn't match.
  const last = body.messages?.at(-1) ?? (Array.isArray(body.input) ? body.input.at(-1) : undefined);
  return /"tool_result"|"function_call_output"/.test(JSON.stringify(last ?? ''));
}

/** True when the agent must answer by a schema, as the supervisor of a run does. */
export function wantsStructure({ body }: ModelRequest): boolean {
  return body.tools?.some(({ name }) => name === 'StructuredOutput') ?? false;
}

function refuse(response: ServerResponse, error: NonNullable<ScriptedAnswer['error']>): void {
  // The given headers come last, so a test can add one such as retry-after or replace the content
  // type.
  response.writeHead(error.status, { 'content-type': 'application/json', ...error.headers });
  response.end(JSON.stringify({ type: 'error', error: { type: error.type, message: error.message } }));
}

/**
 * Returns the function that writes one event. The type stands both in the event line and in the
 * data, and the blank line at the end is what completes an event for the reader.
 */
function eventStream(response: ServerResponse) {
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  return (type: string, fields: object) =>
    void response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`);
}

async function playMessages(
  response: ServerResponse,
  request: ModelRequest,
  { blocks = [], delayMs = 0, usage = {} }: ScriptedAnswer,
  number: number,
): Promise<void> {
  // A single tool block is enough for "tool_use", which tells the agent to run the tool and come
  // back with the result.
  const stop_reason = blocks.some((block) => block.type === 'tool') ? 'tool_use' : 'end_turn';
  // Ids that the scenario leaves out are made from the request's number and the block's index: the
  // second block of the third request becomes "toolu_3_1". They stay distinct over a conversation,
  // so results can be matched to their calls.
  const content = blocks.map((block, index) =>
    block.type === 'tool'
      ? {
          type: 'tool_use' as const,
          id: block.id ?? `toolu_${number}_${index}`,
          name: block.name,
          input: block.input,
        }
      : block,
  );
  const message = { id: `msg_${number}`, type: 'message', role: 'assistant', model: request.body.model };
  const tokens = {
    input_tokens: usage.input ?? 10,
    cache_read_input_tokens: usage.cacheRead ?? 0,
    cache_creation_input_tokens: 0,
    output_tokens: usage.output ?? 5,
  };
  // An agent that didn't ask for a stream gets everything in one piece, without waits between the
  // blocks.
  if (!request.body.stream) {
    response.writeHead(200, { 'content-type': 'application/json' });
    response.end(JSON.stringify({ ...message, content, stop_reason, usage: tokens }));
    return;
  }
  const send = eventStream(response);
  // The opening event carries an empty message and a provisional output count of 1; the real count
  // follows in message_delta.
  send('message_start', {
    message: { ...message, content: [], stop_reason: null, usage: { ...tokens, output_tokens: 1 } },
  });
  for (const [index, block] of content.entries()) {
    // The first block doesn't wait, because the request handler has already done so.
    if (index > 0 && delayMs) await wait(delayMs);
    if (block.type === 'text') {
      send('content_block_start', { index, content_block: { type: 'text', text: '' } });
      send('content_block_delta', { index, delta: { type: 'text_delta', text: block.text } });
      if ('breaksOff' in block) return;
    } else {
      // A tool's input starts out empty and follows as a piece of JSON text, so { command: 'ls' }
      // travels as the string '{"command":"ls"}'.
      send('content_block_start', { index, content_block: { ...block, input: {} } });
      const partial_json = JSON.stringify('input' in block ? block.input : {});
      send('content_block_delta', { index, delta: { type: 'input_json_delta', partial_json } });
    }
    send('content_block_stop', { index });
  }
  // The stop reason comes only after the last block, so an answer that breaks off never gets one.
  send('message_delta', {
    delta: { stop_reason, stop_sequence: null },
    usage: { output_tokens: tokens.output_tokens },
  });
  send('message_stop', {});
  response.end();
}

async function playResponses(
  response: ServerResponse,
  _request: ModelRequest,
  { blocks = [], delayMs = 0, usage = {} }: ScriptedAnswer,
  number: number,
): Promise<void> {
  // Streams in every case; the request's own `stream` field isn't looked at.
  const send = eventStream(response);
  const id = `resp_${number}`;
  send('response.created', { response: { id } });
  for (const [output_index, block] of blocks.entries()) {
    if (output_index > 0 && delayMs) await wait(delayMs);
    // A function call has two ids: `id` names the item in this stream, `call_id` is the one that
    // the agent's result refers to.
    const item =
      block.type === 'text'
        ? {
            type: 'message',
            id: `m_${number}_${output_index}`,
            role: 'assistant',
            content: [{ type: 'output_text', text: block.text }],
          }
        : {
            type: 'function_call',
            id: `f_${number}_${output_index}`,
            call_id: block.id ?? `call_${number}_${output_index}`,
            name: block.name,
            ...(block.namespace ? { namespace: block.namespace } : {}),
            arguments: JSON.stringify(block.input),
          };
    // A message is still empty then.
    const begun = block.type === 'text' ? { ...item, content: [] } : item;
    send('response.output_item.added', { output_index, item: begun });
    if (block.type === 'text') {
      send('response.output_text.delta', { output_index, item_id: item.id, delta: block.text });
      // Neither the item nor the response is completed or ended, so the agent waits on an open
      // connection.
      if (block.breaksOff) return;
    }
    send('response.output_item.done', { output_index, item });
  }
  const input_tokens = usage.input ?? 10;
  const output_tokens = usage.output ?? 3;
  // Cached tokens are a part of the input and aren't added again: 10 in, 4 of them cached, and 3
  // out make a total of 13.
  send('response.completed', {
    response: {
      id,
      usage: {
        input_tokens,
        input_tokens_details: { cached_tokens: usage.cacheRead ?? 0 },
        output_tokens,
        output_tokens_details: { reasoning_tokens: 0 },
        total_tokens: input_tokens + output_tokens,
      },
    },
  });
  response.end();
}
