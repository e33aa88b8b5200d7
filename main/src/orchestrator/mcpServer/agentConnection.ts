import type { Socket } from 'node:net';
import type { LoggerLike } from '../../../../shared/types/seams';
import { LineReader } from '../../utils/lineReader';
import type { WorkSlices } from '../../utils/workSlices';
import {
  answerTo,
  CANCEL_REQUEST,
  parseRequest,
  type RequestFrame,
  type RequestOutcome,
  toLine,
} from './frames';

export const MAX_LINE_BYTES = 8 * 1024 * 1024;
export const FIRST_REQUEST_TIMEOUT_MS = 10_000;

export interface AgentConnectionDeps {
  /** Whether the token belongs to the run. */
  verify: (runId: string, token: unknown) => boolean;
  /** Never fails. `signal` aborts when nobody waits for the answer any longer. */
  serve: (request: RequestFrame, signal: AbortSignal) => Promise<RequestOutcome>;
  /** Shared by all connections, since many agents may call at the same moment. */
  slices: WorkSlices;
  logger: LoggerLike;
  firstRequestTimeoutMs?: number;
}

/**
 * One process of a run at the other end of the socket. Its requests are served side by side: one may wait for a
 * person for hours while others go through.
 */
export class AgentConnection {
  /** The run of the first request. Others are refused from then on. */
  runId: string | undefined;
  private readonly openRequests = new Map<string, AbortController>();
  private readonly lines = new LineReader();
  private isRefused = false;
  private readonly firstRequestTimer: NodeJS.Timeout;

  constructor(
    private readonly socket: Socket,
    private readonly deps: AgentConnectionDeps,
  ) {
    const timeoutMs = deps.firstRequestTimeoutMs ?? FIRST_REQUEST_TIMEOUT_MS;
    this.firstRequestTimer = setTimeout(
      () => this.refuseAll('it has not said whom it speaks for'),
      timeoutMs,
    );
    socket.on('data', (chunk) => this.read(chunk));
    socket.on('error', () => {}); // "close" follows
    socket.on('close', () => this.abandonRequests());
  }

  close(): void {
    this.socket.destroy();
  }

  private read(chunk: Buffer): void {
    const lines = this.lines.read(chunk);
    if (this.lines.unfinishedBytes > MAX_LINE_BYTES) return this.refuseAll('its line is too long');
    for (const line of lines) {
      if (line.trim()) this.deps.slices.add(() => this.take(line));
    }
  }

  private take(line: string): void {
    if (this.isRefused) return;
    const request = parseRequest(line);
    if (!request) return this.refuseAll('its line is not JSON');
    const { runId, requestId, token } = request;
    if (!this.deps.verify(runId, token)) {
      const message = 'This agent does not belong to a run of the Halvoran that is open now.';
      this.answer(requestId, { ok: false, error: { code: 'unauthorized', message } });
      this.isRefused = true;
      this.socket.destroySoon();
      return;
    }
    clearTimeout(this.firstRequestTimer);
    this.runId ??= runId;
    if (runId !== this.runId) {
      const message = 'This connection speaks for another run.';
      this.answer(requestId, { ok: false, error: { code: 'other_run', message } });
    } else if (request.type === CANCEL_REQUEST) {
      this.openRequests.get(String(request.fields.cancels))?.abort();
    } else {
      void this.serve(request);
    }
  }

  private async serve(request: RequestFrame): Promise<void> {
    const { requestId } = request;
    const controller = new AbortController();
    this.openRequests.set(requestId, controller);
    const serving = this.deps.serve(request, controller.signal);
    if (this.socket.closed) controller.abort(); // what a process says with its last breath still counts
    const outcome = await serving;
    if (this.openRequests.get(requestId) === controller) this.openRequests.delete(requestId);
    if (!controller.signal.aborted) this.answer(requestId, outcome);
  }

  private answer(requestId: string, outcome: RequestOutcome): void {
    if (this.socket.writable) this.socket.write(toLine(answerTo(requestId, outcome)));
  }

  private refuseAll(reason: string): void {
    this.isRefused = true;
    this.deps.logger.warn(`[OrchSocketServer] a connection was closed: ${reason}`, { runId: this.runId });
    this.close();
  }

  private abandonRequests(): void {
    clearTimeout(this.firstRequestTimer);
    for (const controller of this.openRequests.values()) controller.abort();
    this.openRequests.clear();
  }
}
