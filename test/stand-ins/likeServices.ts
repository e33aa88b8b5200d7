import type { ServerOptions } from 'node:http';

/**
 * For the servers that play somebody's service. Node's own hang up after five quiet seconds, and a program that is busy
 * just then sends its next request into the closed connection.
 */
export const LIKE_SERVICES: ServerOptions = { keepAliveTimeout: 60_000 };
