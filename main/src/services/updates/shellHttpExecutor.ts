import type { Net } from '../../shell';
import {
  HttpStatusError,
  requireSafeAddress,
  type UpdateAnswer,
  type UpdateTransport,
} from '../processHttpExecutor';

/** On the desktop's network, which knows the system's proxy and certificates. */
export class ShellHttpExecutor implements UpdateTransport {
  private isSessionStale = false;

  constructor(private readonly net: Pick<Net, 'fetch' | 'fetchOnFreshSession'>) {}

  /** The next request leaves behind what a crash of the network has broken. */
  rebind(): void {
    this.isSessionStale = true;
  }

  async get(url: string): Promise<UpdateAnswer> {
    requireSafeAddress(url);
    const answer = this.isSessionStale ? await this.net.fetchOnFreshSession(url) : await this.net.fetch(url);
    this.isSessionStale = false;
    if (answer.url) requireSafeAddress(answer.url); // where redirects led
    if (!answer.ok || !answer.body) throw new HttpStatusError(answer.status, url);
    return { body: answer.body, totalBytes: Number(answer.headers.get('content-length')) || null };
  }
}
