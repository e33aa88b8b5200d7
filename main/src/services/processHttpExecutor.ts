import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';

export interface UpdateAnswer {
  body: AsyncIterable<Uint8Array>;
  /** Null when the server does not say. */
  totalBytes: number | null;
}

/** Fetches what belongs to an update. A refusal of the server is an error with its `statusCode`. */
export interface UpdateTransport {
  get(url: string): Promise<UpdateAnswer>;
}

export class HttpStatusError extends Error {
  override name = 'HttpStatusError';

  constructor(
    readonly statusCode: number,
    url: string,
  ) {
    super(`The update server answered with status ${statusCode} for ${url}`);
  }
}

const MAX_REDIRECTS = 10;
const SILENCE_TIMEOUT_MS = 60_000;

/** On this process's own client, which no crash of another process can take away. Errors keep their `code`. */
export class ProcessHttpExecutor implements UpdateTransport {
  async get(url: string, redirectsLeft = MAX_REDIRECTS): Promise<UpdateAnswer> {
    requireSafeAddress(url);
    const answer = await request(url);
    const { statusCode = 0, headers } = answer;
    if (statusCode >= 300 && statusCode < 400 && headers.location) {
      answer.resume(); // frees the connection
      if (redirectsLeft === 0) throw new Error(`The update server redirects without end: ${url}`);
      return this.get(new URL(headers.location, url).href, redirectsLeft - 1);
    }
    if (statusCode !== 200) {
      answer.resume();
      throw new HttpStatusError(statusCode, url);
    }
    return { body: answer, totalBytes: Number(headers['content-length']) || null };
  }
}

/** An update runs with all rights of the user, so nobody on the way may exchange it. */
export function requireSafeAddress(url: string): void {
  const { protocol, hostname } = new URL(url);
  const isLocal = ['127.0.0.1', 'localhost', '[::1]'].includes(hostname);
  if (protocol === 'https:' || (protocol === 'http:' && isLocal)) return;
  throw new Error(`Updates do not come over an unprotected connection: ${url}`);
}

function request(url: string): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const client = url.startsWith('https:') ? https : http;
    const sent = client.get(url, { timeout: SILENCE_TIMEOUT_MS }, resolve);
    sent.on('timeout', () =>
      sent.destroy(Object.assign(new Error('The update server went silent.'), { code: 'ETIMEDOUT' })),
    );
    sent.on('error', reject);
  });
}

/** What another way to the net can mend: a proxy or a certificate that only the system knows of. */
const FALLBACK_ERROR_CODES: readonly string[] = [
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'CERT_UNTRUSTED',
  'ECONNREFUSED',
  'ECONNRESET',
  'ETIMEDOUT',
  'ENOTFOUND',
  'EHOSTUNREACH',
  'ENETUNREACH',
];

/** A failure with a status did reach the server, so it is none of these. */
export function isProxyOrCertTransportFailure(error: unknown): boolean {
  if (!(error instanceof Error) || ('statusCode' in error && typeof error.statusCode === 'number'))
    return false;
  return 'code' in error && typeof error.code === 'string' && FALLBACK_ERROR_CODES.includes(error.code);
}
