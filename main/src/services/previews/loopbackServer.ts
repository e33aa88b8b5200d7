import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse, STATUS_CODES } from 'node:http';
import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';

export interface LoopbackPage {
  html: string;
  /** Only as a header does it hold from the first byte on, and nothing in the page can take its place. */
  contentSecurityPolicy: string;
}

export interface LoopbackServerDeps {
  /** Begins its lines in the log, which never hold the token. */
  name: string;
  /** The page of a path below the token, or null. Asked anew for every request. */
  findPage: (path: string) => Promise<LoopbackPage | null> | LoopbackPage | null;
  logger: LoggerLike;
}

export interface LoopbackServer {
  /** "http://127.0.0.1:PORT" */
  origin: string;
  /** What the address of every page begins with. Without its token a request learns nothing. */
  baseUrl: string;
  /** Cuts off whoever is still connected. */
  close(): Promise<void>;
}

const HEADERS = {
  'X-Content-Type-Options': 'nosniff',
  'Cache-Control': 'no-store',
  // Or the browser puts all ports of this computer into one process, which one endless loop would stop.
  'Origin-Agent-Cluster': '?1',
};

/** Serves pages to frames of the window, on an origin of their own. */
export async function openLoopbackServer(deps: LoopbackServerDeps): Promise<LoopbackServer> {
  const { name, logger } = deps;
  const token = randomBytes(16).toString('hex');
  const server = createServer((request, response) => {
    answer(deps, token, request, response).catch((error: unknown) => {
      logger.error(`[${name}] request failed`, { error: errorMessage(error) });
      if (response.headersSent) response.destroy();
      else sendStatus(response, 500);
    });
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', () => {
      server.off('error', reject);
      resolve();
    });
  });
  server.on('error', (error) =>
    logger.error(`[${name}] server error after listening`, { error: errorMessage(error) }),
  );
  const address = server.address();
  if (address === null || typeof address === 'string') {
    server.close();
    throw new Error(`${name} failed to bind a port`);
  }
  const origin = `http://127.0.0.1:${address.port}`;
  return {
    origin,
    baseUrl: `${origin}/${token}/`,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

async function answer(
  { findPage }: LoopbackServerDeps,
  token: string,
  { method, url = '' }: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (method !== 'GET' && method !== 'HEAD') return sendStatus(response, 405);
  const [path = ''] = url.split('?');
  const prefix = `/${token}/`;
  const page = path.startsWith(prefix) ? await findPage(path.slice(prefix.length)) : null;
  if (!page) return sendStatus(response, 404);
  response.writeHead(200, {
    ...HEADERS,
    'Content-Type': 'text/html; charset=utf-8',
    'Content-Security-Policy': page.contentSecurityPolicy,
  });
  response.end(method === 'HEAD' ? undefined : page.html);
}

function sendStatus(response: ServerResponse, status: 404 | 405 | 500): void {
  response.writeHead(status, { ...HEADERS, 'Content-Type': 'text/plain; charset=utf-8' });
  response.end(STATUS_CODES[status]);
}
