/*
 * Carries one sign-in from opening the browser to a registered device. `start` checks the origin,
 * opens the callback server and then the browser; `finish` waits for the code and trades it, with
 * the verifier, for a registration. Failures before the page opens are thrown, while later ones
 * come back as values from `finish`. `cancel` can end either stage.
 */
import type { CloudSignInFailureCode } from '../../../../shared/types/cloudAccount';
import { type AccountsHttpClient, CloudHttpError, type Registration } from './accountsHttpClient';
import { CloudSignInStartError } from './cloudErrors';
import type { LoopbackCallback, startLoopbackCallbackServer } from './loopbackCallback';
import { createPkcePair, createState } from './pkce';

export interface SignInDeps {
  origin: string;
  isDevBuild: boolean;
  deviceName: string;
  platform: string;
  appVersion: string;
  browserMs: number;
  client: AccountsHttpClient;
  startLoopback: typeof startLoopbackCallbackServer;
  openExternal: (address: string) => Promise<unknown>;
}

export type SignInOutcome =
  | { registration: Registration }
  | { failure: { code: CloudSignInFailureCode; httpStatus: number | null; error?: unknown } };

/** One walk through the browser and back. Ends once; a registration that comes after its end is revoked. */
export class SignInRun {
  phase: 'waiting_for_browser' | 'registering' = 'waiting_for_browser';
  readonly expiresAt: string;
  /**
   * Its signal goes to the `register` call, so `cancel` can stop a registration that is already
   * under way.
   */
  private readonly request = new AbortController();

  private constructor(
    private readonly deps: SignInDeps,
    private readonly verifier: string,
    private readonly loopback: LoopbackCallback,
    private readonly address: string,
  ) {
    this.expiresAt = new Date(Date.now() + deps.browserMs).toISOString();
  }

  /** Resolves once the browser shows the sign-in page. Fails with a `CloudSignInStartError`. */
  static async start(deps: SignInDeps): Promise<SignInRun> {
    if (!isAcceptable(deps.origin, deps.isDevBuild)) throw new CloudSignInStartError('bad_origin');
    const { verifier, challenge } = createPkcePair();
    const state = createState();
    // Has to come before the browser opens, since the address carries the port that the server was
    // given.
    const loopback = await deps.startLoopback({ state, timeoutMs: deps.browserMs }).catch(() => {
      throw new CloudSignInStartError('no_callback');
    });
    // Only the challenge goes through the browser. The verifier stays in this object until
    // `finish` sends it with the code.
    const query = new URLSearchParams({ challenge, method: 'S256', state, port: String(loopback.port) });
    const address = `${deps.origin}/device/new?${query}`;
    try {
      await deps.openExternal(address);
    } catch {
      // No run is returned on this path, so nobody else could free the port and the timer.
      loopback.close();
      throw new CloudSignInStartError('no_browser');
    }
    return new SignInRun(deps, verifier, loopback, address);
  }

  async finish(): Promise<SignInOutcome> {
    try {
      const outcome = await this.loopback.outcome;
      // An ended wait passes its word on as the failure code: 'cancelled' or 'expired'.
      if (!('code' in outcome)) return { failure: { code: outcome.ended, httpStatus: null } };
      this.phase = 'registering';
      const { client, deviceName: name, platform, appVersion } = this.deps;
      const request = { code: outcome.code, verifier: this.verifier, name, platform, appVersion } as const;
      // The `await` inside the `return` matters: without it a rejected registration would get past
      // the `catch` below.
      return { registration: await client.register({ ...request, protocol: 1 }, this.request.signal) };
    } catch (error) {
      return { failure: { ...nameFailure(error), error } };
    } finally {
      this.loopback.close();
    }
  }

  /** Also on another browser, if the first page was closed. */
  async reopenPage(): Promise<boolean> {
    // Once a code has arrived the page has no more use, so false tells the caller that nothing was
    // opened.
    if (this.phase !== 'waiting_for_browser') return false;
    await this.deps.openExternal(this.address);
    return true;
  }

  cancel(): void {
    // Closing ends the wait for the browser, and aborting ends a registration. After a code has
    // arrived, closing no longer changes the outcome, so both are needed.
    this.loopback.close();
    this.request.abort();
  }
}

function isAcceptable(origin: string, isDevBuild: boolean): boolean {
  if (!URL.canParse(origin)) return false;
  const { protocol, hostname } = new URL(origin);
  return protocol === 'https:' || (isDevBuild && protocol === 'http:' && hostname === '127.0.0.1');
}

/**
 * Statuses 426, 429 and 500 upwards are named by status alone; the rest need status and code
 * together. So 409 with "ref_code_taken" keeps its name, while 409 with another word becomes
 * 'unexpected', still with `httpStatus` 409. Status 0 is reported as null.
 */
function nameFailure(error: unknown): { code: CloudSignInFailureCode; httpStatus: number | null } {
  if (!(error instanceof CloudHttpError)) return { code: 'unexpected', httpStatus: null };
  const { status, code, kind } = error;
  if (status === 0) return { code: kind === 'network' ? 'network' : 'bad_response', httpStatus: null };
  const known: Partial<Record<string, CloudSignInFailureCode>> = {
    '400 invalid_code': 'invalid_code',
    '400 invalid_request': 'bad_request',
    '409 ref_code_taken': 'ref_code_taken',
  };
  if (status === 426) return { code: 'upgrade_required', httpStatus: status };
  if (status === 429) return { code: 'rate_limited', httpStatus: status };
  if (status >= 500) return { code: 'service_unavailable', httpStatus: status };
  return { code: known[`${status} ${code}`] ?? 'unexpected', httpStatus: status };
}
