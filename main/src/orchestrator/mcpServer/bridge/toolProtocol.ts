import type { Readable, Writable } from 'node:stream';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { errorMessage } from '../../../utils/errorMessage';
import { LineReader } from '../../../utils/lineReader';
import { toLine } from '../frames';

/** The newest first. They differ in nothing that a server of tools alone uses. */
const VERSIONS = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05', '2024-10-07'];

const METHOD_NOT_FOUND = -32601;
const INTERNAL_ERROR = -32603;

export interface ToolProtocolHandlers {
  /** Answers `{ tools }`. A failure is told to the agent in its own words. */
  list: () => Promise<unknown>;
  call: (name: string, args: Record<string, unknown>, signal: AbortSignal) => Promise<object>;
}

/**
 * The Model Context Protocol as far as a server with nothing but tools needs it. The protocol's own library takes longer
 * to load than Node itself, and no agent says its first word before it has its tools.
 */
export class ToolProtocol {
  /** The program that the agent runs in, by its own name; "" until it has said so. */
  clientName = '';
  private readonly open = new Map<unknown, AbortController>();

  constructor(
    private readonly output: Writable,
    private readonly handlers: ToolProtocolHandlers,
  ) {}

  listen(input: Readable): void {
    const lines = new LineReader();
    input.on('data', (chunk: Buffer) => {
      for (const line of lines.read(chunk)) void this.read(parsedJson(line));
    });
  }

  private async read(message: unknown): Promise<void> {
    if (!isRecord(message) || typeof message.method !== 'string') return;
    const { id, method } = message;
    const params = isRecord(message.params) ? message.params : {};
    if (id === undefined) {
      if (method === 'notifications/cancelled') this.open.get(params.requestId)?.abort();
      return;
    }
    const canceled = new AbortController();
    this.open.set(id, canceled);
    const answer = await this.answer(method, params, canceled.signal);
    this.open.delete(id);
    if (!canceled.signal.aborted) this.output.write(toLine({ jsonrpc: '2.0', id, ...answer }));
  }

  private async answer(method: string, params: Record<string, unknown>, signal: AbortSignal) {
    try {
      switch (method) {
        case 'initialize':
          return { result: this.greet(params) };
        case 'ping':
          return { result: {} };
        case 'tools/list':
          return { result: await this.handlers.list() };
        case 'tools/call': {
          const args = isRecord(params.arguments) ? params.arguments : {};
          return { result: await this.handlers.call(String(params.name), args, signal) };
        }
        default:
          return { error: { code: METHOD_NOT_FOUND, message: `There is no method "${method}" here.` } };
      }
    } catch (error) {
      return { error: { code: INTERNAL_ERROR, message: errorMessage(error) } };
    }
  }

  private greet({ protocolVersion, clientInfo }: Record<string, unknown>) {
    this.clientName = isRecord(clientInfo) && typeof clientInfo.name === 'string' ? clientInfo.name : '';
    const known = VERSIONS.find((version) => version === protocolVersion);
    return {
      protocolVersion: known ?? VERSIONS[0],
      capabilities: { tools: {} },
      serverInfo: { name: 'halvoran', version: '1' },
    };
  }
}
