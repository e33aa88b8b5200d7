/*
 * Runs a short-lived HTTP server on this machine that waits for one valid callback from the
 * browser. A valid code, the timeout and `close` all settle the same promise, and the first of
 * them wins. The caller has to call `close` even after a code has arrived, since settling alone
 * doesn't stop the server.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { LOGIN_CODE_RE } from '../../../../shared/types/cloudAccount';
import { timingSafeEqualStr } from './pkce';

export type CallbackOutcome = { code: string } | { ended: 'cancelled' | 'expired' };

export interface LoopbackCallback {
  port: number;
  /** Settles once. Never rejects. */
  outcome: Promise<CallbackOutcome>;
  /** Stops listening and ends the wait. */
  close(): void;
}

/** Waits for the browser to come back from the cloud's sign-in page with a code. */
export async function startLoopbackCallbackServer({
  state,
  timeoutMs,
}: {
  state: string;
  timeoutMs: number;
}): Promise<LoopbackCallback> {
  let settle!: (outcome: CallbackOutcome) => void;
  const outcome = new Promise<CallbackOutcome>((resolve) => {
    settle = resolve;
  });
  const server = createServer((request, response) => {
    // Null for a wrong method, path, state or code form, which leads to the 400 page and leaves
    // the promise open.
    const code = codeIn(request.method, request.url ?? '', state);
    // Any page can call this port, so a wrong call leaves the sign-in waiting.
    const [status, text] = code
      ? [200, 'This computer is signed in. You can close this page and go back to Halvoran.']
      : [400, 'This is no answer to a sign-in that is under way.'];
    response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' });
    // Settles only once the page has been handed over, because the waiting side closes the server
    // as soon as it has the code.
    response.end(`<!doctype html><title>Halvoran</title><p>${text}</p>`, () => code && settle({ code }));
  });
  // `unref` keeps this timer from holding the process open by itself.
  const expiry = setTimeout(() => settle({ ended: 'expired' }), timeoutMs).unref();
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    // Port 0 lets the system pick a free one, and the address keeps other machines out.
    server.listen(0, '127.0.0.1', resolve);
  });
  return {
    port: (server.address() as AddressInfo).port,
    outcome,
    close() {
      clearTimeout(expiry);
      // Does nothing if a code or the timeout came first, so closing after success is harmless.
      settle({ ended: 'cancelled' });
      server.close();
      server.closeIdleConnections();
    },
  };
}

function codeIn(method: string | undefined, url: string, expectedState: string): string | null {
  const { pathname, searchParams } = new URL(url, 'http://127.0.0.1');
  const [code, state] = [searchParams.get('code') ?? '', searchParams.get('state') ?? ''];
  const isOurs = method === 'GET' && pathname === '/cb' && timingSafeEqualStr(state, expectedState);
  return isOurs && LOGIN_CODE_RE.test(code) ? code : null;
}
