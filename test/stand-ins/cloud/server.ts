/*
 * Runs the sync, account and relay rules behind one HTTP server on 127.0.0.1. Each request is read
 * whole, written to calls and shown to the fault, which may answer in place of the routes, delay
 * them or have the connection cut afterwards. Otherwise the routes are asked in order until one
 * replies, and a thrown refusal becomes an error reply. The rules share their objects with the
 * caller through the returned LoopbackCloud, so a test can look at them and change them directly.
 */
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { LIKE_SERVICES } from '../likeServices';
import { Accounts, accountRoutes } from './accounts';
import { Doorbells } from './doorbells';
import { CloudRefusal } from './refusal';
import { agentRoutes, relayRoutes } from './relayRoutes';
import { RelayRules } from './relayRules';
import { syncRoutes } from './syncRoutes';
import { SyncRules } from './syncRules';

export interface CloudCall {
  method: string;
  /** Still encoded, so that a "/" in an id is none of the path's. */
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  /**
   * The parsed JSON, or an empty string if nothing was sent.
   */
  body: unknown;
}

export interface CloudReply {
  status?: number;
  headers?: Record<string, string>;
  /** Sent as JSON, a text as a page. */
  body?: unknown;
}

/** Undefined for a request that is somebody else's. A refusal is thrown. */
export type Route = (call: CloudCall) => CloudReply | undefined | Promise<CloudReply | undefined>;

/** Answers "silence" once the service has done its work; a reply instead of doing it; a promise to hold it back. */
export type Fault = (call: CloudCall) => 'drop-answer' | CloudReply | Promise<void> | undefined;

export interface LoopbackCloud {
  origin: string;
  accounts: Accounts;
  sync: SyncRules;
  relay: RelayRules;
  doorbells: Doorbells;
  /** Asked about every request, until it is taken back. */
  fault: Fault | null;
  /**
   * In the order in which their bodies were complete, with those that a fault answered.
   */
  calls: CloudCall[];
  close(): void;
}

/** The maker's cloud, played on this computer: sign-in, sync and relay on one origin, told apart by path. */
export async function startCloud({
  port = 0,
  now = Date.now,
  routes = [] as Route[],
} = {}): Promise<LoopbackCloud> {
  const sync = new SyncRules(now);
  // The callback names doorbells before its declaration. That works because it is looked up when
  // the callback runs, so Accounts must not call it while being constructed.
  const accounts = new Accounts((device) => {
    sync.freeClaimsOf(device.deviceId);
    doorbells.end(device);
  });
  const doorbells = new Doorbells(accounts);
  const relay = new RelayRules((connection) => doorbells.ring(connection), now);
  // The order matters. Routes of the caller come first and can answer without the protocol header,
  // while everything after requireProtocol can rely on it for paths under /v1/. The origin is
  // passed as a function because the port is not known yet.
  const all = [
    ...routes,
    requireProtocol,
    accountRoutes(accounts),
    syncRoutes(sync, accounts),
    relayRoutes(relay, accounts, () => cloud.origin),
    agentRoutes(relay),
  ];
  const server = createServer(LIKE_SERVICES, async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const text = Buffer.concat(chunks).toString();
    const [path = '', query] = (request.url ?? '').split('?');
    const { method = 'GET', headers } = request;
    const call = { method, path, query: new URLSearchParams(query), headers, body: text && JSON.parse(text) };
    cloud.calls.push(call);
    const fault = cloud.fault?.(call);
    // A promise only delays: it resolves to undefined, and then the routes answer as usual.
    const planned = fault instanceof Promise ? await fault : fault;
    const reply = typeof planned === 'object' ? planned : await answer(all, call);
    // This comes after the routes have run, so their changes remain and the client cannot tell
    // whether its request counted.
    if (planned === 'drop-answer') return void request.socket.destroy();
    const isPage = typeof reply.body === 'string';
    response.writeHead(reply.status ?? 200, {
      'Content-Type': isPage ? 'text/html; charset=utf-8' : 'application/json',
      ...reply.headers,
    });
    // A text goes out as it is and an undefined body as nothing. Everything else is turned into
    // JSON.
    response.end(isPage || reply.body === undefined ? reply.body : JSON.stringify(reply.body));
  });
  doorbells.listen(server);
  // Port 0 lets the system choose a free one, so the address can be read only after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));
  const cloud: LoopbackCloud = {
    ...{ accounts, sync, relay, doorbells, fault: null, calls: [] },
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      doorbells.close();
      // Connections kept alive would otherwise hold the server open for as long as their timeout.
      server.closeAllConnections();
      server.close();
    },
  };
  return cloud;
}

/**
 * Returns undefined to let a request through to the next route, and throws to stop it.
 */
const requireProtocol: Route = ({ path, headers }) => {
  if (!path.startsWith('/v1/')) return undefined;
  const version = headers['halvoran-sync-protocol'];
  if (version === undefined) throw new CloudRefusal(400, 'protocol_missing');
  if (version !== '1') throw new CloudRefusal(426, 'protocol_unknown');
  return undefined;
};

/**
 * The first route with a reply wins, and none at all means 404. Errors other than a refusal become
 * a 500 with their text, so a failing rule shows up in the client's answer.
 */
async function answer(routes: readonly Route[], call: CloudCall): Promise<CloudReply> {
  try {
    for (const route of routes) {
      const reply = await route(call);
      if (reply) return reply;
    }
    throw new CloudRefusal(404, 'not_found');
  } catch (error) {
    if (!(error instanceof CloudRefusal))
      return { status: 500, body: { error: 'internal', text: String(error) } };
    const { status, code, details, retryAfterSeconds } = error;
    const headers: Record<string, string> = retryAfterSeconds
      ? { 'Retry-After': String(retryAfterSeconds) }
      : {};
    return { status, headers, body: { error: code, details } };
  }
}
