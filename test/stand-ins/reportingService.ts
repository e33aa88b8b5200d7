import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gunzipSync } from 'node:zlib';
import { onTestFinished } from 'vitest';

/** What the service does with the next requests: a status, silence, or a connection that breaks. */
export type ServiceMood = number | 'silent' | 'broken';

export interface ReceivedRequest {
  path: string;
  headers: Record<string, unknown>;
  body: string;
}

export interface ReportingService {
  origin: string;
  /** Where an error client sends to. */
  dsn: string;
  mood: ServiceMood;
  requests: ReceivedRequest[];
  /** The payloads of all items that arrived, by type: "event", "feedback", "attachment". */
  items(type: string): unknown[];
  /** Breaks the connections that are open. */
  hangUp(): void;
}

/** Takes error reports and usage events on this computer. Gone with the test. */
export async function reportingService(): Promise<ReportingService> {
  const requests: ReceivedRequest[] = [];
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    if (service.mood === 'broken') return void request.socket.destroy();
    const sent = Buffer.concat(chunks);
    const body = request.headers['content-encoding'] === 'gzip' ? gunzipSync(sent) : sent;
    requests.push({ path: request.url ?? '', headers: request.headers, body: body.toString() });
    if (service.mood !== 'silent') response.writeHead(service.mood).end('{}');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const service: ReportingService = {
    origin: `http://127.0.0.1:${port}`,
    dsn: `http://${'a'.repeat(32)}@127.0.0.1:${port}/1`,
    mood: 200,
    requests,
    items: (type) =>
      requests
        .flatMap(({ body }) => itemsOf(body))
        .flatMap((item) => (item.type === type ? [item.payload] : [])),
    hangUp: () => server.closeAllConnections(),
  };
  return service;
}

/** An envelope is a line of headers, then for each item a line of headers and its payload. */
function itemsOf(envelope: string): { type: string; payload: unknown }[] {
  const items: { type: string; payload: unknown }[] = [];
  let rest = Buffer.from(envelope.slice(envelope.indexOf('\n') + 1));
  while (rest.length > 0) {
    const headerEnd = rest.indexOf('\n');
    const { type, length } = JSON.parse(rest.toString('utf8', 0, headerEnd));
    const start = headerEnd + 1;
    const end = length === undefined ? endOfLine(rest, start) : start + length;
    const text = rest.toString('utf8', start, end);
    items.push({ type, payload: type === 'attachment' ? text : JSON.parse(text) });
    rest = rest.subarray(end + 1);
  }
  return items;
}

function endOfLine(bytes: Buffer, start: number): number {
  const end = bytes.indexOf('\n', start);
  return end < 0 ? bytes.length : end;
}
